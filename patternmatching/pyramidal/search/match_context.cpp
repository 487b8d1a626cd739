/*
 * Turns numbered options and angle ranges into the settings of a search, and answers which angles
 * it may try. The options are applied before the ranges, because the width of a sector depends on
 * the coarse angle step, and the checks come last. Ranges are kept as whole-degree intervals and
 * as bits for sectors and degrees, while a flag for the whole circle overrides the bits.
 * CoarseDegrees joins sectors and intervals into the list of angles to start from.
 */
#include "patternmatching/pyramidal/search/match_context.h"

#include <cmath>

#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

// Sets the flags from first to last, both included, and cuts last to the size. With a step of 3,
// the angle 360 gives sector 120, one past the end, and is cut to 119.
void SetFlags(auto& flags, int first, int last) {
  for (int i = first; i <= std::min(last, int(flags.size()) - 1); ++i) flags[i] = true;
}

bool IsWithin(int32_t value, int32_t low, int32_t high) { return low <= value && value <= high; }

}  // namespace

// No ranges at all means the whole circle. Ranges beyond the first 60 are dropped without an
// error. A bad angle step does no harm before Validate throws, as angleStep() is at least 3 and
// can be divided by.
MatchContext4::MatchContext4(OptionSpan options, std::span<const RotationAngleRange> ranges)
    : wholeCircle_(ranges.empty()) {
  for (const AdvancedSetupDataOption_struct& option : options) Apply(option);
  for (const auto [lower, upper] : ranges.first(std::min(ranges.size(), kMostRanges)))
    AddRange(lower, upper);
  Validate();
}

void MatchContext4::Apply(const AdvancedSetupDataOption_struct& option) {
  // If an id occurs twice, the later option wins.
  const auto take = [&]<class Field>(int id, Field& field) {
    if (option.id == id) field = Saturate<Field>(option.value);
  };
  take(100, pyramidLevel);
  take(102, minimumContrast);
  take(103, secondPass);
  take(104, iterations);
  take(105, tolerance);
  take(106, candidateCount);
  take(107, candidateDivisor);
  take(108, coarseAngleStep);
  take(109, partialMatches);
  take(111, minimumDistance);
  take(112, minimumAngle);
  take(113, overlapPercentage);
  take(114, cacheMebibytes);
  take(115, releaseRotationCache);
  take(116, rescore);
  take(117, samplingMode);
  take(118, tolerateOutliers);
  take(200, keepScoreMap);
  take(1001, levelOffset);
  // Each group takes four ids in a row: 1002 to 1005 for grey values, 1006 to 1009 for gradients.
  for (const auto& [first, settings] :
       {std::pair{1002, &greyClusters}, {1006, &gradientClusters}}) {
    take(first, settings->perMatch);
    take(first + 1, settings->size);
    take(first + 2, settings->extra);
    take(first + 3, settings->sideFactor);
  }
}

void MatchContext4::AddRange(double lower, double upper) {
  // A NaN fails this comparison and is refused here.
  ThrowUnless(std::abs(lower) <= 360 && std::abs(upper) <= 360, kBadAngleRange);
  ThrowUnless(lower <= upper, kAngleRangeReversed);
  const double width = upper - lower;
  // A range wholly below 0 moves up by a turn: -30 to -10 becomes 330 to 350. If only the lower
  // end is negative, it moves alone: -10 to 20 becomes 350 to 20.
  if (upper < 0) {
    lower += 360;
    upper += 360;
  }
  const bool wraps = lower < 0;  // the range passes 0
  if (wraps) lower += 360;

  SearchedRange& range = ranges_.emplace_back(SearchedRange{int(lower), int(upper)});
  // In whole degrees, a range through 0 may meet itself a little before that.
  if (width >= 360 || (wraps && range.lower <= range.upper)) {
    // -180 to 180 arrives as 180 to 180 and becomes 181 to 180, which holds every whole degree.
    // -360 to 360 arrives as 0 to 360, and the remainder turns 361 back into 0.
    wholeCircle_ = true;
    // From the degree after its upper end on, the range holds every one.
    if (wraps && range.lower <= range.upper) range.lower = (range.upper + 1) % 361;
    // The bits stay unset, since their readers ask wholeCircle_ first.
    return;
  }
  const int step = angleStep(), firstSector = int(lower / step), lastSector = int(upper / step);
  SetFlags(sectors_, wraps ? 0 : firstSector, lastSector);
  SetFlags(degrees_, wraps ? 0 : int(std::ceil(lower)), int(std::ceil(upper)));
  // The part before 360. With a step of 6, 350 to 20 has set the sectors 0 to 3 above and sets
  // those from 58 on here; CoarseDegrees reads only the 60 that make up a turn.
  if (wraps) {
    SetFlags(sectors_, firstSector, kMostSectors);
    SetFlags(degrees_, int(lower), 359);
  }
}

// A NaN passes.
void MatchContext4::Validate() const {
  const bool valid = IsWithin(minimumContrast, 0, 255) && IsWithin(secondPass, 0, 1) &&
                     IsWithin(partialMatches, 0, 1) && IsWithin(releaseRotationCache, 0, 1) &&
                     IsWithin(pyramidLevel, -1, 10) && IsWithin(coarseAngleStep, 0, 360) &&
                     iterations >= 0 && candidateCount >= -1 && candidateDivisor >= 0;
  // These settings are floating-point and are tested for being out of range. Comparisons with a
  // NaN are false, which is what lets it through.
  const bool invalid = minimumDistance < -1 || overlapPercentage < 0 || overlapPercentage > 100 ||
                       cacheMebibytes < -1;
  ThrowUnless(valid && !invalid, kBadMatchSetup);
}

// False if no ranges were given, although every angle is then in range.
bool MatchContext4::AsksForRotation() const {
  return std::ranges::any_of(ranges_, [](SearchedRange r) { return r.lower != 0 || r.upper != 0; });
}

bool MatchContext4::AnyRangeHolds(double degrees) const {
  return std::ranges::any_of(ranges_, [=](SearchedRange range) { return range.Holds(degrees); });
}

// Folding turns 360 into 0, so a range such as 350 to 360 would miss its own end without the last
// test.
bool MatchContext4::IsAngleInRanges(double degrees) const {
  const double folded = WithinOneTurn(degrees);
  return wholeCircle_ || AnyRangeHolds(folded) || (folded == 0 && AnyRangeHolds(360));
}

// With a step of 6 and the range 10 to 20, the sectors 1 to 3 give 9, 15 and 21. The ends add 10
// and 20, the filter drops 9 and 21, and 10, 15 and 20 remain.
std::vector<int> MatchContext4::CoarseDegrees(std::vector<int> further) const {
  std::vector<int> degrees = std::move(further);
  const int step = angleStep();
  for (int sector = 0; sector < 360 / step; ++sector) {
    if (wholeCircle_ || sectors_[sector]) degrees.push_back(sector * step + step / 2);
  }
  if (wholeCircle_) {
    degrees.insert(degrees.end(), {0, 360});
  } else {
    for (const auto [lower, upper] : ranges_) degrees.insert(degrees.end(), {lower, upper});
  }
  // Without ranges there is nothing to filter by, and all degrees stay.
  std::erase_if(degrees, [&](int degree) { return !ranges_.empty() && !AnyRangeHolds(degree); });
  std::ranges::sort(degrees);
  degrees.erase(std::unique(degrees.begin(), degrees.end()), degrees.end());
  return degrees;
}

}  // namespace PatternMatching
