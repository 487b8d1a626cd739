// Analytic geometry of straight lines: single-precision points, computed in double precision.
#pragma once

#include "ovra/lines.h"
#include "platform/services/runtime/status.h"

// (1, 0, -x) for an upright line, otherwise b is 1; all 0 for two equal points.
LineEquation LineEquationFromPoints(const LineFloat& line);

// a^2 + b^2 = 1 and c <= 0; b >= 0 for a line through the origin. (a, b) must not be zero.
LineEquation NormalizeLineEquation(const LineEquation& line);

// The signed distance of the point when the equation is normalised.
inline double ValueAt(const LineEquation& line, PointDouble point) {
  return line.a * point.x + line.b * point.y + line.c;
}

// Intersections never fail. Without one (parallels, a line of two equal points, a coordinate that
// is not a number) both coordinates are +infinity.
PointFloat IntersectLineEquations(const LineEquation& first, const LineEquation& second);

struct LineIntersection {
  PointFloat point;
  double angle;  // degrees, -180 to 180, from the first equation's (a, b) to the second's
};
LineIntersection IntersectSegmentWithLineEquation(const LineFloat& first,
                                                  const LineEquation& second);
LineIntersection IntersectLines(const LineFloat& first, const LineFloat& second);
// The same, but a coordinate that is not a number gives NaN.
LineIntersection LineIntersectionImpl(const LineFloat& first, const LineFloat& second);

// The constructions of ovra/lines.h. A failure writes nothing; an output may be an input.
// Coordinates so large that the result would not be finite are kBadLine, but for the mid line.

// Fails with kTooFewPoints for a line of equal points, with kBadLine for one that is not finite.
Status GetBisectingLineImpl(LineFloat& bisector, const LineFloat& first, const LineFloat& second);

LineFloat GetMidLineImpl(const LineFloat& line, PointFloat point);

// Fails with kBadLine for equal end points or a point that is not finite. Outputs may be null.
Status GetPerpendicularLineImpl(LineFloat* perpendicular, double* distance, const LineFloat& line,
                                PointFloat point);
