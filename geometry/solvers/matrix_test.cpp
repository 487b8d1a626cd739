/*
 * Checks the product, the transpose and the 3 x 3 inverse of DenseMatrix against a plain loop,
 * literals and the identity. A tolerance of 0 demands exact equality. Only the product of a matrix
 * and its inverse is allowed some rounding.
 */
#include "geometry/solvers/matrix.h"

#include "testing/matrices.h"

TEST(DenseMatrix, ProductEqualsThePlainLoopBitForBit) {
  for (auto [m, inner, n] : {std::tuple{1, 1, 1}, {5, 9, 1}, {3, 3, 3}, {7, 13, 41}, {2, 0, 5}}) {
    const DenseMatrix a = RandomMatrix(m, inner), b = RandomMatrix(inner, n, 2);
    // `product` starts with unrelated numbers, so adding to the destination instead of replacing
    // it would show; for 2 x 0 x 5 they must all become 0.
    DenseMatrix expected(m, n), product = RandomMatrix(m, n);
    for (int i = 0; i < m; ++i)
      for (int j = 0; j < n; ++j)
        for (int k = 0; k < inner; ++k) expected(i, j) += a(i, k) * b(k, j);
    MultiplyMatrices(product, a, b);
    EXPECT_TRUE(NearMatrix(product, expected, 0)) << m << " x " << inner << " x " << n;
  }
  EXPECT_TRUE(std::isnan(MatrixProduct(DenseMatrix(2, 0), DenseMatrix(0, 3))(1, 2)));
}

TEST(DenseMatrix, Transposes) {
  DenseMatrix wide{{1, 2, 3}, {4, 5, 6}};
  EXPECT_TRUE(NearMatrix(Transposed(wide), {{1, 4}, {2, 5}, {3, 6}}, 0));
}

TEST(DenseMatrix, Inverts3x3AndLeavesASingularOneAlone) {
  DenseMatrix matrix{{1, 2, 3}, {0, 1, 4}, {5, 6, 2}};
  const DenseMatrix original = matrix;
  // The determinant comes back: 1 (2 - 24) - 2 (0 - 20) + 3 (0 - 5) = 3.
  EXPECT_EQ(InvertMatrix3x3(matrix), 3);
  EXPECT_TRUE(NearMatrix(MatrixProduct(matrix, original), DenseMatrix::Identity(3), 1e-14));

  // The second row is twice the first, so the determinant is 0.
  const DenseMatrix singular{{1, 2, 3}, {2, 4, 6}, {3, 6, 1}};
  EXPECT_EQ(InvertMatrix3x3(matrix = singular), 0);
  EXPECT_TRUE(NearMatrix(matrix, singular, 0));
}
