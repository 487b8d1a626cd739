/*
 * Derives an origin and an angle from measured points, and moves regions from one such coordinate
 * system to another. The points are checked before a result is written; a region is first copied
 * and then moved contour by contour, so the source is only read.
 */
#include "gauging/find/coordinate_systems.h"

#include "frame/calls/results.h"
#include "gauging/edgesearch/segments.h"
#include "geometry/points.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// One division for each coordinate, so that a whole result is not truncated to its neighbour.
Point_struct FootOnLine(PointDouble first, PointDouble second, PointDouble point) {
  // Adds the part of `point` along the axis to the line's own offset from (0, 0), both still
  // scaled by the squared length. Points (0, 0), (-3, -1) and (-1, -1) give (-1.2, -0.4),
  // truncated to (-1, 0).
  const PointDouble axis = second - first;
  const PointDouble foot =
      (Dot(point, axis) * axis + Cross(axis, second) * QuarterTurnClockwise(axis)) /
      SquaredLength(axis);
  return TruncatedPixel(foot);
}

}  // namespace

Status BuildCoordinateSystemImpl(std::span<const Point_struct> points, Point_struct* origin,
                                 float* radians, float* degrees) {
  if (points.size() < 2) return kTooFewPoints;
  const PointDouble first = PixelCentre(points[0]), second = PixelCentre(points[1]);
  if (origin && points.size() > 2) {
    // Checked only where a foot is needed, as it divides by this length.
    if (SquaredLength(second - first) == 0) return kTooFewPoints;
    *origin = FootOnLine(first, second, PixelCentre(points[2]));
  } else {
    SetIfGiven(origin, points[0]);
  }
  // Rows grow downwards, hence first minus second. For a level axis this gives +0, so one that
  // points left has 180 degrees, not -180.
  const auto angle = float(std::atan2(first.y - second.y, second.x - first.x));
  SetIfGiven(radians, angle);
  SetIfGiven(degrees, angle * kDecimalDegreesPerRadian);
  return kSuccess;
}

Status TransformROIImpl(const ROI_struct* source, const CoordinateSystem& reference,
                        const CoordinateSystem& measurement, ROI_struct* destination) {
  if (const Status status = CopyROI(source, destination)) return status;
  for (ROIContour_struct& contour : WritableContoursOf(destination)) {
    if (const Status status = TransformROIContour(&contour, reference, measurement)) return status;
  }
  // The copied bounds are those of the unmoved contours.
  UpdateROIBoundingRect(destination);
  return kSuccess;
}
