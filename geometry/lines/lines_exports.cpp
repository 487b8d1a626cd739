/*
 * Exposes the line constructions as C functions in three styles. The ovra functions take points by
 * value and run inside CCall; the GW_ functions take pointers and an error struct and run inside
 * GWCall; the Priv_ functions call GeometricMatching directly. In the wrapped functions, NotNull
 * lists the pointers that must be given. Result pointers left out of that list are optional, and
 * are written through SetIfGiven or by an implementation that accepts null.
 */
#include "gw/lines.h"
#include "private/lines.h"

#include "frame/calls/export.h"
#include "geometry/lines/line_geometry.h"
#include "geometry/lines/lines.h"
#include "geometry/points.h"

namespace {

// Either end may be null, so a caller can ask for just one of them.
void WriteEnds(const LineFloat& line, PointFloat* start, PointFloat* end) {
  SetIfGiven(start, line.start);
  SetIfGiven(end, line.end);
}

void WriteIntersection(const LineIntersection& intersection, PointFloat* point, double* angle) {
  SetIfGiven(point, intersection.point);
  SetIfGiven(angle, intersection.angle);
}

}  // namespace

// Keeps the point and drops the angle. Parallels are no error here: they give +infinity in both
// coordinates.
extern "C" int ovraGetIntersection(PointFloat start1, PointFloat end1, PointFloat start2,
                                   PointFloat end2, PointFloat* intersection) {
  return CCall(40208, {NotNull(intersection)}, [&] {
    *intersection = IntersectLines({start1, end1}, {start2, end2}).point;
  });
}

extern "C" int ovraGetBisectingLine(PointFloat start1, PointFloat end1, PointFloat start2,
                                    PointFloat end2, PointFloat* bisectorStart,
                                    PointFloat* bisectorEnd) {
  return CCall(40204, {NotNull(bisectorStart, bisectorEnd)}, [&] {
    LineFloat bisector;
    // A failure leaves the lambda here, before either end is written.
    ThrowIfError(GetBisectingLineImpl(bisector, {start1, end1}, {start2, end2}));
    WriteEnds(bisector, bisectorStart, bisectorEnd);
  });
}

extern "C" int ovraGetMidLine(PointFloat start, PointFloat end, PointFloat point,
                              PointFloat* midLineStart, PointFloat* midLineEnd) {
  return CCall(40207, {NotNull(midLineStart, midLineEnd)}, [&] {
    WriteEnds(GetMidLineImpl({start, end}, point), midLineStart, midLineEnd);
  });
}

extern "C" int ovraGetPerpendicularLine(PointFloat start, PointFloat end, PointFloat point,
                                        PointFloat* perpendicularStart,
                                        PointFloat* perpendicularEnd, double* distance) {
  // Nothing is required, as all three results are optional. The ends go through a local line
  // because the caller's two pointers need not be adjacent, while `distance` is passed on as it
  // is.
  return CCall(40209, {}, [&] {
    LineFloat perpendicular;
    ThrowIfError(GetPerpendicularLineImpl(&perpendicular, distance, {start, end}, point));
    WriteEnds(perpendicular, perpendicularStart, perpendicularEnd);
  });
}

// Differs from GW_LineIntersection1 in one case: a coordinate that is NaN gives a NaN point here
// and +infinity there. The angle is the same in both.
extern "C" void GW_LineIntersection(const LineFloat* first, const LineFloat* second,
                                    PointFloat* intersection, double* angle,
                                    GW_Error_struct* error) {
  GWCall(46, error, {NotNull(first, second)},
         [&] { WriteIntersection(LineIntersectionImpl(*first, *second), intersection, angle); });
}

extern "C" void GW_LineIntersection1(const LineFloat* first, const LineFloat* second,
                                     PointFloat* intersection, double* angle,
                                     GW_Error_struct* error) {
  GWCall(46, error, {NotNull(first, second)},
         [&] { WriteIntersection(IntersectLines(*first, *second), intersection, angle); });
}

extern "C" void GW_LineBisection(const LineFloat* first, const LineFloat* second,
                                 LineFloat* bisector, GW_Error_struct* error) {
  // `bisector` may be the same object as `first` or `second`, since the implementation assigns it
  // after its last use of them.
  GWCall(57, error, {NotNull(first, second, bisector)},
         [&] { return GetBisectingLineImpl(*bisector, *first, *second); });
}

extern "C" void GW_Midline(const LineFloat* line, const PointFloat* point, LineFloat* midLine,
                           GW_Error_struct* error) {
  // The mid line is returned by value before it is assigned, so `midLine` may be `line` itself.
  GWCall(48, error, {NotNull(line, point, midLine)},
         [&] { *midLine = GetMidLineImpl(*line, *point); });
}

extern "C" void GW_PerpendicularLine(const LineFloat* line, const PointFloat* point,
                                     LineFloat* perpendicular, double* distance,
                                     GW_Error_struct* error) {
  // The two results are missing from NotNull because GetPerpendicularLineImpl takes null for
  // either.
  GWCall(49, error, {NotNull(line, point)},
         [&] { return GetPerpendicularLineImpl(perpendicular, distance, *line, *point); });
}

// All pointers must be valid, as they are dereferenced directly. The result has passed through
// single precision although it is stored as double.
extern "C" void Priv_GW_FindLineIntersectionPoint(const PointDouble* a1, const PointDouble* a2,
                                                  const PointDouble* b1, const PointDouble* b2,
                                                  PointDouble* intersection) {
  *intersection = GeometricMatching::LineIntersectionPoint(*a1, *a2, *b1, *b2);
}

extern "C" void Priv_GW_ComputePerpIntersection(const PointDouble* p1, const PointDouble* p2,
                                                const PointDouble* q, PointDouble* foot,
                                                double* distance) {
  // The foot is on the endless line and may lie beyond p1 or p2. The distance is taken before
  // `foot` is written, so `foot` may be the same object as `q`.
  const PointDouble nearest = GeometricMatching::ProjectPointOntoLine(*p1, *p2, *q);
  *distance = PointLength(nearest - *q);
  *foot = nearest;
}

extern "C" void Priv_GW_CheckIfLineOverlapsIntersectionEndpoints(
    const PointDouble* p1, const PointDouble* p2, const PointDouble* q1, const PointDouble* q2,
    double* overlap, double* outside, double* result) {
  // `result` receives 1 or 0 as a double: 1 when more than a quarter of p is covered.
  const auto cover = GeometricMatching::ClipSegmentToLineOverlap(*p1, *p2, *q1, *q2);
  *overlap = cover.covered;
  *outside = cover.overhang;
  *result = cover.IsCovered();
}
