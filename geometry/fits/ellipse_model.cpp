#include "geometry/fits/ellipse_model.h"

#include <algorithm>
#include <cfloat>
#include <numbers>

#include "platform/services/runtime/status.h"

using std::numbers::pi;

EllipseModel::EllipseModel(PointDouble centre, PointDouble direction, double along, double across)
    : centre_(centre),
      direction_(along >= across ? direction : QuarterTurnClockwise(direction)),
      major_(std::max(along, across)),
      minor_(std::min(along, across)),
      focus_(std::sqrt((major_ - minor_) * (major_ + minor_))) {}

double EllipseModel::SquaredDistance(PointDouble point) const {
  const PointDouble offset = point - centre_;
  const PointDouble p{std::abs(Dot(direction_, offset)), std::abs(Cross(direction_, offset))};

  // The focal radii, brought to one length. Their sum and their turned difference both point along
  // the bisector, and never vanish together. From a focus itself the way leads along the axis.
  const PointDouble fromNear{p.x - focus_, p.y}, fromFar{p.x + focus_, p.y};
  const PointDouble near = PointLength(fromFar) * fromNear, far = PointLength(fromNear) * fromFar;
  PointDouble way = near + far - QuarterTurnClockwise(near - far);
  if (way.x == 0 && way.y == 0) way = {1, 0};

  // With the ellipse stretched to a circle, the nearer root t of |start + t step| = radius.
  const PointDouble start{p.x * minor_, p.y * major_}, step{way.x * minor_, way.y * major_};
  const double radius = major_ * minor_;
  const double excess = SquaredLength(start) - radius * radius, outward = Dot(start, step);
  const double discriminant = std::max(0.0, outward * outward - SquaredLength(step) * excess);
  const double t = excess / (outward + std::sqrt(discriminant));
  return t * t * SquaredLength(way);
}

FittedEllipse EllipseModel::Geometry() const {
  const auto axis = [&](PointDouble half) {
    const LineFloat ends{ToFloat(centre_ + half), ToFloat(centre_ - half)};
    ThrowUnless(IsFinitePoint(ends.start) && IsFinitePoint(ends.end), kNoSolution);
    return ends;
  };
  return {ToFloat(centre_), axis(major_ * direction_),
          axis(minor_ * QuarterTurnClockwise(direction_)), pi * major_ * minor_,
          pi * std::sqrt(2 * (major_ * major_ + minor_ * minor_))};
}

EllipseModel EllipseModelFromAxes(PointFloat centre, PointFloat majorEnd, PointFloat minorEnd) {
  const PointDouble origin = ToDouble(centre), major = ToDouble(majorEnd) - origin;
  const double length = PointLength(major);
  return {origin, length > 0 ? major / length : PointDouble{1, 0}, length,
          PointLength(ToDouble(minorEnd) - origin)};
}

std::optional<EllipseModel> ConicToEllipseModel(const Conic& conic) {
  // Turned to its axes u and v, the conic is uu (u - u0)^2 + vv (v - v0)^2 = level.
  const double angle = std::atan2(-conic.b, conic.c - conic.a) / 2;
  const PointDouble u{std::cos(angle), std::sin(angle)}, v = QuarterTurnClockwise(u);
  const auto curvature = [&](PointDouble w) {
    return conic.a * w.x * w.x + conic.b * w.x * w.y + conic.c * w.y * w.y;
  };
  const double uu = curvature(u), du = Dot(u, {conic.d, conic.e}) / 2;
  const double vv = curvature(v), dv = Dot(v, {conic.d, conic.e}) / 2;
  const auto hasCentre = [](double square, double linear) {
    return std::abs(square) > DBL_EPSILON * std::max(std::abs(linear), linear * linear);
  };
  if (!hasCentre(uu, du) || !hasCentre(vv, dv)) return {};
  const double level = du * du / uu + dv * dv / vv - conic.f;
  if (!(std::abs(level) > DBL_EPSILON * std::max(std::abs(uu), std::abs(vv)))) return {};
  return EllipseModel(-du / uu * u - dv / vv * v, -1 * u, std::sqrt(std::abs(level / uu)),
                      std::sqrt(std::abs(level / vv)));
}
