/*
 * Builds, loads and checks the settings of a search, from plain arguments, stored bytes or lists
 * of options. Allowed angles are kept twice, as a list of ranges that Allows reads and as marks
 * per 6-degree sector and per degree, and both must be written together. Constructing or loading a
 * setup does not validate it; the functions that apply options call Validate once they have done
 * so.
 */
#include "patternmatching/samples/second/search/match_setup.h"

#include "patternmatching/samples/samples.h"
#include "patternmatching/samples/second/option_fields.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

constexpr size_t kStoredSize = 1088;
constexpr int kMostRanges = 60, kDefaultContrast = 10;

// Both ends are included and fractions are cut off. The last index is limited to the array, so 360
// means up to the end, but first is not limited and must not be negative.
void Mark(auto& flags, double first, double last) {
  for (int i = int(first); i <= std::min(int(last), int(std::size(flags)) - 1); ++i) flags[i] = 1;
}

// With hasRanges at 0, Allows accepts all angles. The count is reset too, because
// FillMatchSetupAngleRanges may get here after it has stored some ranges.
void AllowAllAngles(MatchSetup2& setup) {
  setup.hasRanges = 0;
  setup.rangeCount = 0;
  std::ranges::fill(setup.sectors, 1);
  std::ranges::fill(setup.degrees, 1);
}

// For a range of less than a turn. Returns it as it is stored.
RotationAngleRange Allow(MatchSetup2& setup, RotationAngleRange range) {
  double upper = WithinOneTurn(double{range.upper});
  // Tested as a float because that is how the end is stored. An upper end of -0.00000001 becomes
  // 359.99999999, which rounds to 360 as a float, and IsRotationValid demands less than 360.
  if (float(upper) == 360) upper = 0;
  double lower = upper - (double{range.upper} - range.lower);
  const auto sectorOf = [](double degrees) { return degrees * 60 / 360; };
  // A range that does not pass 0. From 10.5 to 20.2 it marks sectors 1 to 3 and degrees 11 to 21.
  if (lower >= 0) {
    Mark(setup.sectors, sectorOf(lower), sectorOf(upper));
    Mark(setup.degrees, std::ceil(lower), std::ceil(upper));
  } else {
    // The range passes 0 and is marked in two parts. From 350 to 370, upper is 10 and lower is
    // -10, which becomes 350: sectors 0 to 1 and from 58 on, degrees 0 to 10 and from 350 on. It
    // is returned as 350 to 10, so a stored lower end may exceed the upper one.
    lower += 360;
    Mark(setup.sectors, 0, sectorOf(upper));
    Mark(setup.sectors, sectorOf(lower), 360);
    Mark(setup.degrees, 0, std::ceil(upper));
    Mark(setup.degrees, lower, 360);
  }
  return {float(lower), float(upper)};
}

// No ranges, or one of a full turn or more, allow all angles. If the ranges given are all
// reversed, hasRanges stays 1 with a count of 0 and no angle is marked.
void FillMatchSetupAngleRanges(MatchSetup2& setup, AngleRanges ranges) {
  if (ranges.empty()) return AllowAllAngles(setup);
  setup.hasRanges = 1;
  setup.rangeCount = 0;
  for (const RotationAngleRange range : ranges) {
    const double span = double{range.upper} - range.lower;
    // NaN would fail both comparisons below and be stored as if it were a range.
    ThrowUnless(!std::isnan(span), kBadAngleRange);
    if (std::abs(span) >= 360) return AllowAllAngles(setup);
    if (span < 0) continue;  // a reversed range allows nothing
    // The count goes on past 60 while the writes stop, so the array is not overrun and the excess
    // still shows in rangeCount.
    const int i = setup.rangeCount++;
    if (i < kMostRanges) setup.ranges[i] = Allow(setup, range);  // Validate refuses more
  }
}

void ApplyShiftMatchOptions2(MatchSetup2& s, OptionSpan options) {
  // The place in this list is the option's number, so the order must not change.
  const OptionField fields[] = {
      &s.minimumContrast, &s.subpixel,        &s.subpixelSteps, &s.subpixelTolerance,
      &s.candidateCount,  &s.reductionFactor, &s.window,        &s.keepsScoreMap};
  ApplyOptions(options, fields, kBadMatchSetup);
}

void ApplyRotationMatchOptions2(MatchSetup2& s, OptionSpan options, bool allowsPrivate) {
  // Without the private options, numbers 9 and 10 both lead to keepsScoreMap and rotationValue
  // cannot be reached.
  const OptionField option9 = allowsPrivate ? OptionField(&s.rotationValue) : &s.keepsScoreMap;
  const OptionField fields[] = {
      &s.minimumContrast,   &s.subpixel,       &s.searchLevel,     &s.subpixelSteps,
      &s.subpixelTolerance, &s.candidateCount, &s.reductionFactor, &s.window,
      &s.angleStep,         option9,           &s.keepsScoreMap};
  ApplyOptions(options, fields, kBadMatchSetup);
}

bool IsRotationValid(const MatchSetup2& s) {
  const auto isStoredRange = [](RotationAngleRange range) {
    return range.lower > -360 && range.lower <= 360 && range.upper >= 0 && range.upper < 360;
  };
  const auto value = float(s.rotationValue);
  // rangeCount is checked before all_of uses it, which keeps the walk inside ranges when a loaded
  // setup holds a bad count. Values that are NaN fail the comparisons and are refused.
  return s.searchLevel >= 1 && s.searchLevel <= 3 && s.hasRanges <= 1 && s.rangeCount >= 0 &&
         s.rangeCount <= kMostRanges &&
         std::all_of(s.ranges, s.ranges + s.rangeCount, isStoredRange) &&
         IsAngleStep(s.angleStep) && value >= 0 && value <= 1000;
}

}  // namespace

MatchSetup2::MatchSetup2() : GW_MatchSetup2{} {
  searchLevel = 2;
  mode = kShiftBit;
  minimumContrast = kDefaultContrast;
}

MatchSetup2::MatchSetup2(uint32_t matchMode, int32_t contrast, int32_t subpixelWish,
                         AngleRanges angleRanges)
    : MatchSetup2() {
  // A bad mode throws, but the contrast is limited instead: 300 becomes 255 and -5 becomes 0,
  // which LeastContrast takes as automatic. A subpixel wish other than 1 means no.
  ValidateMatchMode(matchMode);
  mode = matchMode;
  minimumContrast = Limited(contrast, 0, 255);
  subpixel = subpixelWish == 1;
  FillMatchSetupAngleRanges(*this, angleRanges);
}

void MatchSetup2::Exchange(PropertyExchange& exchange) {
  // This order is the layout of the stored bytes. Moving, adding or dropping a field makes setups
  // stored before unreadable or wrong.
  exchange(searchLevel, window, candidateCount, reductionFactor, subpixelSteps, subpixelTolerance,
           angleStep, rotationValue, reserved, keepsScoreMap, mode, minimumContrast, subpixel,
           hasRanges, sectors, rangeCount);
  exchange.ExchangeBlock(ranges, sizeof ranges);
  exchange(degrees);
}

void MatchSetup2::Validate(int width, int height, int coarseAngleStep, int fineAngleStep) const {
  const auto require = [](bool holds) { ThrowUnless(holds, kBadMatchSetup); };
  require(IsMatchMode(mode) && IsWindowSize(window) && candidateCount >= 0 &&
          candidateCount < INT32_MAX && reductionFactor >= 0 && subpixelSteps >= 0 &&
          subpixelTolerance >= 0 && minimumContrast >= 0 && minimumContrast <= 255 &&
          subpixel <= 1);
  if (mode & kRotationBit) {
    require(IsRotationValid(*this));
    if (angleStep != 0 && coarseAngleStep != 0)
      require(angleStep >= fineAngleStep && angleStep <= coarseAngleStep);
  }
  // The window must be smaller than the shorter side: for 40 by 25, a window of 25 is refused. A
  // candidate count of 0 is exempt from the comparison with the reduction factor.
  if (width != 0)
    require((candidateCount == 0 || candidateCount >= reductionFactor) &&
            window < std::min(width, height));
}

bool MatchSetup2::Allows(double angle) const {
  // first() needs a rangeCount within the array, which Validate checks for rotation.
  return !hasRanges || IsInAnyRange(angle, std::span(ranges).first(rangeCount));
}

MatchSetup2 LoadMatchSetup2(std::span<const uint8_t> bytes) {
  MatchSetup2 setup;
  ThrowUnless(bytes.empty() || bytes.size() == kStoredSize, kBadMatchSetup);
  if (!bytes.empty()) Lumeno::LoadFromBytes(bytes, setup);
  return setup;
}

MatchSetup2 AdvancedMatchSetup2(std::span<const uint8_t> bytes, OptionSpan shift,
                                OptionSpan rotation, bool allowsPrivate) {
  MatchSetup2 setup = LoadMatchSetup2(bytes);
  // The default setup has no angle marked, so the marks must be filled here for a rotation that is
  // chosen below.
  if (bytes.empty()) AllowAllAngles(setup);
  if (shift.empty() && rotation.empty()) return setup;
  // The options decide the mode, whatever the stored one was. If both lists are given, rotation
  // wins and the shift options are ignored.
  if (rotation.empty()) {
    setup.mode = kShiftBit;
    ApplyShiftMatchOptions2(setup, shift);
  } else {
    setup.mode = kRotationBit;
    ApplyRotationMatchOptions2(setup, rotation, allowsPrivate);
  }
  setup.Validate();
  return setup;
}

MatchSetup2 MatchSetup2FromOptions(const MatchPatternOptions_struct& options,
                                   const MatchPatternAdvancedOptions_struct* advanced) {
  MatchSetup2 setup(options.mode, options.minimumContrast, options.subpixel,
                    CallerElements(options.angleRanges, options.angleRangeCount));
  if (!advanced) return setup;
  setup.subpixelSteps = advanced->subpixelSteps;
  setup.subpixelTolerance = advanced->subpixelTolerance;
  setup.candidateCount = advanced->candidateCount;
  setup.reductionFactor = advanced->reductionFactor;
  setup.window = advanced->window;
  // SampledSearch::turns compares the mode for equality, so a mode other than the shift is reduced
  // to the single rotation bit.
  if (options.mode != kShiftBit) {
    setup.mode = kRotationBit;
    setup.searchLevel = advanced->searchLevel;
    setup.angleStep = advanced->angleStep;
  }
  setup.Validate();
  return setup;
}

MatchSetup2 BuildMatchSetup2FromAngleRanges(AngleRanges ranges, OptionSpan options) {
  // Two or more ranges count as a rotation even if none of them turns.
  const bool turns = ranges.size() > 1 || (!ranges.empty() && !IsUnturned(ranges[0]));
  MatchSetup2 setup(turns ? kRotationBit : kShiftBit, kDefaultContrast, 0, ranges);
  if (turns) {
    ApplyRotationMatchOptions2(setup, Renumbered(options, {0, 1, 2, 3, 4, 5, 6, 7, 8, 200}),
                               /*allowsPrivate=*/false);
  } else {
    // They are numbered as for the rotation, and the shift has some of them too.
    ApplyShiftMatchOptions2(setup, Renumbered(options, {0, 1, 3, 4, 5, 6, 7, 200}));
  }
  setup.Validate();
  return setup;
}

}  // namespace PatternMatching
