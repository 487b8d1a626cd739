/*
 * Turns learning options, or the sizes measured on a template's features, into the checks that
 * decide which rectangles, legs, lines, parallel lines and pairs of them get extracted. When
 * learning, the kind switches and least sizes fill the table; when matching, the learnt ranges do,
 * taken together with the match options. An entry whose condition fails is left untouched. The
 * Combine overloads merge two sets of options of one kind. The structs are filled by position, so
 * a change to their field order must be repeated in each braced list here.
 */
#include "geometricmatching/features/extraction_options.h"

namespace GeometricMatching {
namespace {

// Parallel lines need not be quite parallel, so their separation varies along them.
SizeRange Loosened(SizeRange separations) {
  // The lower end is multiplied and the upper end divided, so both move outwards: separations of
  // 30 to 60 become 22.5 to 80.
  constexpr double kSlack = 0.75;
  return {separations.minimum * kSlack, separations.maximum / kSlack};
}

// Segments may break up: half of the shortest one will do.
ValueCheck LengthCheck(SizeRange learnt, const MatchOptions& options) {
  // Half the shortest learnt length at the smallest admitted scale: with a scale range from 0.8
  // and a shortest length of 50, a segment needs 20.
  const double factor = 0.5 * options.scaleRange.first;
  // The cap of 0.5 matters only when the smallest scale exceeds 1. From a scale of 1.5 the factor
  // would be 0.75, but with occlusion invariance it stays 0.5. There is no upper limit, so longer
  // segments pass.
  return ValueCheck::AtLeast((options.OcclusionInvariant() ? std::min(factor, 0.5) : factor) *
                             learnt.minimum);
}

LegOptions MakeLegOptions(const ValueCheck& pairDistance, const ValueCheck& width,
                          const ValueCheck& angle, const ValueCheck& pairAngle,
                          const LearnOptions& learn) {
  // Learning and matching both come through here, so the least ratio and the score at the limit
  // come from the learn options in either case.
  return {pairDistance,
          width,
          angle,
          pairAngle,
          learn.LeastAspectRatio(),
          learn.block.minFeatureStrength};
}

// A leg may also be what is left of a rectangle.
LegOptions MakeMatchLegOptions(LegStatistics legs, const RectangleStatistics& rectangles,
                               const MatchOptions& options) {
  // Either side of a rectangle can end up as the base of a leg, so both widen the leg's widths.
  // `legs` is a copy, so the caller's statistics keep their own ranges.
  legs.widthRange.Widen(rectangles.longSideRange);
  legs.widthRange.Widen(rectangles.shortSideRange);
  legs.pairDistanceRange.Widen(rectangles.separationRange);
  // Only the pair distances are loosened; the widths go in as measured. The angle masks are united
  // with the rectangles' orientations, so that a leg left over from a rectangle passes as well.
  return MakeLegOptions(ValueCheck::Scaled(Loosened(legs.pairDistanceRange), options),
                        ValueCheck::Scaled(legs.widthRange, options),
                        ValueCheck::Turned(legs.legAngles | rectangles.orientationMask, options),
                        ValueCheck::Turned(legs.pairAngles | rectangles.orientationMask, options),
                        options.learnOptions);
}

}  // namespace

// Reads only the learn options, as there are no measured sizes yet. Directions are left to the
// default check.
void FillLinearLearnOptions(ExtractionOptionsTable& table, const LearnOptions& options) {
  const KindSwitches& kinds = options.kinds;
  const ValueCheck side = ValueCheck::AtLeast(options.LeastSide());
  // Separations are held to half the least side, so that two sides which converge a little are not
  // lost before the side checks see them.
  const ValueCheck halfSide = ValueCheck::AtLeast(0.5 * options.LeastSide());
  const ValueCheck length = ValueCheck::AtLeast(options.LeastLineLength()), all;
  if (kinds.rectangles) {
    table.rectangles = {side,
                        side,
                        all,
                        halfSide,
                        all,
                        options.LeastAspectRatio(),
                        /*perpendicularityTolerance=*/ToRadians(7.5),
                        /*minOverlap=*/0.8,
                        /*virtualRectangles=*/true};
  }
  // The pair distance gets the half side and the width the full one; the two angles have no limit
  // of their own.
  if (kinds.legs) table.legs = MakeLegOptions(halfSide, side, all, all, options);
  if (kinds.lines) table.lines = {length};
  if (kinds.parallelLines) {
    table.parallelLines = {ValueCheck::AtLeast(options.minimumSeparation), length, all,
                           /*pairingTolerance=*/ToRadians(10)};
  }
  if (kinds.pairsOfParallelLines) table.pairs = {length, all, all, all, all, all};
}

// An empty range means that no learnt feature needs the kind. Rectangles have to be filled before
// legs, because the condition for legs looks at the rectangles' entry.
void FillLinearMatchOptions(ExtractionOptionsTable& table, const SizeRanges& ranges,
                            const MatchOptions& options) {
  const auto scaled = [&](SizeRange range) { return ValueCheck::Scaled(range, options); };
  const auto turned = [&](const AngleMask& mask) { return ValueCheck::Turned(mask, options); };
  if (const auto& learnt = ranges.rectangles; !learnt.longSideRange.IsEmpty()) {
    // The separations are loosened but the sides are not. The tolerances come from the match
    // options here, in place of the constants used for learning.
    table.rectangles = {scaled(learnt.longSideRange),     scaled(learnt.shortSideRange),
                        turned(learnt.orientationMask),   scaled(Loosened(learnt.separationRange)),
                        turned(learnt.pairDirectionMask), options.learnOptions.LeastAspectRatio(),
                        options.rectangleAngleTolerance,  options.rectangleMinOverlap,
                        options.virtualRectangles};
  }
  // Legs are extracted for learnt rectangles too, even if no leg was learnt, since a rectangle
  // also proposes poses from legs.
  if (table.rectangles || !ranges.legs.widthRange.IsEmpty())
    table.legs = MakeMatchLegOptions(ranges.legs, ranges.rectangles, options);
  if (!ranges.lineLengths.IsEmpty()) table.lines = {LengthCheck(ranges.lineLengths, options)};
  // Rectangles and pairs of parallel lines widen these ranges as well, so the entry is filled for
  // their sides even if no parallel lines were learnt by themselves.
  if (const auto& learnt = ranges.parallelLines; !learnt.separationRange.IsEmpty()) {
    table.parallelLines = {scaled(learnt.separationRange), LengthCheck(learnt.lengthRange, options),
                           turned(learnt.directionMask), options.parallelLinesAngleTolerance};
  }
  if (const auto& learnt = ranges.pairs; !learnt.gapRange.IsEmpty()) {
    table.pairs = {scaled(learnt.gapRange),         turned(learnt.axisMask),
                   scaled(learnt.firstWidthRange),  turned(learnt.firstDirectionMask),
                   scaled(learnt.secondWidthRange), turned(learnt.secondDirectionMask)};
  }
}

// Keeps the laxer of each two numbers: least values take the minimum, tolerances the maximum.
// Overlaps of 0.8 and 0.6 give 0.6, angle tolerances of 7.5 and 10 degrees give 10. Virtual
// rectangles are made if either side wants them.
RectangleOptions Combine(const RectangleOptions& a, const RectangleOptions& b) {
  return {Combine(a.longSideCheck, b.longSideCheck),
          Combine(a.shortSideCheck, b.shortSideCheck),
          Combine(a.orientationCheck, b.orientationCheck),
          Combine(a.separationCheck, b.separationCheck),
          Combine(a.pairDirectionCheck, b.pairDirectionCheck),
          std::min(a.minAspectRatio, b.minAspectRatio),
          std::max(a.perpendicularityTolerance, b.perpendicularityTolerance),
          std::min(a.minOverlap, b.minOverlap),
          a.virtualRectangles || b.virtualRectangles};
}

// Both numbers are lower limits, so the smaller one is kept.
LegOptions Combine(const LegOptions& a, const LegOptions& b) {
  return {Combine(a.pairDistanceCheck, b.pairDistanceCheck),
          Combine(a.widthCheck, b.widthCheck),
          Combine(a.angleCheck, b.angleCheck),
          Combine(a.pairAngleCheck, b.pairAngleCheck),
          std::min(a.minRatio, b.minRatio),
          std::min(a.scoreAtLimit, b.scoreAtLimit)};
}

LineOptions Combine(const LineOptions& a, const LineOptions& b) {
  return {Combine(a.lengthCheck, b.lengthCheck)};
}

// The pairing tolerance is an upper limit, so the larger one is kept.
ParallelLinesOptions Combine(const ParallelLinesOptions& a, const ParallelLinesOptions& b) {
  return {Combine(a.separationCheck, b.separationCheck), Combine(a.lengthCheck, b.lengthCheck),
          Combine(a.directionCheck, b.directionCheck),
          std::max(a.pairingTolerance, b.pairingTolerance)};
}

PairOfParallelLinesOptions Combine(const PairOfParallelLinesOptions& a,
                                   const PairOfParallelLinesOptions& b) {
  return {Combine(a.gapCheck, b.gapCheck),
          Combine(a.axisCheck, b.axisCheck),
          Combine(a.firstWidthCheck, b.firstWidthCheck),
          Combine(a.firstDirectionCheck, b.firstDirectionCheck),
          Combine(a.secondWidthCheck, b.secondWidthCheck),
          Combine(a.secondDirectionCheck, b.secondDirectionCheck)};
}

}  // namespace GeometricMatching
