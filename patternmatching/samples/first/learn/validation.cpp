/*
 * Decides whether a template's numbers fit together, and throws the status of the first part that
 * does not. Validate takes the header first, because width and height give the bounds for the
 * rest, and then only the parts that the learn mode includes. Within a part, counts are tested
 * before the arrays that they cut, and the short circuit of && keeps a bad count from reaching a
 * span. A rotation's refinement comes after its ring, whose radius it relies on.
 */
#include "patternmatching/samples/first/learn/sampled_template.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/regions/rectangles.h"

using namespace PatternMatching;
using namespace PatternMatching::First;

namespace {

// Both ends belong to the range, and a range that ends below its start holds nothing. The callers
// lean on this when a computed limit comes out too low.
bool IsWithin(int64_t value, int64_t least, int64_t greatest) {
  return value >= least && value <= greatest;
}

bool AllLieIn(const RectBounds& bounds, std::span<const Point_struct> points) {
  return std::ranges::all_of(points, [&](Point_struct point) { return Contains(bounds, point); });
}

// The reader has seen to it that the weights and tables have their lengths.
bool IsSound(const EllipseWindow& window, int width, int height) {
  const int64_t rows = std::ssize(window.rowStarts);
  const auto isStart = [&](int start) { return IsWithin(start, 0, window.centreColumn()); };
  const auto isWeight = [](double weight) { return weight >= 0 && weight <= 1; };
  // The mirror shift is 1 for an even width and 2 for an odd one. Rows are held for the upper half
  // only: at a height of 40 with 18 rows, the first row may be 0 to 2 and the span at most 37
  // high. Starts may not grow from row to row, so the rows never get narrower towards the middle.
  // A weight that is not a number fails its comparison.
  return window.width == width && window.height == height && window.mirrorShift == 1 + width % 2 &&
         rows >= 1 && IsWithin(window.firstRow, 0, (height + 1) / 2 - rows) &&
         IsWithin(window.spanHeight, 1,
                  std::min<int64_t>(2 * rows + 1, height - window.firstRow)) &&
         window.firstColumn >= 0 && IsWithin(window.spanWidth, 1, width - window.firstColumn) &&
         std::ranges::all_of(window.rowStarts, isStart) &&
         std::ranges::is_sorted(window.rowStarts, std::greater{}) &&
         std::ranges::all_of(window.weights, isWeight);
}

// They divide the region samples among ever smaller windows.
bool HasSoundWindows(const ShiftSampleSet& set) {
  // This stands before the first window, which must thus be at most 7 by 7 and start at sample 0.
  // With 150 region samples, a 7 by 7 window for 0 to 99 and a 5 by 5 one for 100 to 149 pass; a
  // gap, an overlap or an equal size does not.
  SampleWindowRecord before{kLargestUniformWindow + 1, kLargestUniformWindow + 1, 0, -1, 0};
  for (const SampleWindowRecord& window : std::span(set.windows).first(set.windowCount)) {
    if (!IsWithin(window.width, 1, before.width - 1) ||
        !IsWithin(window.height, 1, before.height - 1) ||
        window.firstSample != before.lastSample + 1 ||
        !IsWithin(window.lastSample, window.firstSample, set.regionCount - 1) ||
        window.sumOfSquares < 0)
      return false;
    before = window;
  }
  return before.lastSample == set.regionCount - 1 && set.regionTotal == set.regionCount;
}

bool IsSound(const ShiftSampleSet& set, const RectBounds& bounds) {
  return IsWithin(set.regionCount, 1, kMostRegionSamples) &&
         IsWithin(set.windowCount, 1, std::ssize(set.windows)) &&
         IsWithin(set.edgeCount, 0, kMostEdgeSamples) && set.sumOfSquares >= 0 &&
         HasSoundWindows(set) &&
         AllLieIn(bounds, std::span(set.points).first(set.regionCount + set.edgeCount));
}

bool IsSound(const SampleRing& ring, const RectBounds& bounds) {
  const int side = std::min(bounds.right, bounds.bottom), radius = ring.radius;
  const auto [x, y] = ring.centre;
  // A remainder of 1 also rules out zero and negative steps. Points may lie up to the radius from
  // the centre along each axis, and 1 is added because right and bottom are exclusive.
  return ring.gridStep % 2 == 1 && ring.gridStep <= side && IsWithin(radius, 1, side) &&
         ring.sumOfSquares >= 0 && ring.valueRange >= 0 &&
         Contains({1, 1, bounds.right, bounds.bottom}, ring.centre) &&
         AllLieIn({x - radius, y - radius, x + radius + 1, y + radius + 1}, ring.points);
}

bool IsSound(const RotationRingSet& set, const RectBounds& bounds) {
  // Only the points for 0 degrees must lie inside the template, since a turn can carry those near
  // a corner beyond its edges.
  return IsWithin(set.regionCount, 1, kMostRegionSamples) &&
         IsWithin(set.count, set.regionCount, kMostSamples) && set.regionSumOfSquares >= 0 &&
         set.sumOfSquares >= 0 && AllLieIn(bounds, std::span(set.points[0]).first(set.count)) &&
         IsSound(set.ring, bounds);
}

bool HasSoundRefinement(const RotationRingSet& set) {
  // One of the three stored turns gives the factor, which is worked out anew so that a profile and
  // a factor that do not belong together are refused.
  const auto profile = std::span(set.profile).first(kDegrees);
  return IsWithin(set.harmonic, kLowestHarmonic, kHighestHarmonic) &&
         set.profileFactor ==
             FixedPointFactor(uint32_t(DotProductI16To64(profile, profile)), Generation::kFirst) &&
         IsSound(set.refinement.last.window, 2 * set.ring.radius, 2 * set.ring.radius);
}

}  // namespace

void SampledPatternTemplate::Validate() const {
  ThrowUnless(IsLearnMode(learnMode), kPatternBadLearnMode);
  ThrowUnless(
      IsWithin(width, 8, lineWidth) && height >= 8 && pixelNormSquared >= 0 && greyRange >= 0,
      kPatternBadHeader);
  const RectBounds bounds{0, 0, width, height};
  if (Learns(learnMode, kShiftBit)) {
    ThrowUnless(IsSound(shift, bounds), kPatternBadShiftData);
    // Files may have one frequency more than learning tries.
    ThrowUnless(IsWithin(shift.refinement.frequency, kLowestFrequency, kHighestFrequency + 1) &&
                    IsSound(shift.refinement.window, width, height),
                kPatternBadShiftRefinement);
  }
  if (Learns(learnMode, kRotationBit)) {
    ThrowUnless(IsSound(*rotation, bounds), kPatternBadRotationData);
    ThrowUnless(HasSoundRefinement(*rotation), kPatternBadRotationRefinement);
  }
}
