// What a template's linear features measure, and which ones are extracted.
#pragma once

#include "geometricmatching/features/checks.h"

namespace GeometricMatching {

struct ExtractionOptionsTable;
struct LearnOptions;
struct SizeRanges;

// Widened by real rectangles only; virtual ones add nothing. The separations and pair directions
// are those of the parallel lines that the sides came from.
struct RectangleStatistics {
  SizeRange longSideRange, shortSideRange, separationRange;
  AngleMask orientationMask, pairDirectionMask;
};

struct LegStatistics {
  SizeRange widthRange, pairDistanceRange;
  AngleMask legAngles, pairAngles;
};

// Also widened by the sides of rectangles and the members of pairs, so that these are found in a
// target.
struct ParallelLinesStatistics {
  SizeRange separationRange, lengthRange;
  AngleMask directionMask;
};

// The first member is the narrower one. The gap lies between the facing edges, not between the
// midlines.
struct PairOfParallelLinesStatistics {
  SizeRange gapRange, firstWidthRange, secondWidthRange;
  AngleMask axisMask, firstDirectionMask, secondDirectionMask;
};

// The perpendicularity tolerance is in radians.
struct RectangleOptions {
  ValueCheck longSideCheck, shortSideCheck, orientationCheck, separationCheck, pairDirectionCheck;
  double minAspectRatio, perpendicularityTolerance, minOverlap;
  bool virtualRectangles;
};

struct LegOptions {
  ValueCheck pairDistanceCheck, widthCheck, angleCheck, pairAngleCheck;
  double minRatio, scoreAtLimit;
};

struct LineOptions {
  ValueCheck lengthCheck;
};

// The pairing tolerance, in radians, limits the undirected angle between the two lines.
struct ParallelLinesOptions {
  ValueCheck separationCheck, lengthCheck, directionCheck;
  double pairingTolerance;
};

struct PairOfParallelLinesOptions {
  ValueCheck gapCheck, axisCheck, firstWidthCheck, firstDirectionCheck, secondWidthCheck,
      secondDirectionCheck;
};

// Each overload joins two sets of limits for one kind, so that a single extraction can serve both.
RectangleOptions Combine(const RectangleOptions& a, const RectangleOptions& b);
LegOptions Combine(const LegOptions& a, const LegOptions& b);
LineOptions Combine(const LineOptions& a, const LineOptions& b);
ParallelLinesOptions Combine(const ParallelLinesOptions& a, const ParallelLinesOptions& b);
PairOfParallelLinesOptions Combine(const PairOfParallelLinesOptions& a,
                                   const PairOfParallelLinesOptions& b);

// Each sets the five entries of the linear kinds.
void FillLinearLearnOptions(ExtractionOptionsTable& table, const LearnOptions& options);
// A kind whose learnt ranges are empty keeps the entry it had.
void FillLinearMatchOptions(ExtractionOptionsTable& table, const SizeRanges& ranges,
                            const MatchOptions& options);

}  // namespace GeometricMatching
