#include "geometry/lines/measurements.h"

#include <cmath>

#include "geometry/lines/lines.h"
#include "geometry/points.h"
#include "platform/services/regions/angles.h"

namespace {

// From minus a quarter turn to three quarters. Two equal points count as pointing down.
double DirectionOf(const LineFloat& line) {
  const float dx = line.end.x - line.start.x, dy = line.end.y - line.start.y;
  if (dx == 0) return dy >= 0 ? kDecimalHalfPi : kDecimalThreeHalvesPi;
  return std::atan(double(dy / dx)) + (dx < 0 ? kDecimalPi : 0);
}

double AngleBetween(const LineFloat& from, const LineFloat& to) {
  const double angle = DirectionOf(to) - DirectionOf(from);
  return angle < 0 ? angle + kDecimalTwoPi : angle;
}

// In the unit of `factor`. Just below a full turn, rounding would reach it.
float RoundedAngle(double radians, double factor) {
  const float angle = float(radians * factor);
  return angle >= float(kDecimalTwoPi * factor) ? 0 : angle;
}

}  // namespace

Status GetAnglesImpl(std::span<const PointFloat> points, const PointFloat* vertex, uint32_t mode,
                     TypedArray1D<float>* degrees, TypedArray1D<float>* radians) {
  const bool aboutVertex = mode == kAnglesAboutVertex;
  if (aboutVertex && !vertex) return kOutsideImage;
  if (points.size() < (aboutVertex ? 2 : 3)) return kTooFewPoints;
  const size_t count = aboutVertex ? points.size() - 1 : std::max<size_t>(points.size() / 4, 1);
  const auto angleAt = [&](size_t i) {
    if (aboutVertex) return AngleBetween({*vertex, points[i]}, {*vertex, points[i + 1]});
    if (points.size() == 3) return AngleBetween({points[1], points[0]}, {points[1], points[2]});
    const auto group = points.subspan(4 * i, 4);
    return AngleBetween({group[0], group[1]}, {group[2], group[3]});
  };
  return StatusOf([&] {
    if (radians) radians->Resize(count);
    if (degrees) degrees->Resize(count);
    for (size_t i = 0; i < count; ++i) {
      double angle = angleAt(i);
      if (radians) angle = (*radians)[i] = RoundedAngle(angle, 1);  // the degrees follow these
      if (degrees) (*degrees)[i] = RoundedAngle(angle, kDecimalDegreesPerRadian);
    }
  });
}

Status GetDistancesImpl(std::span<const PointFloat> points, TypedArray1D<float>& distances) {
  if (points.size() < 2) return kTooFewPoints;
  return StatusOf([&] {
    distances.Resize(points.size() - 1);
    const std::span<float> steps = distances;
    for (size_t i = 0; i < steps.size(); ++i) {
      const float dx = points[i].x - points[i + 1].x, dy = points[i].y - points[i + 1].y;
      // Recorded results depend on the last bit: `dx` is squared in double precision, `dy` is not.
      steps[i] = float(std::sqrt(double(dx) * dx + dy * dy));
    }
  });
}

float GetPolygonAreaImpl(std::span<const PointFloat> points) {
  return float(std::abs(SignedPolygonArea(points)));
}
