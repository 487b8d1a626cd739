// The perspective of a plane, from pixels and their places on it. Failures are thrown.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

// By least squares.
PerspectiveMapping EstimateProjection(std::span<const PointDouble> pixels,
                                      std::span<const PointDouble> plane);

// From more than eight pairs, passes over the coordinates that miss by `inlierThreshold`, in the
// units of `pixels`, or with 0 by much more than the others.
PerspectiveMapping EstimateProjectionRobust(std::span<const PointDouble> pixels,
                                            std::span<const PointDouble> plane,
                                            double inlierThreshold = 3,
                                            double minInlierPercent = 55);

inline Points Undistorted(const Lens& lens, Points pixels) {
  lens.Undistort(pixels);
  return pixels;
}

inline Points Projected(const ProjectiveMatrix& matrix, Points points) {
  for (PointDouble& point : points) point = Project(matrix, point);
  return points;
}

// Of the view's undistorted pixels.
inline void EstimateViewMapping(const Lens& lens, ImageSampleRecord& view) {
  view.mapping = EstimateProjectionRobust(Undistorted(lens, view.pairs->pixels), view.pairs->real);
}

// Throws kCalibrationTooFewPoints when either list lies on one line, and
// kCalibrationCoordinateNotFinite.
void CheckSpread(const PointPairList& pairs);

}  // namespace Calibration
