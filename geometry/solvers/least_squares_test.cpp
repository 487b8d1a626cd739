/*
 * Runs the fits on small models whose answers can be worked out by hand, and on a larger random
 * one with a known truth. Looping over the selectors 0 to 6 holds all algorithms to the same
 * results where the problem is well posed. Deficient designs then show where they part: some
 * return a solution, others a status. The absolute-residual tests cover outliers, each stopping
 * rule, weights and an exact fit.
 */
#include "geometry/solvers/least_squares.h"

#include "testing/matrices.h"

namespace {

using Algorithm = LeastSquaresAlgorithm;

// Row i is (1, i), so the coefficients are the intercept and the slope.
DenseMatrix LineDesign(int count) {
  DenseMatrix design(count, 2);
  for (int i = 0; i < count; ++i) design(i, 0) = 1, design(i, 1) = i;
  return design;
}

}  // namespace

TEST(LeastSquares, EveryAlgorithmSolvesAWeightedLine) {
  // The normal equations are (4 4; 4 6) c = (9, 9).
  const DenseMatrix design = LineDesign(3);
  const double y[] = {1, 3.5, 1}, weights[] = {1, -2, 1};
  for (uint32_t algorithm = 0; algorithm <= 6; ++algorithm) {
    SCOPED_TRACE(algorithm);
    double coefficients[2], fitted[3], residual;
    DenseMatrix covariance(2, 2);
    ASSERT_EQ(WeightedLeastSquaresFit({design, y, weights}, Algorithm(algorithm),
                                      {coefficients, fitted, &residual, covariance}),
              kSuccess);
    EXPECT_TRUE(NearValues(coefficients, std::array{2.25, 0.0}, 1e-14));
    EXPECT_TRUE(NearValues(fitted, std::array{2.25, 2.25, 2.25}, 1e-14));
    EXPECT_NEAR(residual, 4 * 1.25 * 1.25 / 3, 1e-14);
    EXPECT_TRUE(NearMatrix(covariance, {{0.75, -0.5}, {-0.5, 0.5}}, 1e-14));
  }
}

TEST(LeastSquares, EveryAlgorithmRecoversALargerModelAndRefusesNaN) {
  const DenseMatrix design = RandomMatrix(200, 12), truth = RandomMatrix(12, 1, 2);
  for (uint32_t algorithm = 0; algorithm <= 6; ++algorithm) {
    SCOPED_TRACE(algorithm);
    // Rebuilt for each algorithm because the NaN is written into it below.
    DenseMatrix y = MatrixProduct(design, truth);
    double x[12];
    ASSERT_EQ(WeightedLeastSquaresFit({design, y.elements()}, Algorithm(algorithm), {x}), kSuccess);
    EXPECT_TRUE(NearValues(x, truth.elements(), 1e-13));
    y(7, 0) = NAN;
    EXPECT_EQ(WeightedLeastSquaresFit({design, y.elements()}, Algorithm(algorithm), {x}),
              kNumericNotFinite);
  }
}

TEST(LeastSquares, DeficientRankAndBadArguments) {
  const DenseMatrix twins{{1, 1}, {2, 2}, {2, 2}}, zeroColumn{{1, 0}, {2, 0}, {2, 0}};
  const double y[] = {2, 4, 4};
  double x[2];
  const auto fit = [&](ConstMatrixView design, Algorithm algorithm) {
    return WeightedLeastSquaresFit({design, y}, algorithm, {x});
  };
  EXPECT_EQ(fit(twins, Algorithm::kTruncatedSVD), kSuccess);
  // Every pair with the sum 2 fits the twin columns; dropping the zero singular value selects the
  // shortest, (1, 1).
  EXPECT_TRUE(NearValues(x, std::array{1.0, 1.0}, 1e-14));
  EXPECT_EQ(fit(zeroColumn, Algorithm::kSVD), kSuccess);
  EXPECT_TRUE(NearValues(x, std::array{2.0, 0.0}, 1e-14));
  // The normal matrix is (9 9; 9 9), whose second pivot is exactly 9 - 9 = 0.
  EXPECT_EQ(fit(twins, Algorithm::kNormalLU), kNumericSingularMatrix);
  EXPECT_EQ(fit(twins, Algorithm::kNormalCholesky), kNumericNotPositiveDefinite);
  // A column of zeros puts an exact 0 on the diagonal of R, while rounding could hide the
  // deficiency of the twins.
  EXPECT_EQ(fit(zeroColumn, Algorithm::kQR), kNumericSingularMatrix);
  EXPECT_EQ(fit(LineDesign(4), Algorithm::kQR), kNumericLengthsDiffer);
  EXPECT_EQ(fit(twins, Algorithm(7)), kNumericBadSelector);
  // The selector 7 is bad here too, but the shape is checked first.
  EXPECT_EQ(fit(DenseMatrix(3, 4), Algorithm(7)), kNumericTooFewObservations);
  EXPECT_EQ(fit(DenseMatrix(3, 0), Algorithm(7)), kNumericCountBelowOne);
}

TEST(LeastAbsoluteResiduals, PassesOverOutliers) {
  const DenseMatrix design = LineDesign(20);
  std::vector<double> y(20), fitted(20);
  for (int i = 0; i < 20; ++i) y[i] = 3 + 2 * i + (i == 4 || i == 17 ? 50 : 0);
  double x[2], residual;
  ASSERT_EQ(LeastAbsoluteResidualFit({design, y}, Algorithm::kQR, {100, 1e-12, -1},
                                     {x, fitted, &residual}),
            kSuccess);
  EXPECT_TRUE(NearValues(x, std::array{3.0, 2.0}, 1e-8));
  EXPECT_NEAR(fitted[17], 37, 1e-8);
  // Eighteen points lie on the line and two are 50 above it: 2 * 50 / 20 = 5.
  EXPECT_NEAR(residual, 5, 1e-8);
}

TEST(LeastAbsoluteResiduals, EachLimitCanEndTheSearchAfterOneStep) {
  // The mean is 3, so the one step weighs the values by 1/3, 1/2 and 1/5.
  const DenseMatrix design{{1}, {1}, {1}};
  const double y[] = {0, 1, 8}, total = 1.0 / 3 + 1.0 / 2 + 1.0 / 5;
  // The step lowers the cost from 10/3 to about 3.01. That is a change of 0.32, below 0.5 * 10/3,
  // and a cost below 3.1, so the second and third limits each stop the search. The cheaper second
  // solution is returned.
  for (ReweightingLimits limits : {ReweightingLimits{0, 0, -1}, {50, 0.5, -1}, {50, 0, 3.1}}) {
    double x[1];
    DenseMatrix covariance(1, 1);
    ASSERT_EQ(LeastAbsoluteResidualFit({design, y}, Algorithm::kSVD, limits,
                                       {.coefficients = x, .covariance = covariance}),
              kSuccess);
    EXPECT_NEAR(x[0], (1.0 / 2 + 8.0 / 5) / total, 1e-14);
    EXPECT_NEAR(covariance(0, 0), 1 / total, 1e-14);
  }
}

TEST(LeastAbsoluteResiduals, WeightsMoveTheMedianAndAnExactFitStays) {
  const DenseMatrix design{{1}, {1}, {1}};
  const double y[] = {0, 1, 8}, weights[] = {1, 1, -5}, zeros[3] = {};
  double x[1];
  ASSERT_EQ(LeastAbsoluteResidualFit({design, y, weights}, Algorithm::kQR, {99, 0, -1}, {x}),
            kSuccess);
  // The weight 5 at the value 8 outweighs the other two together, so the weighted median is 8.
  EXPECT_NEAR(x[0], 8, 0.05);
  ASSERT_EQ(LeastAbsoluteResidualFit({design, zeros}, Algorithm::kQR, {99, 0, -1}, {x}), kSuccess);
  // All residuals are 0 from the start, so the tie keeps the first solution.
  EXPECT_EQ(x[0], 0);
}
