// Projections and intersections of the segments that geometric features are made of.
#pragma once

#include "ovra/types.h"

namespace GeometricMatching {

// The foot of the perpendicular from q onto the line p0 p1; p0 when the two are equal.
PointDouble ProjectPointOntoLine(PointDouble p0, PointDouble p1, PointDouble q);

// The projection of a segment q onto a segment p, in units of the length of p.
struct SegmentCover {
  double covered;   // on p: 0 to 1
  double overhang;  // beyond its ends

  bool IsCovered() const { return covered > 0.25; }
};
SegmentCover ClipSegmentToLineOverlap(PointDouble p0, PointDouble p1, PointDouble q0,
                                      PointDouble q1);

// Where the lines a0 a1 and b0 b1 meet, in single precision. Parallel lines give +infinity in both
// coordinates: test for that before converting to integers.
PointDouble LineIntersectionPoint(PointDouble a0, PointDouble a1, PointDouble b0, PointDouble b1);

}  // namespace GeometricMatching
