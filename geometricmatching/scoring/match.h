// A candidate or match of either geometric matcher, and the conventions of both.
//
// Reported angles and those of pose tables run counter-clockwise on the screen; stored angle ranges
// and polar points run clockwise. Edge directions are whole degrees from 0 to 360 inclusive. A
// template's reference point is (width / 2.0, height / 2.0) in pixel indices. Scale counts in
// eightieths in tables, as a factor while matching, and in percent in results.
#pragma once

#include <vector>

#include "geometricmatching/curves/model_curve.h"
#include "geometry/rotated_outline.h"
#include "geometry/turns.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {

struct GeometricMatch {
  PointFloat position{};
  float angle = 0, scale = 0, score = 0;
  RotatedOutline corners{};
  bool contrastReversed = false;
  float occlusion = 0, edgeFitScore = 0, edgeProximityScore = 0, correlationScore = 0;
};
using Matches = std::vector<GeometricMatch>;

// Of a template, or of the image that is searched for it.
struct TemplateSize {
  int width = 0, height = 0;

  PointDouble ReferencePoint() const { return {width / 2.0, height / 2.0}; }
  // Two matches whose positions are nearer than this lie on each other.
  double Reach() const { return std::min(width, height) / 2.0; }
};

// Into [0, 360), also once it is a float.
inline float ReportedAngle(double degrees) {
  const float angle = float(WithinOneTurn(degrees));
  return angle == 360 ? 0 : angle + 0.f;
}
// Into [-180, 180).
inline double SignedAngle(double degrees) {
  const double angle = WithinOneTurn(degrees);
  return angle >= 180 ? angle - 360 : angle;
}

// Whether the angle lies on the arc from `low` to `high`, widened at both ends. All in radians.
inline bool AngleInRange(float angle, float low, float high, float tolerance) {
  const auto wrap = [](double value) {
    const double rest = std::fmod(value, kTwoPi);
    return rest < 0 ? rest + kTwoPi : rest;
  };
  const double from = wrap(low) - wrap(tolerance), to = wrap(high) + wrap(tolerance);
  if (high - low >= float(kTwoPi) - 2 * tolerance || to - from >= kTwoPi) return true;
  const double start = wrap(from), end = wrap(to), at = wrap(angle);
  return start <= end ? at >= start && at <= end : at >= start || at <= end;
}

// Finite, and so small that single precision still tells pixels apart.
inline bool IsNear(double distance) { return std::abs(distance) <= 1 << 24; }

struct PolarPoint {
  double radius = 0, angle = 0;  // radians; Of gives them in [0, 2 pi)

  static PolarPoint Of(PointDouble vector) {
    const double signedAngle = FeatureAngle(vector);
    return {PointLength(vector), signedAngle < 0 ? signedAngle + kTwoPi : signedAngle};
  }
  PointDouble Direction() const { return {std::cos(angle), std::sin(angle)}; }
  PointDouble Vector() const { return radius * Direction(); }
};

// Takes vectors from a template's reference point into the image.
struct Placement {
  Placement(PointDouble at, double degrees, double factor)
      : position(at), turn(ToRadians(degrees)), scale(factor) {}
  explicit Placement(const GeometricMatch& match)
      : Placement(ToDouble(match.position), match.angle, match.scale) {}

  PointDouble operator()(PointDouble v) const { return position + scale * turn(v); }

  PointDouble position;
  CounterClockwiseTurn turn;
  double scale;
};

}  // namespace GeometricMatching
