/*
 * Does plane geometry on equations a x + b y + c = 0 derived from pairs of points. Two lines meet
 * at the cross product of their coefficient triples, and parallels show up there as a w that is
 * negligible beside x and y. The bisector works on normalised equations, because it adds and
 * subtracts their unit normals. It and the perpendicular build their result in a local segment and
 * check that it is finite before they touch an output, so those checks must stay ahead of the
 * writes.
 */
#include "geometry/lines/lines.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>

#include "frame/calls/results.h"
#include "geometry/points.h"
#include "platform/services/regions/angles.h"

namespace {

constexpr PointFloat kNoIntersection{INFINITY, INFINITY};

// Two lines meet at (x / w, y / w).
struct HomogeneousPoint {
  double x, y, w;

  bool IsAtInfinity() const {
    // The test is relative because w scales with the coefficients. Coinciding lines give 0, 0, 0,
    // which <= counts as well.
    return std::abs(w) <= DBL_EPSILON * std::max(std::abs(x), std::abs(y));
  }
};

HomogeneousPoint Meet(const LineEquation& p, const LineEquation& q) {
  return {p.b * q.c - q.b * p.c, p.c * q.a - q.c * p.a, p.a * q.b - q.a * p.b};
}

bool IsFiniteLine(const LineFloat& line) {
  return IsFinitePoint(line.start) && IsFinitePoint(line.end);
}

bool IsAlmostAPoint(const LineFloat& line) {
  return std::abs(line.end.x - line.start.x) < FLT_EPSILON &&
         std::abs(line.end.y - line.start.y) < FLT_EPSILON;
}

PointFloat Midpoint(PointFloat a, PointFloat b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }

// A tie gives the start. Squaring in double precision keeps large float coordinates from
// overflowing.
PointFloat FartherEnd(const LineFloat& line, PointFloat from) {
  const auto distance = [&](PointFloat p) { return SquaredLength(ToDouble(p) - ToDouble(from)); };
  return distance(line.end) > distance(line.start) ? line.end : line.start;
}

// The normal need not have unit length; c is chosen so that the point satisfies the equation.
LineEquation LineThrough(PointDouble point, PointDouble normal) {
  return {normal.x, normal.y, -Dot(point, normal)};
}

struct Box {
  float left, top, right, bottom;
};

Box SegmentsBoundingBox(const LineFloat& a, const LineFloat& b) {
  const auto [left, right] = std::minmax({a.start.x, a.end.x, b.start.x, b.end.x});
  const auto [top, bottom] = std::minmax({a.start.y, a.end.y, b.start.y, b.end.y});
  return {left, top, right, bottom};
}

// Nothing for a box without area, or a line that crosses it in fewer than two points.
std::optional<LineFloat> ClipLineToBox(const LineEquation& line, const Box& box) {
  const double size = std::max({-box.left, box.right, -box.top, box.bottom});
  const double negligible = DBL_EPSILON * size;
  if (box.right - box.left <= negligible || box.bottom - box.top <= negligible) return {};

  const auto atX = [&](float x) { return PointFloat{x, float((-line.a * x - line.c) / line.b)}; };
  const auto atY = [&](float y) { return PointFloat{float((-line.b * y - line.c) / line.a), y}; };
  // Both sides at a corner meet the line there, but for rounding.
  const auto isSamePoint = [&](PointFloat a, PointFloat b) {
    return std::max(std::abs(a.x - b.x), std::abs(a.y - b.y)) <= FLT_EPSILON * size;
  };
  std::optional<PointFloat> first;
  for (const PointFloat p : {atX(box.left), atX(box.right), atY(box.top), atY(box.bottom)}) {
    // Written as a negation so that NaN is skipped too: a line that runs along a side makes atX or
    // atY divide 0 by 0 there.
    if (!(p.x >= box.left && p.x <= box.right && p.y >= box.top && p.y <= box.bottom)) continue;
    if (!first) first = p;
    if (!isSamePoint(*first, p)) return LineFloat{*first, p};
  }
  return {};
}

// Below this, the bisector takes a squared length, or the inverse of a distance, for zero.
constexpr double kBisectorTolerance = 1000.0 * FLT_EPSILON;

// Of either bisector of two normalised lines.
PointDouble BisectorNormal(const LineEquation& p, const LineEquation& q) {
  PointDouble normal{p.a + q.a, p.b + q.b};
  // Nearly opposite normals cancel in the sum, which leaves no usable direction. Their difference
  // is the normal of the other bisector.
  if (SquaredLength(normal) <= kBisectorTolerance) normal = {p.a - q.a, p.b - q.b};
  const LineEquation unit = NormalizeLineEquation({normal.x, normal.y, 0});
  return {unit.a, unit.b};
}

// Nothing for normalised lines that count as parallel: both are upright, or they meet thousands of
// pixels to the side of the origin and of their box.
std::optional<PointDouble> BisectorVertex(const LineEquation& p, const LineEquation& q,
                                          const Box& box) {
  const HomogeneousPoint meet = Meet(p, q);
  if (meet.w == 0 || std::max(std::abs(p.b), std::abs(q.b)) <= FLT_EPSILON) return {};
  const PointDouble vertex{meet.x / meet.w, meet.y / meet.w};
  const double aside = std::max(box.left - vertex.x, vertex.x - box.right);
  // 1 / kBisectorTolerance is about 8389 pixels. Within the columns of the box `aside` is not
  // positive, so a vertex there is kept however far it lies from the origin.
  if (std::min(std::abs(vertex.x), aside) * kBisectorTolerance >= 1) return {};
  return vertex;
}

// The bisector of normalised lines that are nearly parallel, whichever way they run.
LineEquation LineBetween(const LineEquation& p, const LineEquation& q) {
  // Lines side by side can have opposite normals: x = -2 normalises to (-1, 0, -2) and x = 6 to
  // (1, 0, -6). Subtracting gives (-2, 0, 4), which is x = 2, halfway between them.
  const double sense = Dot({p.a, p.b}, {q.a, q.b}) < 0 ? -1 : 1;
  return NormalizeLineEquation({p.a + sense * q.a, p.b + sense * q.b, p.c + sense * q.c});
}

// 0 on the line.
int SideOf(const LineEquation& line, PointFloat point) {
  constexpr double kRounding = 1e-6;
  const double value = ValueAt(line, ToDouble(point));
  return (value > kRounding) - (value < -kRounding);
}

// Of the two bisectors through the segment's start, takes the one that separates the far ends of
// the lines, or that both lie on.
void OrientBisector(LineFloat& segment, LineEquation& equation, const LineFloat& first,
                    const LineFloat& second) {
  const PointFloat p = segment.start;
  const int side = SideOf(equation, FartherEnd(first, p));
  // The far ends of (0, 0)-(10, 0) and (0, 0)-(0, 10) are both on the positive side of x + y = 0,
  // so that bisector is turned into x - y = 0. Ends on different sides keep the one they have.
  if (side == 0 || side != SideOf(equation, FartherEnd(second, p))) return;
  equation = LineThrough(ToDouble(p), {equation.b, -equation.a});
  // Turns the end about p the same way as the normal, so the segment keeps matching the equation
  // if clipping finds nothing.
  segment.end = {p.x + (segment.end.y - p.y), p.y - (segment.end.x - p.x)};
}

}  // namespace

LineEquation LineEquationFromPoints(const LineFloat& line) {
  const double dx = line.end.x - line.start.x, dy = line.end.y - line.start.y;
  // Steepness is judged relatively and before the division by dx, which may be 0. Equal points
  // fail both strict comparisons and reach the third test.
  if (std::abs(dy) * DBL_EPSILON > std::abs(dx)) return {1, 0, -line.start.x};
  if (std::abs(dx) * DBL_EPSILON > std::abs(dy)) return {0, 1, -line.start.y};
  if (std::abs(dx) <= DBL_EPSILON && std::abs(dy) <= DBL_EPSILON) return {0, 0, 0};
  // (1, 5) and (2, 7) have slope 2, so the normal is (-2, 1) and c = -(1 * -2 + 5 * 1) = -3.
  return LineThrough(ToDouble(line.start), {-dy / dx, 1});
}

LineEquation NormalizeLineEquation(const LineEquation& line) {
  const bool flip = line.c != 0 ? line.c > 0 : line.b < 0;
  // A negative length changes all three signs at once: (3, 4, 10) has c > 0 and is divided by -5.
  const double length = (flip ? -1 : 1) * PointLength({line.a, line.b});
  return {line.a / length, line.b / length, line.c / length};
}

PointFloat IntersectLineEquations(const LineEquation& first, const LineEquation& second) {
  const HomogeneousPoint meet = Meet(first, second);
  // w may be 0 here; the infinities or NaN that result are replaced in the return.
  const PointFloat point = ToFloat({meet.x / meet.w, meet.y / meet.w});
  return meet.IsAtInfinity() || std::isunordered(point.x, point.y) ? kNoIntersection : point;
}

LineIntersection IntersectSegmentWithLineEquation(const LineFloat& first,
                                                  const LineEquation& second) {
  const LineEquation line = LineEquationFromPoints(first);
  const PointDouble from{line.a, line.b}, to{second.a, second.b};
  // From a level line, (0, 1), to an upright one, (1, 0), the cross product is -1 and the dot
  // product 0, hence -90 degrees.
  return {IntersectLineEquations(line, second),
          std::atan2(Cross(from, to), Dot(from, to)) * kDecimalDegreesPerRadian};
}

LineIntersection IntersectLines(const LineFloat& first, const LineFloat& second) {
  return IntersectSegmentWithLineEquation(first, LineEquationFromPoints(second));
}

LineIntersection LineIntersectionImpl(const LineFloat& first, const LineFloat& second) {
  LineIntersection intersection = IntersectLines(first, second);
  // IntersectLineEquations has already replaced a NaN point by infinity, but the angle still
  // carries the NaN.
  if (std::isnan(intersection.angle)) intersection.point = {NAN, NAN};
  return intersection;
}

Status GetBisectingLineImpl(LineFloat& bisector, const LineFloat& first, const LineFloat& second) {
  // Equal points must stop here, since their zero normal cannot be normalised. Differences that
  // are NaN compare false and go on to the finite test.
  if (IsAlmostAPoint(first) || IsAlmostAPoint(second)) return kTooFewPoints;
  if (!IsFiniteLine(first) || !IsFiniteLine(second)) return kBadLine;
  const LineEquation p = NormalizeLineEquation(LineEquationFromPoints(first));
  const LineEquation q = NormalizeLineEquation(LineEquationFromPoints(second));
  const Box box = SegmentsBoundingBox(first, second);

  // The segment stands when the bisector misses the box.
  LineFloat segment{Midpoint(first.start, second.start), Midpoint(first.end, second.end)};
  LineEquation equation = LineBetween(p, q);
  if (const std::optional<PointDouble> vertex = BisectorVertex(p, q, box)) {
    const PointDouble normal = BisectorNormal(p, q);
    segment.start = ToFloat(*vertex);
    // Any second point on the bisector would do: it gives OrientBisector a direction to turn and
    // serves as the end if clipping finds nothing.
    segment.end = ToFloat(ToDouble(segment.start) - 10 * QuarterTurnClockwise(normal));
    equation = LineThrough(*vertex, normal);
  }
  OrientBisector(segment, equation, first, second);
  segment = ClipLineToBox(equation, box).value_or(segment);
  if (!IsFiniteLine(segment)) return kBadLine;
  // Written last, because `bisector` may refer to one of the input lines.
  bisector = segment;
  return kSuccess;
}

LineFloat GetMidLineImpl(const LineFloat& line, PointFloat point) {
  return {Midpoint(line.start, point), Midpoint(line.end, point)};
}

Status GetPerpendicularLineImpl(LineFloat* perpendicular, double* distance, const LineFloat& line,
                                PointFloat point) {
  constexpr double kOnTheLine = 0.01;
  const LineEquation equation = LineEquationFromPoints(line);
  const PointDouble normal{equation.a, equation.b};
  const double length = std::abs(ValueAt(equation, ToDouble(point))) / PointLength(normal);
  LineFloat segment;
  // Nearer than this, the point and its foot are too close to give a direction. The segment then
  // ends at the point, at right angles to the way to the farther end and just as long.
  if (length > kOnTheLine) {
    const LineEquation across = LineThrough(ToDouble(point), {normal.y, -normal.x});
    segment = {point, IntersectLineEquations(equation, across)};
  } else {
    const PointFloat far = FartherEnd(line, point);
    segment = {{point.x + (far.y - point.y), point.y - (far.x - point.x)}, point};
  }
  // Equal end points are caught here as well: their zero normal makes length 0 / 0, and NaN is not
  // finite.
  if (!IsFiniteLine(line) || !std::isfinite(length) || !IsFiniteLine(segment)) return kBadLine;
  SetIfGiven(perpendicular, segment);
  SetIfGiven(distance, length);
  return kSuccess;
}
