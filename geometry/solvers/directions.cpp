#include "geometry/solvers/directions.h"

#include <cmath>
#include <limits>
#include <numbers>

#include "platform/services/status.h"

using std::numbers::pi;

double AngleOfVector(PointDouble vector) {
  const double angle = std::atan2(-vector.y, vector.x);
  const double positive = angle < 0 ? angle + 2 * pi : std::abs(angle);
  return positive == 2 * pi ? 0 : positive;  // a tiny negative angle rounds up to the full turn
}

double AngleOfVectorDegrees(PointDouble vector) { return AngleOfVector(vector) * 180 / pi; }

PointOnLine ProjectPointOnSegmentDirection(PointDouble point, PointDouble a, PointDouble b) {
  const double dx = b.x - a.x, dy = b.y - a.y;
  const double length = std::sqrt(dx * dx + dy * dy);
  ThrowUnless(length > std::numeric_limits<double>::min(), kDivisionByZero);
  const double t = ((point.y - a.y) * dy + (point.x - a.x) * dx) / (length * length);
  return {{a.x + t * dx, a.y + t * dy}, t};
}
