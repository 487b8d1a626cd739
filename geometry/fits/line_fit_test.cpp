/*
 * Holds the line fits to lines known from how the points are made, through FitLineImpl,
 * FitLineToAllPoints and the outer calls ovraFitLine and GW_LineFitting. The iteration budget
 * decides which stages run: 1 skips the search and leaves one least-squares fit to all points,
 * while other budgets search first and then drop the worst points. With `onlyOutliers`, points
 * that do not stand out are taken back afterwards. The tests share no state, and their random
 * points come from fixed seeds or helpers.
 */
#include "geometry/fits/line_fit.h"

#include "geometry/lines/lines.h"
#include "gw/fits.h"
#include "testing/checks.h"
#include "testing/point_checks.h"
#include "testing/points.h"

namespace {

using Points = std::vector<PointFloat>;
using testing::ElementsAre;

// A budget of 1 gives the plain least-squares fit, so all 200 points must stay and rounding is all
// that can differ from the reference.
TEST(LineFit, AgreesWithLongDoubleAtAnyPlaceAndSize) {
  struct Case {
    const char* name;
    PointDouble start, step;
    double noise;
  };
  for (const Case& c : {Case{"slanted", {20, 30}, {300, -170}, 0.5},
                        Case{"long and level", {0, 3000}, {4000, 0}, 0.01},
                        Case{"long and upright", {3000, 0}, {0, 4000}, 0.01},
                        Case{"far from the origin", {1e6, -2e6}, {90, 200}, 0.5},
                        Case{"in metres", {1e-3, 1e-3}, {2e-4, 1e-4}, 1e-6}}) {
    const Points points = PointsOnSegment(c.start, c.start + c.step, 200, c.noise);
    long double x = 0, y = 0, xx = 0, xy = 0, yy = 0, squares = 0;
    for (const PointFloat p : points) x += p.x / 200.0L, y += p.y / 200.0L;
    for (const PointFloat p : points)
      xx += (p.x - x) * (p.x - x), xy += (p.x - x) * (p.y - y), yy += (p.y - y) * (p.y - y);
    // Half of this angle is the direction of most scatter; the normal is a quarter turn from it.
    const long double angle = std::atan2(2 * xy, xx - yy) / 2;
    long double a = -std::sin(angle), b = std::cos(angle);
    // Both signs of the normal describe the same line. This picks the one with c <= 0, so that the
    // coefficients can be compared one by one.
    if (a * x + b * y < 0) a = -a, b = -b;
    for (const PointFloat p : points) squares += std::pow(a * (p.x - x) + b * (p.y - y), 2);

    LineFit fit;
    ASSERT_EQ(FitLineImpl(points, {900, 3, 1}, fit), kSuccess) << c.name;
    EXPECT_NEAR(fit.equation.a, a, 1e-12) << c.name;
    EXPECT_NEAR(fit.equation.b, b, 1e-12) << c.name;
    // Compared as a ratio, because c runs from about a thousandth to millions over the cases.
    EXPECT_NEAR(fit.equation.c / -(a * x + b * y), 1, 1e-9) << c.name;
    EXPECT_NEAR(fit.error / std::sqrt(squares), 1, 1e-9) << c.name;
    EXPECT_EQ(fit.keptCount, 200u);
  }
}

// All three points are finite floats, but at x = 3e38 the fitted line reaches y = 4.1e38, above
// the largest float of about 3.4e38. The check of the finished segment has to catch that.
TEST(LineFit, RefusesEndsBeyondTheRangeOfFloats) {
  const Points points{{-3e38f, 0}, {0, 3.4e38f}, {3e38f, 3.4e38f}};
  LineFit fit;
  EXPECT_EQ(FitLineImpl(points, {0, 3, 1}, fit), kNoLineFound);
}

TEST(LineFit, LeavesOutliersOutButCountsThemInTheError) {
  for (const double offset : {0.0, 1e6}) {
    Points points = PointsOnSegment({offset, 100}, {offset + 200, 0}, 50);
    const auto inliers = MakeOutliers(points, {offset, -500});
    const CallerResult<LineFitReport> report(ovraFitLine(points.data(), 50, nullptr));
    ASSERT_TRUE(report);
    EXPECT_EQ(std::vector(report->usedPoints, report->usedPoints + report->usedCount), inliers);
    // The segment spans only the used points: it ends near x = offset + 196, not at the outermost
    // point at offset + 200. The error below is large because it sums over all the caller's
    // points.
    EXPECT_THAT(report->segment, NearLine({offset + 196, 2}, {offset, 100}));
    EXPECT_EQ(report->valid, 1);
    EXPECT_GT(report->error, 50);
  }
}

// The block of moved neighbours slides along the whole line, since at an end it pulls hardest on
// the slope. In the last case it lies 3 aside, as far as the default radius, and `onlyOutliers`
// must still leave it out, because only two thirds of the radius count in the search.
TEST(LineFit, NeighboursMovedAsideDoNotTiltIt) {
  struct Case {
    int count, moved;
    double aside;
    int leastKept;
    bool onlyOutliers = false;
  };
  for (const Case& c :
       {Case{32, 0, 0, 32}, Case{53, 0, 0, 53}, Case{31, 3, 5, 28}, Case{31, 5, 9, 26},
        Case{100, 30, 4, 70}, Case{7, 1, 12, 6}, Case{60, 12, 3, 48, /*onlyOutliers=*/true}}) {
    for (int first = 0; first + c.moved <= c.count; ++first) {
      Points points = PointsOnSegment({20, 30}, {20 + 2.0 * c.count, 30}, c.count, 0.3);
      for (int i = first; i < first + c.moved; ++i) points[i].y += float(c.aside);
      LineFit fit;
      ASSERT_EQ(FitLineImpl(points, kDefaultLineFitOptions, fit, nullptr, c.onlyOutliers),
                kSuccess);
      // Despite its name, `leastKept` is the exact number: keeping a moved point fails as well as
      // losing a good one.
      EXPECT_EQ(fit.keptCount, uint32_t(c.leastKept)) << c.count << ' ' << first;
      EXPECT_THAT(fit.segment.start.y, testing::FloatNear(30, 0.5)) << c.count << ' ' << first;
      EXPECT_THAT(fit.segment.end.y, testing::FloatNear(30, 0.5)) << c.count << ' ' << first;
    }
  }
}

// The parabola lifts both ends by `bow` and leaves the middle at y = 30. Even 3.5 is far below a
// sixth of the length of 100, so the side does not count as ending in a bend, and whatever was
// dropped must come back.
TEST(LineFit, KeepsFewPointsOfABowedSide) {
  for (const int count : {4, 6, 7, 12}) {
    for (const double bow : {1.0, 2.0, 3.5}) {
      Points points = PointsOnSegment({20, 30}, {120, 30}, count);
      for (PointFloat& p : points) p.y += float(bow * std::pow((p.x - 70) / 50, 2));
      LineFit fit;
      ASSERT_EQ(FitLineImpl(points, kDefaultLineFitOptions, fit, nullptr, /*onlyOutliers=*/true),
                kSuccess);
      EXPECT_EQ(fit.keptCount, uint32_t(count)) << "bowed by " << bow;
    }
  }
}

TEST(LineFit, LeavesTheRoundCornersOfAnEndOut) {
  constexpr double kMiddle = 100, kCorner = 90;
  for (const float radius : {0.75f, 3.f, 5.f}) {
    Points points = PointsOnSegment({0, 0}, {2 * kMiddle, 0}, 67, 0.3);
    for (PointFloat& p : points) {
      // Only x from 90 to 110 is straight. Beyond that, quarter circles of radius 90 rise to y =
      // 90 at both ends, a bow far above a sixth of the 200 between them, so the corners must not
      // be taken back.
      const double along = std::max(std::abs(p.x - kMiddle) + kCorner - kMiddle, 0.0);
      p.y += float(kCorner - std::sqrt(kCorner * kCorner - along * along));
    }
    LineFit fit;
    ASSERT_EQ(FitLineImpl(points, {990, radius, 200}, fit, nullptr, /*onlyOutliers=*/true),
              kSuccess);
    EXPECT_NEAR(ValueAt(fit.equation, {kMiddle, 0}), 0, 1) << radius;
  }
}

// The wave swings between y = -12 and 12, and its points crowd where it turns. A level line along
// the crests thus has more points within the radius than one at mid-height, yet the fit must end
// up within 1 of y = 0.
TEST(LineFit, KeepsToTheMiddleOfADeepThread) {
  constexpr double kPitch = 24, kDepth = 24;
  Points points = PointsOnSegment({1, 0}, {3 * kPitch - 1, 0}, 71);
  for (PointFloat& p : points)
    p.y += float(kDepth / 2 * std::cos(2 * std::numbers::pi * p.x / kPitch));
  LineFit fit;
  ASSERT_EQ(FitLineImpl(points, {990, 3, 200}, fit, nullptr, /*onlyOutliers=*/true), kSuccess);
  EXPECT_NEAR(ValueAt(fit.equation, {1.5 * kPitch, 0}), 0, 1);
}

TEST(LineFit, FindsALineAmongStrays) {
  constexpr int kSets = 200;
  // Both mixtures have 12 points on the line, among 24 and 48 strays.
  for (const auto& [count, oneIn] : {std::pair{36, 3}, {60, 5}}) {
    std::mt19937 random(1);
    // Scales the generator's 32 bits by hand, as the results of the standard distributions differ
    // between libraries.
    const auto upTo = [&](double end) { return end * (random() / 4294967296.0); };
    int found = 0;
    for (int set = 0; set < kSets; ++set) {
      const double angle = upTo(std::numbers::pi);
      const PointDouble middle{200, 200}, half{150 * std::cos(angle), 150 * std::sin(angle)};
      Points points;
      for (int i = 0; i < count; ++i)
        points.push_back(
            ToFloat(i % oneIn ? PointDouble{upTo(400), upTo(400)} : middle + (upTo(2) - 1) * half));
      LineFit fit;
      ASSERT_EQ(FitLineImpl(points, kDefaultLineFitOptions, fit), kSuccess);
      // Checking both ends of the true segment catches a wrong slope as well as a shift. A few
      // sets may fail, since strays can line up by chance.
      found += std::abs(ValueAt(fit.equation, middle + half)) < 3 &&
               std::abs(ValueAt(fit.equation, middle - half)) < 3;
    }
    EXPECT_GT(found, 0.95 * kSets) << "one in " << oneIn;
  }
}

TEST(LineFit, DropsTheWorstPointsWithinTheBudget) {
  Points points = PointsOnSegment({5, 0}, {5, 20}, 20);
  points[7].x += 2;
  points[12].x -= 1;
  struct Case {
    LineFitOptions options;
    uint32_t kept;
    bool valid;
  };
  // The first fit leaves a sum of squares just under 5 of 20 * 25 = 500, a score of about 990. So
  // 900 drops nothing, 995 drops the point moved by 2, and 2000, clamped to 1000, drops both. A
  // budget of 2 fits allows one drop. With radius -5 the search finds nothing, and budget 0 then
  // means no drops instead of no limit.
  for (const Case& c :
       {Case{{900, 5, 0}, 20, true}, Case{{995, 5, 0}, 19, true}, Case{{2000, 5, 0}, 18, true},
        Case{{1000, 5, 2}, 19, false}, Case{{1000, 5, 1}, 20, false},
        Case{{1000, -5, 0}, 20, false}, Case{{1000, -5, 9}, 18, true}}) {
    LineFit fit;
    ASSERT_EQ(FitLineImpl(points, c.options, fit), kSuccess);
    EXPECT_EQ(fit.keptCount, c.kept) << c.options.minimumScore << ' ' << c.options.maxIterations;
    EXPECT_EQ(fit.valid, c.valid);
  }
}

// A square scatters equally in all directions and so has no line. A second fit is made without its
// first corner, and the remaining three have a main direction.
TEST(LineFit, PointsWithoutDirectionNeedOneDropped) {
  const Points square{{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  LineFit fit;
  EXPECT_EQ(FitLineToAllPoints(square, 900, 0, 36, fit), kNoLineFound);
  ASSERT_EQ(FitLineToAllPoints(square, 900, 2, 36, fit), kSuccess);
  EXPECT_EQ(fit.keptCount, 3u);
}

TEST(LineFit, HostGetsTheUsedPointsOrAnEmptyList) {
  HostError error;
  HostArray<int32_t> used;
  LineFloat segment;
  LineEquation equation;
  int32_t valid = 0;
  const auto fit = [&](const Points& points) {
    GW_LineFitting(HostArray<PointFloat>(points), 1000, 0, 3, &segment, &equation, nullptr, &valid,
                   used, &error);
    return error.Take();
  };
  for (const auto& [points, status] : {std::pair{Points{{1, 1}}, kTooFewPoints},
                                       {Points(9, {0.1f, 1e6f}), kNoLineFound},
                                       {Points{{0, 0}, {1, 1}, {2, 2}, {NAN, 3}}, kNoLineFound}}) {
    // A successful fit fills the list before every failing one, so that an empty list afterwards
    // can only come from the failure.
    ASSERT_EQ(fit({{4, 9}, {4, 1}}), kSuccess);
    EXPECT_THAT(segment, NearLine({4, 1}, {4, 9}));
    EXPECT_THAT(equation, testing::FieldsAre(1, 0, -4));
    EXPECT_THAT(used.elements(), ElementsAre(0, 1));
    EXPECT_EQ(valid, 1);
    EXPECT_EQ(fit(points), status);
    EXPECT_THAT(used.elements(), ElementsAre());
  }
  EXPECT_EQ(Outcome(ovraFitLine(nullptr, 2, nullptr)), kNullPointer);
}

}  // namespace
