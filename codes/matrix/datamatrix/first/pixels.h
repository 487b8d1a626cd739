// Whole pixel positions, as the locating stages use them.
#pragma once

#include "codes/matrix/support/grey_picture.h"
#include "geometry/points.h"
#include "platform/kernels/numbers.h"

inline Point_struct ClampedInto(GreyView image, Point_struct p) {
  return {std::clamp(p.x, 0, image.width - 1), std::clamp(p.y, 0, image.height - 1)};
}

inline Point_struct MovedBy(Point_struct p, Point_struct offset) {
  return {p.x + offset.x, p.y + offset.y};
}
// The offset is rounded, halves away from zero.
inline Point_struct MovedBy(Point_struct p, PointDouble offset) {
  return MovedBy(p, Point_struct{RoundHalfAway(offset.x), RoundHalfAway(offset.y)});
}

inline PointDouble WayBetween(Point_struct from, Point_struct to) {
  return PixelCentre(to) - PixelCentre(from);
}
inline int RoundedDistance(Point_struct a, Point_struct b) {
  return RoundHalfAway(PointLength(WayBetween(a, b)));
}
// Of length 1, or 0 between equal points.
inline PointDouble DirectionBetween(Point_struct from, Point_struct to) {
  const PointDouble way = WayBetween(from, to);
  return way / std::max(PointLength(way), 1.);
}
