#include "patternmatching/samples/first/search/setup.h"

#include "patternmatching/samples/samples.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching::First {

static void AddRange(MatchSetup& setup, RotationAngleRange range) {
  constexpr int kTurn = 360, kSector = kTurn / kRingSize;
  int64_t low = Saturate<int32_t>(range.lower), high = Saturate<int32_t>(range.upper);
  ThrowUnless(!std::isunordered(range.lower, range.upper) && std::abs(high - low) <= kTurn,
              kBadAngleRange);
  // Whole turns that bring the upper end into 0 to 360.
  const int64_t turns = high < 0 ? DivideRoundingUp(-high, kTurn) : -((high - 1) / kTurn);
  low += turns * kTurn;
  high += turns * kTurn;
  if (low > high) return;            // a reversed range allows nothing
  if (low == kTurn) low = high = 0;  // there is no sector from 360 on
  const bool throughZero = low < 0;
  if (throughZero) low += kTurn;
  setup.ranges[setup.rangeCount++] = {float(low), float(high)};
  // A range through 0 also gets the sector before its lower end.
  for (int sector = 0; sector < kRingSize; ++sector) {
    const bool fromLow = sector >= low / kSector - throughZero, toHigh = sector <= high / kSector;
    setup.sectors[sector] |= throughZero ? fromLow || toHigh : fromLow && toHigh;
  }
}

bool MatchSetup::IsValid() const {
  return IsMatchMode(mode) && leastContrast <= 255 && subpixel <= 1 && hasRanges <= 1 &&
         uint32_t(rangeCount) <= ranges.size();
}

bool MatchSetup::Accepts(double degrees) const {
  if (!hasRanges) return true;
  const auto asked = std::span(ranges).first(rangeCount);
  // A whole turn may be stored with equal ends too, but leaves out no sector.
  const bool asksForAll =
      std::ranges::any_of(asked, IsSingleAngle) && std::ranges::count(sectors, 0) == 0;
  return asksForAll || IsInAnyRange(degrees, asked);
}

MatchSetup SetupMatchPatternImpl(uint32_t mode, int32_t leastContrast, int32_t subpixel,
                                 std::span<const RotationAngleRange> ranges) {
  ValidateMatchMode(mode);
  MatchSetup setup{mode, uint32_t(std::clamp(leastContrast, 0, 255)), subpixel == 1,
                   !ranges.empty()};
  ThrowUnless(ranges.size() <= setup.ranges.size(), kTooManyAngleRanges);
  setup.sectors.fill(ranges.empty());
  for (const RotationAngleRange range : ranges) AddRange(setup, range);
  return setup;
}

}  // namespace PatternMatching::First
