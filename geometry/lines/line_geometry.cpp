/*
 * Expresses the position of a point along a line as a fraction of p1 - p0, then turns the fraction
 * into a foot point, or a pair of them into covered and overhanging parts. Intersections go
 * through the line equations of lines.h.
 */
#include "geometry/lines/line_geometry.h"

#include <algorithm>

#include "geometry/lines/lines.h"
#include "geometry/points.h"

namespace GeometricMatching {
namespace {

// Of the foot of q: 0 at p0, 1 at p1.
double PositionAlong(PointDouble p0, PointDouble p1, PointDouble q) {
  const double squaredLength = SquaredLength(p1 - p0);
  return squaredLength == 0 ? 0 : Dot(q - p0, p1 - p0) / squaredLength;
}

}  // namespace

PointDouble ProjectPointOntoLine(PointDouble p0, PointDouble p1, PointDouble q) {
  const PointDouble along = p1 - p0;
  // Level and upright lines take each coordinate straight from an input, so no rounding enters.
  if (along.y == 0 && along.x != 0) return {q.x, p0.y};
  if (along.x == 0 && along.y != 0) return {p0.x, q.y};
  return p0 + PositionAlong(p0, p1, q) * along;
}

SegmentCover ClipSegmentToLineOverlap(PointDouble p0, PointDouble p1, PointDouble q0,
                                      PointDouble q1) {
  // For p from x = 0 to 10 and q from 5 to -5, from is -0.5 and to is 0.5: half of p is covered,
  // and half a length overhangs.
  const auto [from, to] = std::minmax({PositionAlong(p0, p1, q0), PositionAlong(p0, p1, q1)});
  const double covered = std::clamp(to, 0.0, 1.0) - std::clamp(from, 0.0, 1.0);
  return {covered, to - from - covered};
}

PointDouble LineIntersectionPoint(PointDouble a0, PointDouble a1, PointDouble b0, PointDouble b1) {
  return ToDouble(IntersectLineEquations(LineEquationFromPoints({ToFloat(a0), ToFloat(a1)}),
                                         LineEquationFromPoints({ToFloat(b0), ToFloat(b1)})));
}

}  // namespace GeometricMatching
