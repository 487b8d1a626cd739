/*
 * Tests the decomposition and the inverses and solutions built on it. Random matrices are checked
 * by properties: the factors multiply back to the input and the singular vectors are orthonormal.
 * Small matrices with known answers pin down signs, order, tolerances and status codes.
 * Destinations are filled beforehand where a test must show that a failure writes nothing.
 */
#include "geometry/solvers/svd.h"

#include <cfloat>

#include "testing/matrices.h"

namespace {

void ExpectDecomposes(const DenseMatrix& a, double scale = 1) {
  const int k = std::min(a.rows(), a.columns());
  DenseMatrix u(a.rows(), k), v(a.columns(), k), diagonal(k, k);
  DenseVector values(k);
  ASSERT_EQ(DecomposeSVD(a, u, values, v), kSuccess);
  EXPECT_TRUE(std::ranges::is_sorted(values, std::greater()) && values[k - 1] >= 0);
  for (int i = 0; i < k; ++i) diagonal(i, i) = values[i];
  // The error of the product grows with the entries, so its tolerance is scaled; the vectors have
  // length 1 at any scale, so theirs is not.
  EXPECT_TRUE(
      NearMatrix(MatrixProduct(MatrixProduct(u, diagonal), Transposed(v)), a, 1e-13 * scale));
  EXPECT_TRUE(NearMatrix(MatrixProduct(Transposed(u), u), DenseMatrix::Identity(k), 1e-14));
  EXPECT_TRUE(NearMatrix(MatrixProduct(Transposed(v), v), DenseMatrix::Identity(k), 1e-14));
}

}  // namespace

TEST(SVD, DecomposesEveryShapeAndMagnitude) {
  for (auto [m, n] : {std::pair{1, 1}, {1, 4}, {4, 1}, {2, 3}, {6, 6}, {60, 17}, {9, 30}}) {
    // Squares of entries near 1e250 or 1e-250 would overflow or vanish, so these scales fail
    // unless the solver rescales its input.
    for (double scale : {1.0, 1e-20, 1e-250, 1e250}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << " times " << scale);
      DenseMatrix a = RandomMatrix(m, n);
      for (double& value : a.elements()) value *= scale;
      ExpectDecomposes(a, scale);
    }
  }
}

TEST(SVD, DecomposesSparseMatricesOfDeficientRank) {
  for (unsigned seed = 0; seed < 2000 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    DenseMatrix a = RandomMatrix(2 + seed % 6, 2 + seed % 5, seed);
    // Entries below 2/3 in magnitude become 0, which produces zero rows, repeated values and lower
    // ranks.
    for (double& value : a.elements()) value = std::trunc(value * 1.5);
    ExpectDecomposes(a);
  }
}

TEST(SVD, SignsAndOrderOfTheVectors) {
  struct Case {
    DenseMatrix a, u, v;
  };
  const DenseMatrix cycled{{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}};
  const DenseMatrix reversed{{0, 0, -1}, {0, -1, 0}, {-1, 0, 0}};
  for (Case c : {Case{{{1, 0, 0}, {0, 3, 0}, {0, 0, 2}}, cycled, cycled},
                 Case{{{1, 0, 0}, {0, 1, 0}, {0, 0, 2}}, reversed, reversed},
                 Case{{{-2, 0}, {0, 1}}, {{-1, 0}, {0, -1}}, {{1, 0}, {0, -1}}},
                 Case{{{0, 0}, {0, 0}}, DenseMatrix::Identity(2), DenseMatrix::Identity(2)}}) {
    // ComputeSVD overwrites c.a with U, which is why the loop takes each case by value.
    DenseMatrix v(c.a.rows(), c.a.rows());
    double values[3];
    ASSERT_EQ(ComputeSVD(c.a, values, v), kSuccess);
    EXPECT_TRUE(NearMatrix(c.a, c.u, 0));
    EXPECT_TRUE(NearMatrix(v, c.v, 0));
  }
}

TEST(SVD, RefusesEmptyAndNonFiniteMatrices) {
  // DBL_MAX is finite but is refused like an infinity.
  for (double bad : {double(NAN), -HUGE_VAL, DBL_MAX}) {
    DenseMatrix a{{1, 2}, {3, bad}};
    // PseudoInverse passes on the code of ThinSVD, while InvertMatrix translates it.
    EXPECT_EQ(PseudoInverse(a, -1, a), kNumericNotFinite);
    EXPECT_EQ(InvertMatrix(a), kNoSolution);
    EXPECT_EQ(a(1, 0), 3);
  }
  EXPECT_EQ(PseudoInverse({}, -1, {}), kNumericEmptyInput);
  EXPECT_EQ(SolveLinearLeastSquares({}, {}, {}), kBadKernelSize);
}

TEST(SVD, AResultThatIsNotFiniteIsAFailure) {
  double x[] = {9, 9}, b[] = {1, NAN};
  EXPECT_EQ(SolveLinearLeastSquares(DenseMatrix::Identity(2), b, x), kNoSolution);
  EXPECT_EQ(x[0], 9);
  // The largest singular value is twice the entry: 1 / 2e-310 overflows in the inverse, and
  // 3.4e308 is already out of range itself.
  for (double value : {1e-310, 1.7e308}) {
    DenseMatrix a{{value, value}, {value, value}};
    EXPECT_EQ(InvertMatrix(a), kNoSolution);
    EXPECT_EQ(a(0, 0), value);
  }
}

TEST(SVD, InverseDropsValuesBelowTheTolerance) {
  struct Case {
    DenseMatrix a, inverse;
  };
  for (Case c : {Case{{{4, 7}, {2, 6}}, {{0.6, -0.7}, {-0.2, 0.4}}},
                 Case{{{1, 0}, {0, 1e-17}}, {{1, 0}, {0, 0}}},
                 Case{{{1, 0}, {0, 0x1p-52}}, {{1, 0}, {0, 0x1p52}}},
                 Case{{{0, 0}, {0, 0}}, {{0, 0}, {0, 0}}}}) {
    ASSERT_EQ(InvertMatrix(c.a), kSuccess);
    EXPECT_TRUE(NearMatrix(c.a, c.inverse, 1e-15));
  }
}

TEST(SVD, PseudoInverseOfDeficientRank) {
  // The inner dimension limits the rank to 2, so at least two of the four singular values are only
  // rounding noise.
  const DenseMatrix a = MatrixProduct(RandomMatrix(4, 2), RandomMatrix(2, 7, 2));
  DenseMatrix inverse(7, 4);
  ASSERT_EQ(PseudoInverse(a, -1, inverse), kSuccess);
  // Two of the conditions that define a pseudo-inverse: A X A = A and X A X = X.
  EXPECT_TRUE(NearMatrix(MatrixProduct(MatrixProduct(a, inverse), a), a, 1e-13));
  EXPECT_TRUE(NearMatrix(MatrixProduct(MatrixProduct(inverse, a), inverse), inverse, 1e-13));
}

TEST(SVD, LeastSquaresSolutionIsTheShortest) {
  struct Case {
    DenseMatrix a;
    std::vector<double> b, x;
  };
  for (const Case& c : {Case{{{1, 0}, {1, 1}, {1, 2}}, {0, 3, 3}, {0.5, 1.5}},
                        Case{{{1, 1}, {1, 1}, {1, 1}}, {1, 2, 3}, {1, 1}},
                        Case{{{1, 2}}, {5}, {1, 2}}, Case{{{0, 0}, {0, 0}}, {1, 2}, {0, 0}}}) {
    // The nines show that the zeros of the last case are really written.
    double x[2] = {9, 9};
    ASSERT_EQ(SolveLinearLeastSquares(c.a, c.b, x), kSuccess);
    EXPECT_TRUE(NearValues(x, c.x, 1e-14));
  }
}
