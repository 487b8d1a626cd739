#include "platform/services/images/palettes.h"

#include <span>

namespace {

using Colour = PaletteEntry_struct;

constexpr Colour kGrey[] = {{0, 0, 0}, {255, 255, 255}};
constexpr Colour kColdToWarm[] = {{0, 0, 255}, {255, 255, 255}, {255, 0, 0}};
constexpr Colour kRainbow[] = {{0, 0, 0},   {0, 0, 255},   {0, 255, 255},
                               {0, 255, 0}, {255, 255, 0}, {255, 0, 0}};
constexpr Colour kGlow[] = {{0, 0, 0}, {255, 0, 0}, {255, 255, 0}, {255, 255, 255}};
constexpr Colour kLabels[] = {{255, 0, 0},   {0, 255, 0},     {0, 0, 255},    {255, 255, 0},
                              {255, 0, 255}, {0, 255, 255},   {255, 128, 0},  {128, 0, 255},
                              {0, 160, 96},  {255, 160, 192}, {160, 96, 32},  {128, 176, 255},
                              {176, 0, 80},  {192, 255, 160}, {255, 255, 255}};

// Entry `index` of a ramp through evenly spaced stops.
Colour OnRamp(std::span<const Colour> stops, int index) {
  const int position = index * int(stops.size() - 1), part = position % 255;
  const Colour from = stops[position / 255], to = stops[(position + 254) / 255];
  const auto mix = [=](int a, int b) { return uint8_t((a * (255 - part) + b * part + 127) / 255); };
  return {mix(from.red, to.red), mix(from.green, to.green), mix(from.blue, to.blue)};
}

Colour OfLabel(int label) {
  return label == 0 ? Colour{} : kLabels[(label - 1) % std::size(kLabels)];
}

}  // namespace

Status GetPalette(uint32_t type, PaletteEntry_struct* entries) {
  constexpr std::span<const Colour> kRamps[] = {kGrey, {}, kColdToWarm, kRainbow, kGlow};
  if (!entries) return kNullPointer;
  if (type > kPaletteGlow) return kBadPaletteType;
  for (int i = 0; i < 256; ++i) {
    entries[i] = type == kPaletteLabels ? OfLabel(i) : OnRamp(kRamps[type], i);
  }
  return kSuccess;
}
