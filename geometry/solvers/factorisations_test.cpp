/*
 * Checks the dense solvers by multiplying back: a known solution or the input itself must come out
 * of the factors within rounding. Small hand-made matrices instead pin exact factors, pivots and
 * status codes. The solvers work in place, so each right side is a scratch copy that ends up
 * holding the solution.
 */
#include "geometry/solvers/factorisations.h"

#include "testing/matrices.h"

TEST(Factorisations, EliminationChoosesItsPivots) {
  DenseMatrix a = RandomMatrix(9, 9);
  // Without an exchange, dividing by 1e-30 would give multipliers so large that the other entries
  // drown in rounding.
  a(0, 0) = 1e-30;
  const DenseMatrix x = RandomMatrix(9, 1, 2);
  DenseMatrix b = MatrixProduct(a, x);
  LUSolve(a, b.elements());
  EXPECT_TRUE(NearMatrix(b, x, 1e-13));
}

TEST(Factorisations, LUOfAnyShapeRecordsItsExchanges) {
  struct Case {
    DenseMatrix a, factors;
    std::vector<int> pivots;
    bool odd;
    Status status;
  };
  // Taken by value, since the decomposition overwrites c.a. In the third case the second exchange
  // also moves the stored multipliers 0.25 and 0.5; in the last, column 0 is passed over and step
  // 1 still picks the 4 in row 2.
  for (Case c :
       {Case{{{0, 1}, {1, 0}}, {{1, 0}, {0, 1}}, {1, 1}, true, kSuccess},
        Case{{{2, 2, 4}, {-2, 1, 1}}, {{2, 2, 4}, {-1, 3, 5}}, {0, 1}, false, kSuccess},
        Case{
            {{1, 5}, {4, 4}, {2, 10}}, {{4, 4}, {0.5, 8}, {0.25, 0.5}}, {1, 2, 2}, false, kSuccess},
        Case{{{0, 1}, {0, 2}, {0, 4}},
             {{0, 1}, {0, 4}, {0, 0.5}},
             {0, 2, 2},
             true,
             kNumericZeroPivot}}) {
    std::vector<int> pivots(c.a.rows());
    bool odd;
    EXPECT_EQ(LUDecompose(c.a, pivots, odd), c.status);
    EXPECT_TRUE(NearMatrix(c.a, c.factors, 0));
    EXPECT_EQ(pivots, c.pivots);
    EXPECT_EQ(odd, c.odd);
  }
}

TEST(Factorisations, QROfAnyShapeReproducesTheMatrix) {
  for (auto [m, n] : {std::pair{1, 1}, {5, 5}, {9, 4}, {3, 7}}) {
    const DenseMatrix a = RandomMatrix(m, n);
    const QRFactors factors = QRDecompose(a);
    for (bool economy : {true, false}) {
      const DenseMatrix q = factors.Q(economy), r = factors.R(economy);
      const int inner = economy ? std::min(m, n) : m;
      EXPECT_TRUE(NearMatrix(MatrixProduct(Transposed(q), q), DenseMatrix::Identity(inner), 1e-14));
      EXPECT_TRUE(NearMatrix(MatrixProduct(q, r), a, 1e-14));
    }
  }
  EXPECT_TRUE(NearMatrix(QRDecompose(DenseMatrix{{3}, {4}}).R(false), {{-5}, {0}}, 1e-15));
  // No column needs a reflection here, so even the sign of -3 must survive exactly.
  const DenseMatrix triangular{{2, 1}, {0, -3}};
  EXPECT_TRUE(NearMatrix(QRDecompose(triangular).R(true), triangular, 0));
}

TEST(Factorisations, CholeskyReadsOneTriangle) {
  // R is (2 1; 0 3): sqrt(4), 2 / 2 and sqrt(10 - 1 * 1). The 99s below lie in the unused triangle
  // and would spoil the solution (1, 1) if read.
  double packed[] = {4, 2, 10}, upper[] = {6, 12}, lower[] = {6, 12};
  CholeskyFactorPacked(packed, 2);
  EXPECT_TRUE(NearValues(packed, std::array{2.0, 1.0, 3.0}, 0));
  CholeskySolve(DenseMatrix{{4, 2}, {99, 10}}, AsColumn(upper));
  CholeskySolve(DenseMatrix{{4, 99}, {2, 10}}, AsColumn(lower), MatrixTriangle::kLower);
  EXPECT_TRUE(NearValues(upper, std::array{1.0, 1.0}, 0));
  EXPECT_TRUE(NearValues(lower, upper, 0));
}

TEST(Factorisations, CholeskySolvesSeveralSides) {
  const DenseMatrix root = RandomMatrix(20, 8), x = RandomMatrix(8, 3, 2);
  const DenseMatrix a = MatrixProduct(Transposed(root), root);
  DenseMatrix b = MatrixProduct(a, x);
  CholeskySolve(a, b);
  EXPECT_TRUE(NearMatrix(b, x, 1e-13));
}

TEST(Factorisations, UnsuitableMatricesGiveTheirCodes) {
  struct Case {
    DenseMatrix a;
    Status elimination, cholesky;
  };
  // Elimination accepts the indefinite second matrix and the third, whose condition of 1e20
  // Cholesky refuses.
  for (const Case& c : {Case{{{1, 2}, {2, 4}}, kNumericSingularMatrix, kNumericNotPositiveDefinite},
                        Case{{{1, 2}, {2, 1}}, kSuccess, kNumericNotPositiveDefinite},
                        Case{{{1, 0}, {0, 1e-20}}, kSuccess, kNumericNotPositiveDefinite},
                        Case{{{1, 0}, {0, NAN}}, kNumericSingularMatrix, kNumericNotFinite},
                        Case{{}, kNumericEmptyInput, kNumericEmptyInput}}) {
    double first[] = {1, 1}, second[] = {1, 1};
    EXPECT_EQ(StatusOf([&] { LUSolve(c.a, first); }), c.elimination);
    EXPECT_EQ(StatusOf([&] { CholeskySolve(c.a, AsColumn(second)); }), c.cholesky);
  }
}
