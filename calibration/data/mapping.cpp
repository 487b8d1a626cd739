/*
 * Takes points in place between image pixels and the plane or the real world, and builds the axis
 * transform of the last stage. FromPixels goes through Flatten, which undoes the lens and applies
 * whatever learnt plane there is, and then applies the axes or the scale alone. ToPixels runs the
 * inverse stages in the opposite order, so a stage changed in one must change in the other.
 */
#include "calibration/data/mapping.h"

#include "calibration/data/map_points.h"
#include "platform/services/regions/angles.h"

namespace Calibration {
namespace {

void ProjectAll(std::span<PointDouble> points, const ProjectiveMatrix& matrix) {
  MapPoints(points, [matrix](PointDouble p) { return Project(matrix, p); });
}

}  // namespace

// The forward matrix turns by the angle, then scales. With direction 1, 90 degrees and a scale of
// (2, 3), the offset (1, 0) goes to (0, 3). Any other direction flips y in both matrices, while
// the kept scale stays as given.
AxisTransform BuildAxisMapping(PointDouble origin, PointDouble scale, const AxisInfo& axis) {
  const double radians = axis.angle / 180 * std::numbers::pi;
  const double c = std::cos(radians), s = std::sin(radians);
  const double sx = scale.x, sy = axis.direction == 1 ? scale.y : -scale.y;
  return {
      origin, {c * sx, -s * sx, s * sy, c * sy}, {c / sx, s / sy, -s / sx, c / sy}, scale, axis};
}

void Mapping::Flatten(std::span<PointDouble> points) const {
  lens.Undistort(points);
  if (perspective) ProjectAll(points, perspective->G);
  if (!microplane) return;
  for (PointDouble& p : points) p = microplane->forward.MapByNearestPlane(p);
}

void Mapping::FromPixels(std::span<PointDouble> points, Frame frame) const {
  if (corrected) {
    for (PointDouble& p : points) p = corrected->scale * p + corrected->origin;
    return;
  }
  Flatten(points);
  if (frame == Frame::kRealWorld) {
    MapPoints(points, [axes = transform](PointDouble p) { return axes.Forward(p); });
  } else if (!HasLearntPlane()) {
    // Origin and angle stay out of it: they belong to the real-world frame.
    for (PointDouble& p : points) p = {p.x * transform.scale.x, p.y * transform.scale.y};
  }
}

void Mapping::ToPixels(std::span<PointDouble> points, Frame frame) const {
  if (corrected) {
    const double factor = 1 / corrected->scale;
    for (PointDouble& p : points) p = factor * (p - corrected->origin);
    return;
  }
  if (frame == Frame::kRealWorld) {
    MapPoints(points, [axes = transform](PointDouble p) { return axes.Inverse(p); });
  } else if (!HasLearntPlane()) {
    for (PointDouble& p : points) p = {p.x / transform.scale.x, p.y / transform.scale.y};
  }
  if (perspective) ProjectAll(points, perspective->H);
  if (microplane) {
    // Only the way from the real world is refined: learnt axes were placed without.
    for (PointDouble& p : points) {
      p = frame == Frame::kRealWorld ? microplane->InvertByNearestPlane(p)
                                     : microplane->inverse.MapByNearestPlane(p);
    }
  }
  lens.Distort(points);
}

}  // namespace Calibration
