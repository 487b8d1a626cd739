#include "geometry/solvers/factorisations.h"

#include "geometry/solvers/numeric_status.h"
#include "testing/matrices.h"

TEST(Factorisations, EliminationChoosesItsPivots) {
  DenseMatrix a = RandomMatrix(9, 9);
  a(0, 0) = 1e-30;
  const DenseMatrix x = RandomMatrix(9, 1, 2);
  DenseMatrix b = MatrixProduct(a, x);
  LUSolve(a, b.elements());
  EXPECT_TRUE(NearMatrix(b, x, 1e-13));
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
