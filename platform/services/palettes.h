// The predefined colours for the 256 values of a U8 image.
#pragma once

#include <array>
#include <cstdint>

#include "platform/services/status.h"

struct PaletteEntry_struct {
  uint8_t red, green, blue;
  bool operator==(const PaletteEntry_struct&) const = default;
};
using FullPalette = std::array<PaletteEntry_struct, 256>;

enum PaletteType : uint32_t {
  kPaletteGrey,
  kPaletteLabels,  // black for 0, then fifteen distinct colours in turn
  kPaletteColdToWarm,
  kPaletteRainbow,
  kPaletteGlow,
};

// Writes 256 entries.
Status GetPalette(uint32_t type, PaletteEntry_struct* entries);
