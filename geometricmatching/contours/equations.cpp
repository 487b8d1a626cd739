/*
 * Finds points on fitted shapes, draws the shapes as overlays and stores them. The alternative
 * held by the variant decides the path: splines and polynomials bring their own fitted points,
 * while lines, circles and ellipses are computed from their parameters. Callers therefore ask for
 * the points first and turn to the closest point only when there are none. Image rows run
 * downwards but angles count anticlockwise, so y changes sign wherever an angle is turned into a
 * direction or back.
 */
#include "geometricmatching/contours/equations.h"

#include "geometry/points.h"
#include "geometry/solvers/directions.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {
namespace {

using Line = ContourLineFitReport;
using Circle = ContourCircleFitReport;
using Ellipse = ContourEllipseFitReport;

// From centre (10, 10) towards (13, 14) the length is 5, so a radius of 10 gives (16, 18). A
// length of zero would divide by zero, hence the fixed direction.
PointDouble OnRay(PointDouble centre, PointDouble towards, double radius) {
  const PointDouble ray = towards - centre;
  const double length = PointLength(ray);
  return centre + radius * (length == 0 ? PointDouble{1, 0} : ray / length);
}

// The polar form of an ellipse about its centre, with the angle taken from the major axis. With
// radii 4 and 2 it gives 8 / 2 = 4 along the major axis and 8 / 4 = 2 across it. A zero ray counts
// as angle 0, which matches the direction that OnRay picks for it.
double PolarRadius(const Ellipse& ellipse, PointDouble ray) {
  const double a = ellipse.majorRadius, b = ellipse.minorRadius;
  const double angle = std::atan2(-ray.y, ray.x) - ToRadians(ellipse.orientation);
  return a * b / PointLength({a * std::sin(angle), b * std::cos(angle)});
}

// A start greater than the end means that the arc passes through 0: from 350 to 10 it holds 355
// and 5 but not 180. Equal angles would otherwise leave almost nothing of a full ellipse. A turn
// given as 0 to 360 passes through the ordinary comparison.
bool IsOnArc(const Ellipse& ellipse, double degrees) {
  const double start = ellipse.startAngle, end = ellipse.endAngle;
  if (std::abs(start - end) < 0.1) return true;  // a whole turn
  return start > end ? degrees >= start || degrees <= end : degrees >= start && degrees <= end;
}

// A point for each degree of the parameter, from one end of the arc to the other.
std::vector<PointDouble> SampleArc(const Ellipse& ellipse) {
  const double orientation = ToRadians(ellipse.orientation);
  const PointDouble major{std::cos(orientation), -std::sin(orientation)};
  std::vector<PointDouble> points;
  size_t start = 0;
  for (int degrees = 0, previous = 0; degrees < 360; ++degrees) {
    const double t = ToRadians(degrees);
    const PointDouble ray = ellipse.majorRadius * std::cos(t) * major -
                            ellipse.minorRadius * std::sin(t) * QuarterTurnClockwise(major);
    // The arc's limits are compared with the actual angle of the ray, which differs from the
    // parameter off the axes and by the orientation.
    if (!IsOnArc(ellipse, AngleOfVectorDegrees(ray))) continue;
    // A jump in the kept degrees marks where the arc begins. If 0 to 10 and 350 to 359 are kept,
    // the start becomes 11 at degree 350, and the rotation below puts that point first. Without it
    // the polyline would cut across the gap.
    if (degrees > previous + 1) start = points.size();
    previous = degrees;
    points.push_back(ToDouble(ellipse.centre) + ray);
  }
  std::ranges::rotate(points, points.begin() + start);
  return points;
}

// These overloads are picked by the visit in ContourEquation::Exchange. The order of the fields is
// the stored layout.
void ExchangeShape(PropertyExchange& exchange, Line& line) {
  exchange(line.equation.a, line.equation.b, line.equation.c, line.segment.start, line.segment.end);
}
void ExchangeShape(PropertyExchange& exchange, Circle& circle) {
  exchange(circle.centre, circle.radius, circle.startAngle, circle.endAngle);
}
void ExchangeShape(PropertyExchange& exchange, Ellipse& ellipse) {
  exchange(ellipse.centre, ellipse.orientation, ellipse.majorRadius, ellipse.minorRadius,
           ellipse.startAngle, ellipse.endAngle);
}
void ExchangeShape(PropertyExchange& exchange, SplineEquation& spline) { exchange(spline.points); }
void ExchangeShape(PropertyExchange& exchange, PolynomialEquation& polynomial) {
  exchange(polynomial.coefficients, polynomial.points);
}

}  // namespace

// The pointer leads into the shape itself, so it is valid only until the shape is replaced or
// destroyed.
const std::vector<PointDouble>* ContourEquation::GetPoints() const {
  if (const auto* spline = std::get_if<SplineEquation>(&shape)) return &spline->points;
  if (const auto* polynomial = std::get_if<PolynomialEquation>(&shape)) return &polynomial->points;
  return nullptr;
}

// A spline or polynomial has no case here and ends in std::bad_variant_access from the last
// std::get.
PointDouble ContourEquation::ClosestPoint(PointDouble point) const {
  if (const auto* line = std::get_if<Line>(&shape)) {
    const auto [start, end] = line->segment;
    // Coinciding ends give the line no direction to project on.
    ThrowUnless(start != end, kContourDegenerateSegment);
    return ProjectPointOnSegmentDirection(point, ToDouble(start), ToDouble(end)).point;
  }
  if (const auto* circle = std::get_if<Circle>(&shape))
    return OnRay(ToDouble(circle->centre), point, circle->radius);
  const Ellipse& ellipse = std::get<Ellipse>(shape);
  const PointDouble centre = ToDouble(ellipse.centre);
  return OnRay(centre, point, PolarRadius(ellipse, point - centre));
}

void ContourEquation::DrawOverlay(GRImage_struct* image, PointDouble shift,
                                  const ContourOverlaySettings_struct& settings,
                                  std::string_view group) const {
  // Takes the points by value because DrawPolyline moves them by the shift, and the fit's own
  // points must stay as they are.
  const auto draw = [&](std::vector<PointDouble> points) {
    DrawPolyline(image, std::move(points), shift, settings, group);
  };
  if (const auto* points = GetPoints()) return draw(*points);
  if (const auto* ellipse = std::get_if<Ellipse>(&shape)) return draw(SampleArc(*ellipse));
  if (const auto* line = std::get_if<Line>(&shape))
    return draw({ToDouble(line->segment.start), ToDouble(line->segment.end)});
  // The cases above have returned for all other kinds, so only a circle is left.
  const Circle& circle = std::get<Circle>(shape);
  const PointDouble centre = ToDouble(circle.centre) + shift, corner{circle.radius, circle.radius};
  ThrowIfError(OverlayArc2(image, centre - corner, centre + corner, circle.startAngle,
                           circle.endAngle, OverlayFill::kOutline, settings.colour, settings.width,
                           group));
}

void ContourEquation::Exchange(PropertyExchange& exchange) {
  uint32_t kind = uint32_t(shape.index());
  exchange(kind);
  if (exchange.IsLoading()) {
    // When loading, the variant must hold the stored kind before the visit, which reads the fields
    // of whatever it holds. Entry i must be the variant's alternative i, since saving writes the
    // index. A kind of 5 or more is refused before it is used as an index.
    const decltype(shape) kinds[] = {Line{}, Circle{}, Ellipse{}, SplineEquation{},
                                     PolynomialEquation{}};
    ThrowUnless(kind < std::size(kinds), kDataEndEarly);
    shape = kinds[kind];
  }
  const PropertyExchangeVersionScope ofKind(exchange, kContourVersion, kContourDataTooNew);
  const PropertyExchangeVersionScope ofAll(exchange, kContourVersion, kContourDataTooNew);
  std::visit([&](auto& fields) { ExchangeShape(exchange, fields); }, shape);
}

void DrawPolyline(GRImage_struct* image, std::vector<PointDouble> points, PointDouble shift,
                  const ContourOverlaySettings_struct& settings, std::string_view group) {
  for (PointDouble& point : points) point = point + shift;
  ThrowIfError(OverlaySubPixelLines(image, points, settings.colour, settings.width, group));
}

}  // namespace GeometricMatching
