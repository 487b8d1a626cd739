// Measures of straight segments and of the figures that they form.
#pragma once

#include <algorithm>
#include <array>

#include "geometricmatching/features/angles.h"
#include "geometry/lines/line_geometry.h"
#include "platform/kernels/kernel.h"

namespace GeometricMatching {

inline constexpr double kQuarterTurn = std::numbers::pi / 2;

struct LineSegment {
  PointDouble start, end;

  PointDouble Middle() const { return (start + end) / 2; }
  double Length() const { return PointLength(end - start); }
  double Angle() const { return FeatureAngle(end - start); }

  // These three take it for an endless line. A side is -1, 0 or 1.
  PointDouble FootOf(PointDouble p) const { return ProjectPointOntoLine(start, end, p); }
  double DistanceTo(PointDouble p) const { return PointLength(p - FootOf(p)); }
  KERNEL_INLINE int SideOf(PointDouble p) const {
    const double cross = Cross(end - start, p - start);
    return (cross > 0) - (cross < 0);
  }

  SegmentCover CoverBy(LineSegment other) const {
    return ClipSegmentToLineOverlap(start, end, other.start, other.end);
  }
  // Whether `other` covers any of it, without the divisions.
  KERNEL_INLINE bool IsFacing(LineSegment other) const {
    const PointDouble along = end - start;
    const double first = Dot(other.start - start, along), last = Dot(other.end - start, along);
    const double from = std::min(first, last), to = std::max(first, last);
    return (from < to) & (to > 0) & (from < SquaredLength(along));
  }
  // The length of it on which the projection of `other` falls.
  double OverlapWith(LineSegment other) const { return CoverBy(other).covered * Length(); }
};

// The line through the two ends of a segment, which differ.
struct EndlessLine {
  explicit EndlessLine(LineSegment segment)
      : normal(QuarterTurnClockwise(segment.end - segment.start) / segment.Length()),
        offset(Dot(normal, segment.start)) {}

  // Positive where the normal points to the line.
  KERNEL_INLINE double DistanceFrom(PointDouble p) const { return offset - Dot(normal, p); }

  PointDouble normal;  // of length 1
  double offset;       // of its points along the normal
};

inline LineSegment EndsOf(const PolylineSegmentData& segment) {
  return {*segment.start, *segment.end};
}
// Of two that run the same way.
inline LineSegment MidlineOf(LineSegment a, LineSegment b) {
  return {(a.start + b.start) / 2, (a.end + b.end) / 2};
}
// Infinite for parallel ones.
inline PointDouble Intersection(LineSegment a, LineSegment b) {
  return LineIntersectionPoint(a.start, a.end, b.start, b.end);
}
// False for a segment that lies wholly on one side of both lines, which run the same way.
KERNEL_INLINE bool ReachesBetween(LineSegment segment, LineSegment a, LineSegment b) {
  return std::abs(a.SideOf(segment.start) + a.SideOf(segment.end) + b.SideOf(segment.start) +
                  b.SideOf(segment.end)) < 4;
}

// From 0 to pi, and from 0 to pi / 2 for what looks the same after half a turn.
inline double DirectedDifference(double a, double b) { return std::abs(SignedRadians(a - b)); }
inline double UndirectedDifference(double a, double b) {
  const double difference = DirectedDifference(a, b);
  return std::min(difference, std::numbers::pi - difference);
}

using Quadrilateral = std::array<PointDouble, 4>;

// The most by which one of the corners, given in turn, misses a right angle.
inline double CornerDeviation(const Quadrilateral& corners) {
  double deviation = 0, before = FeatureAngle(corners[0] - corners[3]);
  for (int k = 0; k < 4; ++k) {
    const double after = FeatureAngle(corners[(k + 1) % 4] - corners[k]);
    deviation = std::max(deviation, std::abs(DirectedDifference(after, before) - kQuarterTurn));
    before = after;
  }
  return deviation;
}

}  // namespace GeometricMatching
