/*
 * Measures how well the ends of curves fit together and joins them on request. The constructor
 * records the geometry of both ends of each curve and puts those that may connect into a grid;
 * ConnectionCost weighs a pair against the ranges of the rules. Join appends the new curve and
 * indexes it the same way, so ends_ stays as long as curves_. The grid drops the ends of emptied
 * curves only when a later search comes across them.
 */
#include "geometricmatching/contours/extraction/curve_network.h"

#include <utility>

#include "geometry/solvers/directions.h"

namespace GeometricMatching {
namespace {

constexpr ConnectionConstraint kDefaultRanges[] = {{OVRA_CONNECTION_DISTANCE, 0, 10},
                                                   {OVRA_CONNECTION_ANGLE, 0, 165},
                                                   {OVRA_CONNECTION_LATERAL, 0, 10}};

// The maximum is excluded, so a distance of 10 fails the default range. NaN, as from the direction
// of a single point, fails too.
bool Holds(const ConnectionConstraint& range, double value) {
  return value >= range.minimum && value < range.maximum;
}

// In [0, 180].
double DegreesBetween(double a, double b) {
  // Takes the shorter way round: 350 and 10 differ by 340, hence 20.
  const double difference = std::abs(a - b);
  return std::min(difference, 360 - difference);
}

bool IsNearRim(const ROIContourRegion& region, PointDouble p) {
  const auto inside = [&](double dx, double dy) {
    return region.Contains(std::trunc(p.x + 0.5 + dx), std::trunc(p.y + 0.5 + dy));
  };
  return !(inside(0, 2) && inside(0, -2) && inside(2, 0) && inside(-2, 0));
}

// How far `to` lies beside the line that leaves `from`. Behind that end it must lie at an angle
// that is allowed.
double LateralOffset(const EndGeometry& from, PointDouble to, const ConnectionConstraint& angles) {
  const PointDouble gap = to - from.point;
  // The test for a positive length also rejects NaN. For the direction (0, 1) and a gap of (6, 6)
  // the offset is 6 / 1 = 6.
  const double length = PointLength(from.direction);
  const bool admissible =
      length > 0 && (Dot(gap, from.direction) > 0 ||
                     Holds(angles, DegreesBetween(from.leavingAngle, AngleOfVectorDegrees(gap))));
  return admissible ? std::abs(Cross(gap, from.direction)) / length : kNotAdmissible;
}

}  // namespace

ConnectionRules::ConnectionRules(std::span<const ConnectionConstraint> constraints, bool connect) {
  for (const ConnectionConstraint& constraint : constraints) {
    // The cast turns negative types into large ones, so one comparison covers both bounds.
    ThrowUnless(uint32_t(constraint.type) < kConnectionMeasures, kContourBadConstraint);
    ThrowUnless(!ranges[constraint.type], kContourDuplicateConstraint);
    ranges[constraint.type] = constraint;
  }
  // Runs after the listed constraints, so a default neither replaces one nor counts as its
  // duplicate.
  for (const ConnectionConstraint& range : kDefaultRanges) {
    if (connect && !ranges[range.type]) ranges[range.type] = range;
  }
}

// The grid is sized from curves_, since the parameter has been moved from by then; curves_ must
// stay declared before grid_.
CurveNetwork::CurveNetwork(std::vector<ModelCurve> curves, const ConnectionRules& rules,
                           const ROIContourRegion& region, GreyPlane pixels)
    : curves_(std::move(curves)), rules_(rules), region_(region), pixels_(pixels), grid_(curves_) {
  while (ends_.size() < curves_.size()) IndexNextCurve();
}

void CurveNetwork::IndexNextCurve() {
  const auto curve = uint32_t(ends_.size());
  const std::vector<PointDouble>& points = curves_[curve].points;
  auto& ends = ends_.emplace_back();
  for (const CurveEnd end : kBothEnds) {
    const PointDouble point = FromEnd(points, end);
    const PointDouble direction = OutwardDirection(points, end, kDirectionWindow);
    // The entering angle belongs to the opposite direction, so two ends in line have equal angles
    // and a difference of 0.
    ends[int(end)] = {point,
                      direction,
                      AngleOfVectorDegrees(direction),
                      AngleOfVectorDegrees(-1 * direction),
                      SobelGradientAtPoint(pixels_, point),
                      IsNearRim(region_, point)};
    // Reads the geometry just stored, so it cannot move up.
    if (MayConnect({curve, end})) grid_.Insert(point, {curve, end});
  }
}

double CurveNetwork::Measure(int type, const EndGeometry& from, const EndGeometry& to) const {
  switch (type) {
    case OVRA_CONNECTION_DISTANCE:
      return PointLength(from.point - to.point);
    case OVRA_CONNECTION_ANGLE:
      return DegreesBetween(from.leavingAngle, to.enteringAngle);
    case OVRA_CONNECTION_LATERAL:
      return LateralOffset(from, to.point, *rules_.ranges[OVRA_CONNECTION_ANGLE]);
    default:
      return from.gradient && to.gradient ? DegreesBetween(*from.gradient, *to.gradient)
                                          : kNotAdmissible;
  }
}

double CurveNetwork::ConnectionCost(EndId from, EndId to, double* measures) const {
  if (Geometry(from).nearRim || Geometry(to).nearRim) return kNotAdmissible;
  double cost = 0;
  for (const auto& range : rules_.ranges) {
    if (!range) continue;
    const double measure = Measure(range->type, Geometry(from), Geometry(to));
    if (measures) measures[range->type] = measure;
    // Passing also proves the maximum greater than the minimum, so the division below is by a
    // positive number and a share lies in [0, 1).
    if (!Holds(*range, measure)) return kNotAdmissible;
    cost += (measure - range->minimum) / (range->maximum - range->minimum);
  }
  return cost;
}

uint32_t CurveNetwork::Join(EndId from, EndId to) {
  // The empty curve left behind keeps later indices valid and marks this one as gone. Joined to
  // itself, a curve is only flagged as closed and gains no points.
  ModelCurve first = std::exchange(curves_[from.curve], {});
  curves_.push_back(from.curve == to.curve
                        ? ModelCurve{std::move(first.points), /*closed=*/true}
                        : JoinModelCurves(std::move(first), from.end,
                                          std::exchange(curves_[to.curve], {}), to.end));
  IndexNextCurve();
  return size() - 1;
}

}  // namespace GeometricMatching
