/*
 * Tests the polynomial and spline fits through a fixture that keeps the results of the last call.
 * Its helpers turn a thrown status into a value, so success, the warning and failures are compared
 * alike. Data that the curve can follow must come back nearly unchanged, also far from the origin,
 * while small cases are held against numbers worked out by hand.
 */
#include "geometry/fits/curve_fits.h"

#include "testing/matrices.h"

namespace {

using Points = std::vector<PointDouble>;

template <class Rule>
Points Sampled(int count, Rule rule) {
  Points points;
  for (int i = 0; i < count; ++i) points.push_back(rule(double(i)));
  return points;
}

class CurveFits : public testing::Test {
 protected:
  Status Polynomial(const Points& contour, int order) {
    return StatusOf([&] {
      CurveFit::FitContourPolynomial(contour, order, LeastSquaresAlgorithm::kSVD, fitted,
                                     coefficients, error);
    });
  }
  Status Spline(const Points& contour, int degree, int controls) {
    return StatusOf([&] { CurveFit::FitContourSpline(contour, degree, controls, fitted, error); });
  }
  void ExpectFitted(const Points& expected, double tolerance) {
    ASSERT_EQ(fitted.size(), expected.size());
    for (size_t i = 0; i < expected.size(); ++i) {
      ASSERT_NEAR(fitted[i].x, expected[i].x, tolerance) << i;
      ASSERT_NEAR(fitted[i].y, expected[i].y, tolerance) << i;
    }
  }

  TypedArray1D<PointDouble> fitted;
  TypedArray1D<double> coefficients;
  double error = 0;
};

}  // namespace

TEST_F(CurveFits, PolynomialKeepsItsDigitsFarFromTheOrigin) {
  for (double x0 : {3.0, 1e6}) {
    const Points contour = Sampled(200, [&](double t) {
      return PointDouble{x0 + t, t * t * t + 5};
    });
    ASSERT_EQ(Polynomial(contour, 3), kSuccess);
    ExpectFitted(contour, 1e-7);  // of values up to 8e6
    // These are the coefficients of (x - x0)^3 + 5, which for x0 = 3 are -22, 27, -9 and 1. At 1e6
    // they reach 1e18 in size, so ratios are compared.
    const double expected[] = {5 - x0 * x0 * x0, 3 * x0 * x0, -3 * x0, 1};
    ASSERT_EQ(coefficients.size(), 4u);
    for (int j = 0; j < 4; ++j) EXPECT_NEAR(coefficients[j] / expected[j], 1, 1e-9) << j;
  }
}

TEST_F(CurveFits, PolynomialPassesThroughTheMeansOfRepeatedAbscissas) {
  ASSERT_EQ(Polynomial({{1, 0}, {1, 2}, {3, 4}, {3, 6}, {3, 5}}, 3), kSuccess);
  // Two different abscissas determine no more than a line: through the means 1 and 5 it is 2x - 1,
  // and the higher coefficients are 0.
  ExpectFitted({{1, 1}, {1, 1}, {3, 5}, {3, 5}, {3, 5}}, 1e-14);
  EXPECT_TRUE(NearValues(coefficients, std::array{-1.0, 2.0, 0.0, 0.0}, 1e-14));
  // Four points are 1 away and one lies on the line, so the mean is 4 / 5.
  EXPECT_NEAR(error, 0.8, 1e-14);
  ASSERT_EQ(Polynomial({{7, 0}, {7, 2}}, 1), kSuccess);
  ExpectFitted({{7, 1}, {7, 1}}, 1e-14);
}

TEST_F(CurveFits, PolynomialFailuresAndTheOrderWarning) {
  const Points wave = Sampled(40, [](double t) { return PointDouble{t, std::sin(t / 5)}; });
  EXPECT_EQ(Polynomial(wave, 30), kNumericOrderLimited);
  ASSERT_EQ(coefficients.size(), 31u);
  EXPECT_TRUE(coefficients[25] != 0 && coefficients[26] == 0 && error < 1e-20);

  EXPECT_EQ(Polynomial(wave, -1), kNumericNegativeOrder);
  // Order 40 needs 41 points, and that counts before the limit on the order.
  EXPECT_EQ(Polynomial(wave, 40), kNumericTooFewObservations);
  EXPECT_EQ(Polynomial({}, 0), kNumericTooFewObservations);
  EXPECT_EQ(Polynomial({{0, 0}, {NAN, 1}}, 1), kNumericNotFinite);
  EXPECT_EQ(Polynomial({{0, 0}, {1, NAN}}, 1), kNumericNotFinite);
  EXPECT_EQ(Polynomial({{0, 1e200}, {1, -1e200}}, 0), kNumericNotFinite);
  // No call here has written `fitted`: even the warning at order 30 left it alone. The
  // coefficients had 31 entries then and were emptied by the failures.
  EXPECT_TRUE(fitted.empty() && coefficients.empty() && std::isnan(error));
}

TEST_F(CurveFits, SplineUsesCentripetalParametersAndAveragedKnots) {
  // The parameters are 0, 1/3 and 1; the best straight segment over them runs from -2/7 to 34/7.
  ASSERT_EQ(Spline({{0, 2}, {1, 2}, {5, 2}}, 1, 2), kSuccess);
  ExpectFitted({{-2.0 / 7, 2}, {10.0 / 7, 2}, {34.0 / 7, 2}}, 1e-14);
  // The distances are 2/7, 3/7 and 1/7, so the mean square is 14/49 divided by 3.
  EXPECT_NEAR(error, 2.0 / 21, 1e-14);

  // Of 6 points, the one inner knot falls on the third.
  const Points corner{{0, 2}, {0, 1}, {0, 0}, {1, 0}, {2, 0}, {3, 0}};
  ASSERT_EQ(Spline(corner, 1, 3), kSuccess);
  ExpectFitted(corner, 1e-14);
}

TEST_F(CurveFits, SplineFollowsAnArcWhereverItLies) {
  for (double origin : {0.0, 1e6}) {
    const Points arc = Sampled(500, [&](double t) {
      return PointDouble{origin + 100 * std::cos(t / 100), origin + 100 * std::sin(t / 100)};
    });
    ASSERT_EQ(Spline(arc, 5, 60), kSuccess);
    ExpectFitted(arc, 2e-8);
  }
}

TEST_F(CurveFits, SplineGivesItsControlPointsInAnyDimension) {
  DenseMatrix points{{7, 0, 1}, {8, 2, 3}, {7, 4, 1}}, controls;
  ASSERT_EQ(CurveFit::SplineFitArrays(points, 2, 3, controls, error), kSuccess);
  // Both chords are 3 long, so the middle point has the parameter 1/2 and is a quarter of first +
  // 2 * middle control + last. For x that is (7 + 2 * 9 + 7) / 4 = 8.
  EXPECT_TRUE(NearMatrix(controls, {{7, 0, 1}, {9, 2, 5}, {7, 4, 1}}, 1e-14));
  EXPECT_EQ(CurveFit::SplineFitArrays(points, 3, 3, controls, error), kNumericTooFewObservations);
  EXPECT_TRUE(points.rows() == 0 && controls.rows() == 0);
}

TEST_F(CurveFits, SplineFailures) {
  const Points three{{0, 0}, {1, 1}, {2, 0}};
  EXPECT_EQ(Spline(three, 0, 3), kNumericCountBelowOne);
  EXPECT_EQ(Spline(three, 3, 3), kNumericTooFewObservations);
  EXPECT_EQ(Spline({{1, 1}}, 1, 2), kTooFewPoints);
  // Coinciding points have no length to divide the parameters by.
  EXPECT_EQ(Spline({{1, 1}, {1, 1}, {1, 1}}, 1, 2), kNumericNotFinite);
  EXPECT_EQ(Spline({{1, 1}, {NAN, 1}}, 1, 2), kNumericNotFinite);
  // Three points cannot determine so many control points.
  EXPECT_EQ(Spline(three, 1, 1'000'000), kNumericNotPositiveDefinite);
  EXPECT_TRUE(fitted.empty() && std::isnan(error));
}
