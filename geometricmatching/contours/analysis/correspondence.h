// Which point of one contour belongs to which of another, and how far apart they are.
#pragma once

#include <span>
#include <vector>

#include "geometry/points.h"
#include "ovra/contour_analysis.h"

namespace GeometricMatching {

struct PointCorrespondence {
  int64_t measured, reference;  // indices
  double distance;
};

// Pairs about the share `ratio`, in (0, 1], of the measured points, or more of a short list, with
// their nearest reference points, in ascending order. Once the two have touched, only the
// neighbourhood of the last partner is searched. Of the points beyond an end of the reference, the
// nearest stays. Neither list is empty.
std::vector<PointCorrespondence> MatchContourPoints(std::span<const PointDouble> measured,
                                                    std::span<const PointDouble> reference,
                                                    double ratio);

// Only every 32nd tap from either end of the kernel has a weight, so from 3 to 63 that is the mean
// of two points. The points near the ends stay. Throws kContourBadSmoothingKernel for an even size.
std::vector<PointDouble> SmoothContourPoints(std::span<const PointDouble> points, uint32_t kernel);

inline LineSegment SegmentBetween(PointDouble measured, PointDouble reference) {
  return {measured, reference, PointLength(measured - reference)};
}

// From points of the target, in their order, to the reference, which is smoothed unless the kernel
// is 0. Throws kInternalError when either is empty.
std::vector<LineSegment> MeasureContourDistances(std::span<const PointDouble> reference,
                                                 std::span<const PointDouble> target,
                                                 uint32_t smoothingKernel);

}  // namespace GeometricMatching
