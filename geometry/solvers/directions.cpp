/*
 * Takes angles from atan2 with y negated, as rows grow downwards, and projects by a dot product
 * over the squared length.
 */
#include "geometry/solvers/directions.h"

#include <cmath>
#include <limits>

#include "geometry/points.h"
#include "platform/services/regions/angles.h"
#include "platform/services/runtime/status.h"

double AngleOfVector(PointDouble vector) {
  const double angle = std::atan2(-vector.y, vector.x);
  // For (1, 0) the negated y is -0 and so is the angle; abs makes that a plain 0.
  const double positive = angle < 0 ? angle + kTwoPi : std::abs(angle);
  return positive == kTwoPi ? 0 : positive;  // a tiny negative angle rounds up to the full turn
}

double AngleOfVectorDegrees(PointDouble vector) { return ToDegrees(AngleOfVector(vector)); }

PointOnLine ProjectPointOnSegmentDirection(PointDouble point, PointDouble a, PointDouble b) {
  const PointDouble along = b - a;
  const double length = PointLength(along);
  ThrowUnless(length > std::numeric_limits<double>::min(), kDivisionByZero);
  const double t = Dot(point - a, along) / (length * length);
  return {a + t * along, t};
}
