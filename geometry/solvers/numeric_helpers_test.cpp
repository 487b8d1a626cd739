/*
 * Pins down the conventions and edge cases of the small numeric routines: angles, projection,
 * medians and the random sequence. Expected failures are thrown inside a lambda, and StatusOf
 * turns them into codes that can be compared. The random draws are compared exactly, so a change
 * in the order of the arithmetic can fail here.
 */
#include <gtest/gtest.h>

#include <numbers>
#include <vector>

#include "geometry/solvers/directions.h"
#include "geometry/solvers/statistics.h"
#include "geometry/solvers/wichmann_hill.h"

using Values = std::vector<double>;

TEST(NumericHelpers, AnglesRunCounterClockwiseAndStayBelowAFullTurn) {
  // y points down, as in an image: (1, -1) lies up and to the right.
  EXPECT_DOUBLE_EQ(AngleOfVector({1, -1}), std::numbers::pi / 4);
  EXPECT_EQ(AngleOfVectorDegrees({-1, 0}), 180);
  EXPECT_EQ(AngleOfVectorDegrees({0, 1}), 270);
  // An angle just below zero plus a full turn can round to the full turn itself: doubles near 2 pi
  // are about 9e-16 apart.
  for (double y = 1e-17; y < 1e-14; y *= 1.5) {
    EXPECT_LT(AngleOfVector({1, y}), 2 * std::numbers::pi);
    EXPECT_LT(AngleOfVectorDegrees({1, y}), 360);
  }
}

TEST(NumericHelpers, ProjectionIsNotClampedAndNeedsALine) {
  // The direction is (2, 0) and the point is (3, 4) from the start, so t = 6 / 4 = 1.5, beyond the
  // end of the segment.
  const auto [foot, t] = ProjectPointOnSegmentDirection({4, 5}, {1, 1}, {3, 1});
  EXPECT_EQ((Values{foot.x, foot.y, t}), (Values{4, 1, 1.5}));
  for (double x : {1.0, double(NAN)})
    EXPECT_EQ(StatusOf([&] {
                ProjectPointOnSegmentDirection({}, {1, 1}, {x, 1});
              }),
              kDivisionByZero);
}

TEST(NumericHelpers, MediansNeedNumbers) {
  EXPECT_EQ(MedianValue(Values{3, 1, 2}), 2);
  EXPECT_EQ(MedianValue(Values{4, 1, 3, 2}), 2.5);
  EXPECT_EQ(StatusOf([] { MedianValue(Values{1, NAN}); }), kNumericMedianOfNaN);
  EXPECT_EQ(StatusOf([] { MedianValue({}); }), kNumericEmptyInput);
}

TEST(NumericHelpers, TheRandomSequenceIsFixed) {
  WichmannHillState state = SeedWichmannHill(kFitSeed);
  for (double draw : {0.45754078980155555, 0.8887497989838475, 0.3476756095403435})
    EXPECT_EQ(WichmannHillRandom(state), draw);

  // Many at once are the same.
  for (const size_t count : {3, 1000000}) {
    state = SeedWichmannHill(kFitSeed);
    // Each position is the draw times the count, rounded down: for 3, 0.4575 gives 1 and 0.8887
    // gives 2.
    RandomPositions positions(kFitSeed, count);
    for (int i = 0; i < 100; ++i)
      ASSERT_EQ(positions.Next(), size_t(WichmannHillRandom(state) * double(count))) << i;
  }
}
