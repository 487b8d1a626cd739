// Colours for the 256 values of a U8 image: predefined, a caller's, or a ramp through stops.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "ovra/types.h"
#include "platform/services/runtime/status.h"

struct PaletteEntry_struct {
  uint8_t red, green, blue;
  bool operator==(const PaletteEntry_struct&) const = default;
};
using FullPalette = std::array<PaletteEntry_struct, 256>;

// The two records hold their channels in opposite orders. Alpha is 0.
constexpr RGB_struct ColourOf(PaletteEntry_struct e) { return {e.blue, e.green, e.red, 0}; }
constexpr PaletteEntry_struct PaletteEntryOf(RGB_struct c) { return {c.red, c.green, c.blue}; }

constexpr FullPalette GreyPalette() {
  FullPalette ramp;
  for (int i = 0; i < 256; ++i) ramp[i] = {uint8_t(i), uint8_t(i), uint8_t(i)};
  return ramp;
}

enum PaletteType : uint32_t {
  kPaletteGrey,
  kPaletteLabels,  // black for 0, then fifteen distinct colours in turn
  kPaletteColdToWarm,
  kPaletteRainbow,
  kPaletteGlow,
  kCallersPalette,  // not predefined
};

// Writes 256 entries.
Status GetPalette(uint32_t type, PaletteEntry_struct* entries);

// Throws for a type that is not predefined.
FullPalette PredefinedPalette(uint32_t type);
// Padded with black; without any entries, the grey ramp.
FullPalette CallersPalette(std::span<const PaletteEntry_struct> entries);
FullPalette CallersPalette(std::span<const RGB_struct> colours);

struct PaletteStop {
  PaletteEntry_struct colour;
  int level;
};
// Linear between the stops, which come in any order, and constant beyond them. Throws kBadRegion
// when there is none.
FullPalette PaletteThrough(std::span<PaletteStop> stops);
