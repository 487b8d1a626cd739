/*
 * Fills colour tables of 256 entries. Predefined ones come from GetPalette, as a ramp through
 * evenly spaced stops or as cycling label colours, and PredefinedPalette turns its error status
 * into an exception. A caller's colours are copied and padded, or become a ramp through stops at
 * given levels. Both kinds of ramp mix neighbouring stops with Between.
 */
#include "platform/services/images/palettes.h"

#include <algorithm>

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

// Needs `whole` above 0 and `part` from 0 to `whole`. Adding half of `whole` rounds to the
// nearest: from 0 to 255 at 1 of 2 gives 256 / 2 = 128.
Colour Between(Colour from, Colour to, int part, int whole) {
  const auto mix = [=](int a, int b) {
    return uint8_t((a * (whole - part) + b * part + whole / 2) / whole);
  };
  return {mix(from.red, to.red), mix(from.green, to.green), mix(from.blue, to.blue)};
}

// Entry `index` of a ramp through evenly spaced stops.
Colour OnRamp(std::span<const Colour> stops, int index) {
  // The gap between two stops spans 255 units. Entry 100 of six stops is at 500, which is 245
  // parts of 255 from stop 1 to stop 2. Rounding the second stop up makes both equal on an exact
  // hit, so entry 255 does not read past the last stop.
  const int position = index * int(stops.size() - 1);
  return Between(stops[position / 255], stops[(position + 254) / 255], position % 255, 255);
}

template <class Entry, class ToColour>
FullPalette Padded(std::span<const Entry> entries, ToColour toColour) {
  if (entries.empty()) return GreyPalette();
  FullPalette palette{};
  std::ranges::transform(entries.first(std::min(entries.size(), palette.size())), palette.begin(),
                         toColour);
  return palette;
}

Colour OfLabel(int label) {
  return label == 0 ? Colour{} : kLabels[(label - 1) % std::size(kLabels)];
}

}  // namespace

Status GetPalette(uint32_t type, PaletteEntry_struct* entries) {
  // Indexed by PaletteType, so the order must match. The labels' slot is empty because they do not
  // go through OnRamp.
  constexpr std::span<const Colour> kRamps[] = {kGrey, {}, kColdToWarm, kRainbow, kGlow};
  if (!entries) return kNullPointer;
  if (type > kPaletteGlow) return kBadPaletteType;
  for (int i = 0; i < 256; ++i) {
    entries[i] = type == kPaletteLabels ? OfLabel(i) : OnRamp(kRamps[type], i);
  }
  return kSuccess;
}

FullPalette PredefinedPalette(uint32_t type) {
  FullPalette palette;
  ThrowIfError(GetPalette(type, palette.data()));
  return palette;
}

FullPalette CallersPalette(std::span<const PaletteEntry_struct> entries) {
  return Padded(entries, [](Colour entry) { return entry; });
}

FullPalette CallersPalette(std::span<const RGB_struct> colours) {
  return Padded(colours, PaletteEntryOf);
}

FullPalette PaletteThrough(std::span<PaletteStop> stops) {
  ThrowUnless(!stops.empty(), kBadRegion);
  // Reorders the caller's own stops. Where levels are equal, entries below blend towards the first
  // of them and entries from that level on start from the last.
  std::ranges::stable_sort(stops, {}, &PaletteStop::level);
  FullPalette palette;
  for (int i = 0; i < 256; ++i) {
    const auto next = std::ranges::upper_bound(stops, i, {}, &PaletteStop::level);
    // Before the first stop and from the last one on, both references name the same stop, and
    // Between, which would divide by 0, is not called. Otherwise from.level <= i < to.level.
    const PaletteStop &from = next[next == stops.begin() ? 0 : -1],
                      &to = next[-(next == stops.end())];
    palette[i] = &from == &to
                     ? to.colour
                     : Between(from.colour, to.colour, i - from.level, to.level - from.level);
  }
  return palette;
}
