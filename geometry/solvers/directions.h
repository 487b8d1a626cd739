// Directions of vectors in an image, and projections along them.
#pragma once

#include "ovra/types.h"

// Counter-clockwise as seen on the screen: rows grow downwards, so (0, -1) is a quarter turn.
double AngleOfVector(PointDouble vector);         // in [0, 2 pi)
double AngleOfVectorDegrees(PointDouble vector);  // in [0, 360)

struct PointOnLine {
  PointDouble point;
  double t;  // 0 at the line's first point, 1 at its second; not clamped
};

// The foot of the perpendicular from `point` onto the line through `a` and `b`. Throws
// kDivisionByZero when these coincide or are not numbers.
PointOnLine ProjectPointOnSegmentDirection(PointDouble point, PointDouble a, PointDouble b);
