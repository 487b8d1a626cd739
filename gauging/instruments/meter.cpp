/*
 * Lays the scale of a dial out as points on a circle and finds which of them the needle points to.
 * Two lines are reduced to their intersection and tips, then treated like three points: base and
 * start give the radius, the end only a direction. The arc is cut from a circle traced clockwise,
 * and ReadMeterImpl relies on that order when it measures needle and scale as sweeps from the
 * arc's first point.
 */
#include "gauging/instruments/meter.h"

#include <ranges>

#include "geometry/points.h"
#include "operators/statistics/line_profile.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/raster.h"

namespace {

// 0 is to the right, and angles grow clockwise because y runs down. NaN coordinates pass the check
// and give NaN.
float DirectionOf(PointFloat point, PointFloat centre) {
  ThrowUnless(point != centre, kTooFewPoints);
  const double dx = point.x - centre.x, dy = point.y - centre.y;
  return float(std::atan2(dy, dx) + (dy < 0 ? kTwoPi : 0));
}

// Clockwise from `from` to `to`: from 135 to 45 degrees it is 360 - 135 + 45 = 270. Equal
// directions give 0, and NaN stays NaN.
float SweepAngle(PointFloat from, PointFloat to, PointFloat centre) {
  constexpr double kTurn = 6.283185;  // readings depend on the digits that are missing
  const float first = DirectionOf(from, centre), second = DirectionOf(to, centre);
  return second < first ? float(kTurn - first + second) : second - first;
}

// From the right end of the circle to just before its lowest point.
std::vector<PointFloat> TraceQuarter(PointFloat centre, float radius) {
  // Also ends the loop for an infinite radius and for coordinates so large that a step of 1 is
  // lost in a float.
  constexpr size_t kMostPoints = INT16_MAX;
  const auto error = [&](PointFloat p) {
    const float dx = p.x - centre.x, dy = p.y - centre.y;
    return std::abs(dx * dx + dy * dy - radius * radius);
  };
  std::vector<PointFloat> quarter;
  for (PointFloat p{centre.x + radius, centre.y}; p.x > centre.x;) {
    ThrowUnless(quarter.size() < kMostPoints, kCountTooLarge);
    quarter.push_back(p);
    const PointFloat steps[] = {{p.x - 1, p.y}, {p.x, p.y + 1}, {p.x - 1, p.y + 1}};
    p = std::ranges::min(steps, {}, error);
  }
  return quarter;
}

// From just behind the top; the two points above and below the centre are left out.
std::vector<PointFloat> TraceCircle(PointFloat centre, float radius) {
  const std::vector<PointFloat> quarter = TraceQuarter(centre, radius);
  ThrowUnless(radius * 3.0 >= 1 && !quarter.empty(), kTooFewPoints);
  std::vector<PointFloat> circle;
  circle.reserve(4 * quarter.size());
  for (const auto [x, y] : std::views::reverse(quarter)) circle.push_back({x, 2 * centre.y - y});
  // Skips the right end, which the upper quarter has already added. A quarter of n points makes a
  // circle of 4n - 2.
  circle.insert(circle.end(), quarter.begin() + 1, quarter.end());
  // `i` starts at the size of the right half, so only that is mirrored, and runs backwards to go
  // on clockwise from the bottom.
  for (size_t i = circle.size(); i-- > 0;)
    circle.push_back({2 * centre.x - circle[i].x, circle[i].y});
  return circle;
}

// a x + b y = c
struct NeedleLine {
  explicit NeedleLine(std::span<const Point_struct> points)
      : tip(ToFloat(PixelCentre(points[0]))),
        a(float(points[1].y) - tip.y),
        b(tip.x - float(points[1].x)),
        c(tip.x * a + b * tip.y) {
    ThrowUnless(a != 0 || b != 0, kTooFewPoints);
  }

  // `tip` stays first and `c` last: members are initialised in this order, and the later ones use
  // the earlier.
  PointFloat tip;
  float a, b, c;
};

}  // namespace

MeterScale GetMeterArcFromLinesImpl(std::span<const Point_struct> startLine,
                                    std::span<const Point_struct> endLine) {
  ThrowUnless(startLine.size() >= 2 && endLine.size() >= 2, kTooFewPoints);
  const NeedleLine first(startLine), second(endLine);
  const float determinant = first.a * second.b - second.a * first.b;
  ThrowUnless(determinant != 0, kLinesDoNotIntersect);
  // Cramer's rule: 20x - 15y = 500 and 10y = 1000 have the determinant 200 and meet at (100, 100).
  const PointFloat base{(first.c * second.b - first.b * second.c) / determinant,
                        (first.a * second.c - first.c * second.a) / determinant};
  return GetMeterArcFromPointsImpl(base, first.tip, second.tip);
}

MeterScale GetMeterArcFromPointsImpl(PointFloat base, PointFloat start, PointFloat end) {
  const float sweep = SweepAngle(start, end, base);
  ThrowUnless(!std::isnan(sweep), kTooFewPoints);
  const auto radius = float(PointLength({start.x - base.x, start.y - base.y}));
  MeterScale scale{base, {}, TraceCircle(base, radius)};

  const auto nearest = std::ranges::min_element(
      scale.circle, {}, [&](PointFloat p) { return SquaredLength(ToDouble(p) - ToDouble(start)); });
  std::ranges::rotate_copy(scale.circle, nearest, std::back_inserter(scale.arc));
  const auto isBeyond = [&](PointFloat p) { return SweepAngle(*nearest, p, base) > sweep; };
  // The search begins at the second point, so the arc keeps at least the one nearest to the start.
  scale.arc.erase(std::find_if(scale.arc.begin() + 1, scale.arc.end(), isBeyond), scale.arc.end());
  return scale;
}

void ReadMeterImpl(const GRImage_struct* image, PointFloat base, std::span<const PointFloat> arc,
                   uint32_t needleMode, PointFloat& needleEnd, double& percentage) {
  ThrowUnless(needleMode <= OVRA_BRIGHT_NEEDLE, kMeterBadMode);
  ThrowUnless(!arc.empty(), kTooFewPoints);
  std::vector<float> likeness;
  ProfileReport profile;
  for (const PointFloat tip : arc) {
    ThrowIfError(LineProfileImpl(image, {NearestPixel(ToDouble(tip)), NearestPixel(ToDouble(base))},
                                 profile));
    // Negated so that the largest value is the best match in both modes; of equal ones the earlier
    // point wins.
    likeness.push_back(needleMode == OVRA_DARK_NEEDLE ? -profile.mean : profile.mean);
  }
  needleEnd = arc[std::ranges::max_element(likeness) - likeness.begin()];
  const float needle = SweepAngle(arc.front(), needleEnd, base);
  const float full = SweepAngle(arc.front(), arc.back(), base);
  ThrowUnless(full > 0, kDivisionByZero);
  percentage = needle * 100.0 / full;
}
