/*
 * Tests circle and ellipse fits on points made by formula: exact, noisy, with outliers, with chips
 * or lobes, and degenerate. Expected values follow from the formula or from reference fits that
 * solve normal equations in long double. Some tests call the core functions and others the
 * exported ones, where they also check what a call leaves in its output arguments.
 */
#include <array>

#include "geometry/fits/circle_fit.h"
#include "geometry/fits/ellipse_fit.h"
#include "geometry/fits/ellipse_model.h"
#include "gw/fits.h"
#include "testing/checks.h"
#include "testing/point_checks.h"
#include "testing/points.h"

namespace {

using Points = std::vector<PointFloat>;
using std::numbers::pi;
using testing::UnorderedElementsAreArray;

// The first value turns the rejection of outliers on, the second is the minimum score and the
// third the distance within which a point is an inlier.
constexpr CircleFitOptions kRobust{1, 500, 3, 500};

// The normal equations of N terms, in long double.
template <size_t N>
struct NormalEquations {
  using Vector = std::array<long double, N>;
  // Starts at zero because Add accumulates into it.
  std::array<Vector, N> matrix{};

  // Adds the products of one row of the system, so that after all points the matrix is the
  // transposed system times the system. The row {2, 3, 1} adds 6 at [0][1].
  void Add(const Vector& terms) {
    for (size_t i = 0; i < N; ++i) {
      for (size_t j = 0; j < N; ++j) matrix[i][j] += terms[i] * terms[j];
    }
  }
  // Gauss-Jordan elimination without row exchanges, which a positive definite matrix does not
  // need. It works on copies, so that one matrix can be solved for many right sides, as
  // ReferenceEllipse does.
  Vector Solve(Vector b) const {
    auto a = matrix;
    for (size_t pivot = 0; pivot < N; ++pivot) {
      for (size_t i = 0; i < N; ++i) {
        // The factor is taken before the inner loop overwrites a[i][pivot]. It is 0 for the pivot
        // row, which would otherwise cancel itself.
        const long double factor = i == pivot ? 0 : a[i][pivot] / a[pivot][pivot];
        for (size_t j = 0; j < N; ++j) a[i][j] -= factor * a[pivot][j];
        b[i] -= factor * b[pivot];
      }
    }
    for (size_t i = 0; i < N; ++i) b[i] /= a[i][i];
    return b;
  }
};

struct Reference {
  PointDouble centre;
  double area;
};

// Both references work about a point `near` the centre.
Reference ReferenceCircle(const Points& points, PointDouble near) {
  // A circle about (a, b) satisfies x² + y² = 2 a x + 2 b y + k with k = r² - a² - b², which is
  // linear in a, b and k. For centre (3, 4) and radius 5, k is 0 and the area is pi (0 + 9 + 16).
  NormalEquations<3> equations;
  std::array<long double, 3> right{};
  for (const PointFloat p : points) {
    // Offsets from `near` stay small, so their squares and cubes keep their digits even where the
    // centre is at 1e6.
    const long double x = p.x - near.x, y = p.y - near.y, z = x * x + y * y;
    equations.Add({2 * x, 2 * y, 1});
    right = {right[0] + 2 * x * z, right[1] + 2 * y * z, right[2] + z};
  }
  const auto [x, y, k] = equations.Solve(right);
  return {near + PointDouble{double(x), double(y)}, double(pi * (k + x * x + y * y))};
}

// The dominant eigenvector of (inverse scatter) * (constraint), by repeated multiplication.
Reference ReferenceEllipse(const Points& points, PointDouble near) {
  // The terms are those of the conic a x² + b x y + c y² + d x + e y + f. The constraint on 4 a c
  // - b² makes the solution an ellipse.
  NormalEquations<6> equations;
  for (const PointFloat p : points) {
    const long double x = p.x - near.x, y = p.y - near.y;
    equations.Add({x * x, x * y, y * y, x, y, 1});
  }
  // Begins with the quadratic part of a circle; the other terms are zero.
  std::array<long double, 6> k{1, 0, 1};
  // The constraint matrix maps k to (2 c, -b, 2 a, 0, 0, 0). Dividing by a keeps the iterates from
  // growing or shrinking without changing their direction.
  for (int step = 0; step < 200; ++step) k = equations.Solve({2 * k[2] / k[0], -k[1] / k[0], 2});
  const auto [a, b, c, d, e, f] = k;
  // The centre is where both derivatives of the conic vanish, and f + (d x + e y) / 2 is its value
  // there. For x² + 4 y² - 4, with semi-axes 2 and 1, det is 16 and the area 2 pi 4 / 4 = 2 pi.
  const long double det = 4 * a * c - b * b;
  const long double x = (b * e - 2 * c * d) / det, y = (b * d - 2 * a * e) / det;
  return {near + PointDouble{double(x), double(y)},
          double(2 * pi * std::abs(f + (d * x + e * y) / 2) / std::sqrt(det))};
}

// The centres must agree to the last bit after rounding to float, whose spacing is 0.0625 at 1e6
// and 0.125 at 2e6. The areas are compared in double, relative to their size. With 0.4 turns the
// points cover only an arc, which makes the equations worse conditioned.
TEST(RoundFits, AgreeWithLongDoubleAlsoFarFromTheOrigin) {
  for (const PointDouble centre : {PointDouble{300, 200}, {1e6, -2e6}}) {
    for (const double turns : {1.0, 0.4}) {
      for (const int32_t rejectOutliers : {0, 1}) {
        SCOPED_TRACE(testing::Message() << centre.x << ' ' << turns << ' ' << rejectOutliers);
        // The wide radius of 30 lets the search keep all 90 points, so that its result is
        // comparable with a reference that uses them all.
        const CircleFitOptions keepAll{rejectOutliers, 500, 30, 500};
        const Points round = PointsOnEllipse(centre, {80, 0}, 1, 90, 0.5, turns);
        CircleFit circle;
        ASSERT_EQ(FitCircleCore(round, keepAll, circle), kSuccess);
        ASSERT_EQ(circle.keptCount, 90u);
        Reference expected = ReferenceCircle(round, centre);
        EXPECT_EQ(circle.centre, ToFloat(expected.centre));
        EXPECT_NEAR(circle.area / expected.area, 1, 1e-10);

        const Points oval = PointsOnEllipse(centre, {80, 60}, 0.4, 90, 0.5, turns);
        EllipseFit ellipse;
        ASSERT_EQ(FitEllipseDispatch(oval, keepAll, ellipse), kSuccess);
        ASSERT_EQ(ellipse.keptCount, 90u);
        expected = ReferenceEllipse(oval, centre);
        EXPECT_EQ(ellipse.centre, ToFloat(expected.centre));
        EXPECT_NEAR(ellipse.area / expected.area, 1, 1e-10);
      }
    }
  }
}

TEST(RoundFits, DegenerateInputGivesItsCode) {
  Points withNaN = PointsOnEllipse({0, 0}, {9, 0}, 1, 20);
  withNaN[3].y = NAN;
  struct Case {
    const char* name;
    Points points;
    Status circle, ellipse;
  };
  // Two parallel lines and a parabola pass through their six points exactly, and are conics but
  // not ellipses; a circle can still be fitted to them. Six points at four places are enough for
  // an ellipse, though five separate points are not.
  for (const Case& c :
       {Case{"two points", {{0, 0}, {1, 1}}, kTooFewPoints, kTooFewPoints},
        Case{"five points", PointsOnEllipse({0, 0}, {9, 0}, 1, 5), kSuccess, kTooFewPoints},
        Case{"one place", Points(20, {0.1f, 7}), kPointsCollinear, kPointsCollinear},
        Case{"a line", PointsOnSegment({1, 2}, {70, 33}, 21), kPointsCollinear, kPointsCollinear},
        Case{"not a number", withNaN, kPointsCollinear, kNoSolution},
        Case{"parallels", {{0, 0}, {1, 0}, {3, 0}, {0, 1}, {2, 1}, {5, 1}}, kSuccess, kNoSolution},
        Case{"parabola", {{-2, 4}, {-1, 1}, {0, 0}, {1, 1}, {2, 4}, {3, 9}}, kSuccess, kNoSolution},
        Case{
            "four places", {{0, 0}, {4, 0}, {4, 2}, {0, 2}, {0, 0}, {4, 0}}, kSuccess, kSuccess}}) {
    // The nines show which outputs a failing call writes.
    CircleFitBasicReport circle{.centre = {}, .radius = 9, .area = 9, .perimeter = 9, .error = 9};
    FittedEllipse ellipse;
    const int32_t count = int32_t(c.points.size());
    EXPECT_EQ(Outcome(ovraFitCircle(c.points.data(), count, &circle)), c.circle) << c.name;
    EXPECT_EQ(Outcome(ovraFitEllipse(c.points.data(), count, &ellipse)), c.ellipse) << c.name;
    // Collinear points set the radius to 0 and leave the area at its preset 9; no other outcome
    // may look like that.
    EXPECT_EQ(circle.radius == 0 && circle.area == 9, c.circle == kPointsCollinear) << c.name;
    EXPECT_EQ(ellipse.area > 0, c.ellipse == kSuccess) << c.name;
  }
}

// Small whole coordinates meet every kind of coincidence.
TEST(RoundFits, NeverReportNaNAsSuccess) {
  // A fixed seed gives the same points in each run.
  std::mt19937 random(1);
  for (int round = 0; round < 1000; ++round) {
    Points points(round % 4 ? 6 : 20);
    // There are at most 4 x 4 places, so 20 points must repeat some. With only two values of y the
    // points lie on two lines, or on one.
    for (PointFloat& p : points) p = {float(random() % 4), float(random() % (2 + round % 3))};
    // Every eighth round rejects outliers, and as 8 is a multiple of 4 these rounds have 20
    // points.
    const CircleFitOptions options{round % 8 == 0, 900, 0.3, 20};
    CircleFit circle{};
    EllipseFit ellipse{};
    (void)FitCircleCore(points, options, circle);
    (void)FitEllipseDispatch(points, options, ellipse);
    // One NaN or infinity among the terms makes the sum non-finite. The results start at zero, so
    // a fit that fails without writing passes.
    ASSERT_TRUE(std::isfinite(circle.area + circle.error + ellipse.area + ellipse.error)) << round;
  }
}

TEST(RoundFits, RefuseGeometryBeyondTheRangeOfFloats) {
  Points arc;  // of a circle about (0, 1e39)
  // The points themselves fit into floats, which end near 3.4e38, but the centre and the radius of
  // 1e39 do not. The limit of 3.1e38 leaves room for rounding, so that 3e38 is still reached.
  for (double x = -3e38; x < 3.1e38; x += 0.5e38)
    arc.push_back(ToFloat({x, 1e39 - std::sqrt(1e78 - x * x)}));
  for (const int32_t rejectOutliers : {0, 1}) {
    const CircleFitOptions options{rejectOutliers, 500, 1e36, 20};
    CircleFit circle{};
    EXPECT_EQ(FitCircleCore(arc, options, circle), kPointsCollinear);
  }
  FittedEllipse ellipse;
  EXPECT_EQ(FitEllipseImpl(arc, ellipse), kNoSolution);
}

TEST(CircleFit, ExportsOfThePlainFit) {
  // Four points at distance 5 from (10, 20), so the error is exactly zero.
  const Points points{{15, 20}, {10, 25}, {5, 20}, {10, 15}};
  PointFloat centre;
  double radius, area, perimeter, fitError;
  HostError error;
  GW_FitCircle(HostArray<PointFloat>(points), &centre, &radius, &area, &perimeter, &fitError,
               &error);
  EXPECT_THAT(centre, NearPoint({10, 20}));
  EXPECT_THAT((std::array{radius, area, perimeter, fitError}),
              testing::Pointwise(testing::DoubleEq(), {5.0, 25 * pi, 10 * pi, 0.0}));
  // The centre may be null, and three points are enough.
  EXPECT_TRUE(ovraBestCircle(points.data(), 3, nullptr, &radius));
  EXPECT_DOUBLE_EQ(radius, 5);
  EXPECT_EQ(Outcome(ovraBestCircle(points.data(), 2, &centre, &radius)), kTooFewPoints);
  // The radius was 5 from the call before, so the failing call has set it to 0.
  EXPECT_EQ(radius, 0);
}

// Without options no points are left out. The first pass sees an exact circle; the point is moved
// by 50 only at the end of it, so the second pass must be invalid.
TEST(CircleFit, OneFarPointSpoilsTheScore) {
  Points points = PointsOnEllipse({0, 0}, {1000, 0}, 1, 100);
  for (const int32_t valid : {1, 0}) {
    const CallerResult<CircleFitReport> report(ovraFitCircle2(points.data(), 100, nullptr));
    ASSERT_TRUE(report);
    EXPECT_EQ(report->valid, valid);
    EXPECT_EQ(report->usedPoints, nullptr);
    points[0].x += 50;
  }
}

TEST(CircleFit, LeavesOutliersOutButCountsThemInTheError) {
  Points points = PointsOnEllipse({200, 100}, {60, 0}, 1, 50, 0.1);
  // Changes some of the points and returns the indices of the rest.
  const auto inliers = MakeOutliers(points, {200, 100});
  const CallerResult<CircleFitReport> report(ovraFitCircle2(points.data(), 50, &kRobust));
  ASSERT_TRUE(report);
  EXPECT_THAT(std::vector(report->usedPoints, report->usedPoints + report->usedCount),
              UnorderedElementsAreArray(inliers));
  EXPECT_NEAR(report->radius, 60, 0.05);
  EXPECT_EQ(report->valid, 1);
  // The noise is 0.1, so an error this large can only come from the points left out.
  EXPECT_GT(report->error, 60);
}

TEST(RoundFits, LieOnTheRimAndNotBetweenItAndAChip) {
  struct Case {
    // The share of the turn that is chipped, how far the chip goes inwards (outwards if negative),
    // and the amplitude of an oval deviation.
    double chipped, depth, outOfRound;
    // The points off the chip: 0.2 of 120 are 24, which leaves 96. An oval rim must keep all its
    // points.
    uint32_t kept;
    double noise = 0.1;
    int count = 120;
  };
  for (const Case& c :
       {Case{0.2, 5, 0, 96}, Case{0.2, -5, 0, 96}, Case{0.2, 4, 0, 96}, Case{0.3, 6, 0, 84},
        Case{0.3, 8, 0, 84, 0.7}, Case{0, 0, 1.5, 120}, Case{0, 0, 2, 13, 0.2, 13}}) {
    SCOPED_TRACE(testing::Message() << c.chipped << ' ' << c.depth << ' ' << c.count);
    Points points = PointsAlong(c.count, c.noise, [&](double t) {
      // The cosine goes round twice per turn, which makes the rim oval about a mean radius of 60.
      // With 2 out of round the radius runs from 58 to 62, within the 3 of kRobust.
      const double radius =
          60 - (t < c.chipped ? c.depth : 0) + c.outOfRound * std::cos(4 * pi * t);
      return PointDouble{200 + radius * std::cos(2 * pi * t), 100 + radius * std::sin(2 * pi * t)};
    });
    CircleFit circle;
    ASSERT_EQ(FitCircleCore(points, kRobust, circle), kSuccess);
    EXPECT_EQ(circle.keptCount, c.kept);
    EXPECT_NEAR(circle.radius, 60, c.noise);
    EXPECT_THAT(circle.centre, NearPoint({200, 100}, float(c.noise)));

    if (c.count < 17) continue;  // too few for an ellipse
    EllipseFit ellipse;
    ASSERT_EQ(FitEllipseDispatch(points, kRobust, ellipse), kSuccess);
    EXPECT_EQ(ellipse.keptCount, c.kept);
    EXPECT_THAT(ellipse.centre, NearPoint({200, 100}, float(c.noise)));
  }
}

TEST(EllipseFit, IsValidAlsoWhereTheSearchHasFoundTheEllipse) {
  const Points points = PointsAlong(120, 0, [](double t) {
    // The burr rises to 5 outside the rim, crosses it at t = 0.7625 and falls to 5 inside. Near
    // the crossing its points lie within the radius of 2 although they are not part of the rim.
    const double burr = t >= 0.7 && t < 0.8 ? 5 * std::sin(16 * pi * (t - 0.7)) : 0;
    return PointDouble{200 + (80 + burr) * std::cos(2 * pi * t),
                       100 + (60 + burr) * std::sin(2 * pi * t)};
  });
  EllipseFit ellipse;
  ASSERT_EQ(FitEllipseDispatch(points, {1, 500, 2, 500}, ellipse), kSuccess);
  EXPECT_THAT(ellipse.centre, NearPoint({200, 100}, 0.1f));
  EXPECT_TRUE(ellipse.valid);
}

// An ellipse that follows two of the lobes closely would leave the third one behind.
TEST(EllipseFit, StaysOnARimWithThreeLobes) {
  // Both heights are below the radius of 3, so the true ellipse has the lobes among its inliers.
  for (const double height : {1.0, 2.0}) {
    for (const double turn : {0.17, 0.25, 0.5, 0.67}) {
      SCOPED_TRACE(testing::Message() << height << ' ' << turn);
      const Points points = PointsAlong(120, 0.1, [&](double t) {
        const double x = std::cos(2 * pi * t), y = std::sin(2 * pi * t);
        // The normal of the ellipse with semi-axes 80 and 50 at this point, so the lobes stand at
        // right angles to the rim. `turn` shifts them along it.
        const PointDouble across{50 * x, 80 * y};
        return PointDouble{200 + 80 * x, 100 + 50 * y} +
               height * std::cos(2 * pi * (3 * t + turn)) / PointLength(across) * across;
      });
      EllipseFit ellipse;
      ASSERT_EQ(FitEllipseDispatch(points, kRobust, ellipse), kSuccess);
      EXPECT_THAT(ellipse.centre, NearPoint({200, 100}, float(height)));
      // The root of area / pi is the geometric mean of the semi-axes, here about 63.2.
      EXPECT_NEAR(std::sqrt(ellipse.area / pi), std::sqrt(80 * 50), height);
    }
  }
}

TEST(CircleFit, KeepsFewPointsOfAnOvalRim) {
  for (const int count : {4, 6, 8}) {
    for (double turn = 0; turn < pi; turn += 0.1) {
      Points points;
      for (int i = 0; i < count; ++i) {
        // The radius runs from 57.5 to 62.5, so whatever `turn` is, the circle of radius 60 has
        // each point within 2.5, less than the 3 of kRobust. None may be dropped.
        const double angle = 2 * pi * i / count, radius = 60 + 2.5 * std::cos(2 * angle + turn);
        points.push_back(ToFloat({200 + radius * std::cos(angle), 200 + radius * std::sin(angle)}));
      }
      CircleFit fit;
      ASSERT_EQ(FitCircleCore(points, kRobust, fit, nullptr, /*onlyOutliers=*/true), kSuccess);
      EXPECT_EQ(fit.keptCount, uint32_t(count)) << turn;
    }
  }
}

TEST(CircleFit, LeavesOutASpeckWithinTheRadius) {
  Points points;
  for (int i = 0; i < 20; ++i) {
    // One point stands out by 6 from a slightly rough rim. A circle moved by 3 towards it would
    // have all 20 points within the radius of 5, so counting inliers alone would not leave it out.
    const double angle = 2 * pi * i / 20, radius = 60 + 0.1 * std::cos(7 * i) + 6 * (i == 3);
    points.push_back(ToFloat({200 + radius * std::cos(angle), 200 + radius * std::sin(angle)}));
  }
  CircleFit fit;
  ASSERT_EQ(FitCircleCore(points, {1, 500, 5, 500}, fit, nullptr, /*onlyOutliers=*/true), kSuccess);
  EXPECT_EQ(fit.keptCount, 19u);
}

// Points on a line have no circle, yet the call succeeds and reports it by valid = 0. Radius, area
// and perimeter become 0, while the error and the array of used points keep what they held.
TEST(CircleFit, NoConsensusIsNoFailure) {
  HostError error;
  HostArray<int32_t> used{7};
  PointFloat centre{};
  double radius = 9, area = 9, perimeter = 9, fitError = 9;
  int32_t valid = 1;
  GW_FitCircle2(HostArray<PointFloat>(PointsOnSegment({0, 0}, {8, 16}, 8)), 3, &centre, &radius,
                &area, &perimeter, &fitError, 500, 500, &valid, 1, used, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_THAT(centre, NearPoint({3.5, 7}));
  EXPECT_THAT((std::array{radius, area, perimeter, fitError}), testing::ElementsAre(0, 0, 0, 9));
  EXPECT_EQ(valid, 0);
  EXPECT_EQ(used.elements().size(), 1u);
}

TEST(RoundFits, DropTheWorstInliersForTheScore) {
  Points points = PointsOnEllipse({0, 0}, {60, 0}, 1, 40);
  // A shift of 2 is less than the radius of 3, so the point is an inlier at first and only the
  // score can remove it. The minimum of 900 tolerates it, that of 999 does not.
  points[0].x += 2;
  CircleFit circle;
  EllipseFit ellipse;
  for (const auto& [minimumScore, kept] : {std::pair{900.0, 40u}, {999.0, 39u}}) {
    ASSERT_EQ(FitCircleCore(points, {1, minimumScore, 3, 500}, circle), kSuccess);
    ASSERT_EQ(FitEllipseDispatch(points, {1, minimumScore, 3, 500}, ellipse), kSuccess);
    EXPECT_EQ(circle.keptCount, kept);
    EXPECT_EQ(ellipse.keptCount, kept);
    EXPECT_TRUE(circle.valid && ellipse.valid);
  }
}

// Six exact points are the fewest that an ellipse accepts. Each major semi-axis has length 50, as
// (30, 40) does.
TEST(EllipseFit, RecoversExactPoints) {
  for (const PointDouble major : {PointDouble{-50, 0}, {-30, 40}, {-30, -40}}) {
    for (const double ratio : {0.99, 0.5, 0.01}) {
      const PointDouble centre{100, 70}, minor = ratio * QuarterTurnClockwise(major);
      HostError error;
      FittedEllipse fit;
      GW_EllipseFitting(HostArray<PointFloat>(PointsOnEllipse(centre, major, ratio, 6)),
                        &fit.centre, &fit.majorAxis, &fit.minorAxis, &fit.area, &fit.perimeter,
                        &error);
      ASSERT_EQ(error.Take(), kSuccess);
      EXPECT_THAT(fit.majorAxis, NearLine(centre + major, centre - major, 1e-3f));
      EXPECT_THAT(fit.minorAxis, NearLine(centre + minor, centre - minor, 1e-3f));
      EXPECT_NEAR(fit.area, pi * 2500 * ratio, 1e-2);
      // The perimeter is the approximation pi sqrt(2 a² + 2 b²) and not the exact arc length; for
      // ratio 0.5 it gives about 248.4.
      EXPECT_NEAR(fit.perimeter, pi * 50 * std::sqrt(2 + 2 * ratio * ratio), 1e-2);
    }
  }
}

TEST(EllipseFit, LeavesOutliersOutButCountsThemInTheError) {
  for (const double noise : {0.0, 0.2}) {
    Points points = PointsOnEllipse({200, 100}, {80, 60}, 0.6, 60, noise);
    const auto inliers = MakeOutliers(points, {200, 100});
    const CallerResult<FittedEllipse2> robust(ovraFitEllipse2(points.data(), 60, &kRobust));
    // Null options keep the outliers in, so the result is not valid and there is no list of used
    // points.
    const CallerResult<FittedEllipse2> plain(ovraFitEllipse2(points.data(), 60, nullptr));
    ASSERT_TRUE(robust && plain);
    EXPECT_THAT(std::vector(robust->usedPoints, robust->usedPoints + robust->usedCount),
                UnorderedElementsAreArray(inliers));
    // The centre plus and minus (80, 60).
    EXPECT_THAT(robust->majorAxis, NearLine({120, 40}, {280, 160}, 0.2f));
    EXPECT_GT(robust->error, 60);
    EXPECT_EQ(robust->valid, 1);
    EXPECT_EQ(plain->valid, 0);
    EXPECT_EQ(plain->usedPoints, nullptr);
  }
}

// With 16 points the call still succeeds, but the result is not valid and no used points are
// listed.
TEST(EllipseFit, SearchNeedsSeventeenPoints) {
  for (const int count : {16, 17}) {
    HostError error;
    HostArray<int32_t> used;
    EllipseFit fit{};
    int32_t valid = -1;
    GW_FitEllipse2(HostArray<PointFloat>(PointsOnEllipse({0, 0}, {9, 0}, 0.5, count)), 3,
                   &fit.centre, &fit.majorAxis, &fit.minorAxis, &fit.area, &fit.perimeter,
                   &fit.error, 500, 500, &valid, 1, used, &error);
    EXPECT_EQ(error.Take(), kSuccess);
    EXPECT_EQ(valid, count == 17);
    EXPECT_EQ(used.elements().size(), valid ? 17u : 0u);
  }
}

TEST(EllipseModel, DistanceRunsAlongTheBisectorOfTheFocalRadii) {
  // The semi-axes are 5 along y and 3 along x, so the foci lie sqrt(25 - 9) = 4 from the centre.
  // Here u runs along the major axis and v along the minor one.
  const EllipseModel ellipse = EllipseModelFromAxes({10, 20}, {10, 25}, {13, 20});
  for (double u = 0; u < 9; u += 0.5) {
    for (double v = 0; v < 6; v += 0.5) {
      // The mean of the directions from both foci to the point. At the centre they are pi and 0,
      // which gives pi / 2 and the distance 3 to the end of the minor axis.
      const double angle = (std::atan2(v, u - 4) + std::atan2(v, u + 4)) / 2;
      const auto level = [&](double t) {
        // Less than 1 inside the ellipse, 1 on it and more outside, after a move by t along the
        // bisector.
        return std::hypot((u + t * std::cos(angle)) / 5, (v + t * std::sin(angle)) / 3);
      };
      const double distance = std::sqrt(ellipse.SquaredDistance({10 - v, 20 + u}));
      // From inside the move goes outwards and from outside inwards; either way it must end on the
      // ellipse.
      EXPECT_NEAR(level(level(0) < 1 ? distance : -distance), 1, 1e-12) << u << ' ' << v;
    }
  }
}

}  // namespace
