/*
 * Takes the raw sums of a shape to Hu's invariants in three steps: Central() removes the position,
 * Normalised() the size, and Invariants() combines the rest so that rotation cancels out. Each
 * step returns new moments and relies on the one before it. The area must not be 0, since the
 * first two steps divide by it.
 */
#include "operators/similarity/shape_moments.h"

#include <cmath>

SpatialMoments SpatialMoments::Moved(PointDouble offset) const {
  const auto [u, v] = offset;
  SpatialMoments to{area, x + u * area, y + v * area};
  // Uses the moved x sum to save terms: a pixel at 1 moved by 2 has to.x = 3, so to.xx = 1 + 2 *
  // (1 + 3) = 9. Lower orders must therefore be ready before higher ones.
  to.xx = xx + u * (x + to.x);
  to.xy = xy + u * y + v * to.x;
  to.yy = yy + v * (y + to.y);
  to.xxx = xxx + u * (2 * xx + u * x + to.xx);
  to.xxy = xxy + u * (2 * xy + u * y) + v * to.xx;
  to.xyy = xyy + v * (2 * xy + v * x) + u * to.yy;
  to.yyy = yyy + v * (2 * yy + v * y + to.yy);
  return to;
}

SpatialMoments SpatialMoments::Central() const {
  const double u = x / area, v = y / area;
  // With the division last, xy is exactly 0 for pixels that have a level or an upright axis, unless
  // they are so many that the products are rounded.
  return {.area = area,
          .xx = xx - x * x / area,
          .xy = xy - x * y / area,
          .yy = yy - y * y / area,
          .xxx = xxx - 3 * u * xx + 2 * u * u * x,
          .xxy = xxy - 2 * u * xy - v * xx + 2 * u * u * y,
          .xyy = xyy - 2 * v * xy - u * yy + 2 * v * v * x,
          .yyy = yyy - 3 * v * yy + 2 * v * v * y};
}

SpatialMoments SpatialMoments::Normalised() const {
  // Lengths shrink by sqrt(area), so sums of second order shrink by its fourth power and those of
  // third order by its fifth: area 4 gives 16 and 32.
  const double second = area * area, third = second * std::sqrt(area);
  return {.area = 1,
          .xx = xx / second,
          .xy = xy / second,
          .yy = yy / second,
          .xxx = xxx / third,
          .xxy = xxy / third,
          .xyy = xyy / third,
          .yyy = yyy / third};
}

HuInvariants SpatialMoments::Invariants() const {
  const double a = xxx + xyy, b = xxy + yyy, c = xxx - 3 * xyy, d = 3 * xxy - yyy, e = xx - yy;
  const double cubicA = a * (a * a - 3 * b * b), cubicB = b * (3 * a * a - b * b);
  return {xx + yy,
          e * e + 4 * xy * xy,
          c * c + d * d,
          a * a + b * b,
          c * cubicA + d * cubicB,
          e * (a * a - b * b) + 4 * xy * a * b,
          d * cubicA - c * cubicB};
}
