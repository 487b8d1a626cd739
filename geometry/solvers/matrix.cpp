/*
 * Multiplies, transposes and inverts dense row-major matrices. A product is cut into strips of
 * three rows and those into tiles of four columns, with single rows and columns for what is left
 * over. Each element is summed in the same order in any tile size. The public products check for
 * negative sizes first, while MultiplyMatrices relies on its caller for matching shapes.
 */
#include "geometry/solvers/matrix.h"

#include <limits>
#include <utility>

#include "platform/services/runtime/status.h"

namespace {

// The sums of a tile stay in registers and are independent of each other, so they run side by side
// while each keeps its order.
template <int kRows, int kColumns>
void MultiplyTile(MatrixView product, ConstMatrixView a, ConstMatrixView b, int top, int left) {
  double sums[kRows][kColumns] = {};
  for (int k = 0; k < b.rows(); ++k) {
    // Row-major storage puts the kColumns factors of this row next to each other, so one pointer
    // serves them all.
    const double* factors = &b(k, left);
    for (int i = 0; i < kRows; ++i)
      for (int j = 0; j < kColumns; ++j) sums[i][j] += a(top + i, k) * factors[j];
  }
  for (int i = 0; i < kRows; ++i) std::ranges::copy(sums[i], &product(top + i, left));
}

template <int kRows>
void MultiplyRows(MatrixView product, ConstMatrixView a, ConstMatrixView b, int top) {
  int left = 0;
  // Ten columns become tiles at 0 and 4, then single columns 8 and 9.
  for (; left + 4 <= b.columns(); left += 4) MultiplyTile<kRows, 4>(product, a, b, top, left);
  for (; left < b.columns(); ++left) MultiplyTile<kRows, 1>(product, a, b, top, left);
}

}  // namespace

// The first row sets the column count. The values are copied one after another, so a longer row
// would shift those after it and run past the end.
DenseMatrix::DenseMatrix(std::initializer_list<std::initializer_list<double>> rows)
    : DenseMatrix(int(rows.size()), rows.size() ? int(rows.begin()->size()) : 0) {
  double* next = data();
  for (const auto& values : rows) next = std::ranges::copy(values, next).out;
}

DenseMatrix DenseMatrix::Identity(int size) {
  DenseMatrix identity(size, size);
  for (int i = 0; i < size; ++i) identity(i, i) = 1;
  return identity;
}

void MultiplyMatrices(MatrixView product, ConstMatrixView a, ConstMatrixView b) {
  int top = 0;
  for (; top + 3 <= a.rows(); top += 3) MultiplyRows<3>(product, a, b, top);
  for (; top < a.rows(); ++top) MultiplyRows<1>(product, a, b, top);
}

DenseMatrix MatrixProduct(ConstMatrixView a, ConstMatrixView b) {
  // Must come before the allocation, where a negative count would be converted to a huge size.
  ThrowUnless(std::min({a.rows(), a.columns(), b.columns()}) >= 0, kNumericEmptyInput);
  DenseMatrix product(a.rows(), b.columns());
  if (a.columns() == 0) {
    std::ranges::fill(product.elements(), std::numeric_limits<double>::quiet_NaN());
  } else {
    MultiplyMatrices(product, a, b);
  }
  return product;
}

void MatrixVectorProduct(ConstMatrixView a, std::span<const double> x, std::span<double> product) {
  ThrowUnless(a.rows() >= 0 && a.columns() >= 0, kNumericEmptyInput);
  // Only the first a.columns() values of x are read, and a.rows() values of the product are
  // written.
  if (!a.empty()) MultiplyMatrices(AsColumn(product), a, {x.data(), a.columns(), 1});
}

void TransposeMatrix(ConstMatrixView source, MatrixView destination) {
  for (int i = 0; i < source.rows(); ++i)
    for (int j = 0; j < source.columns(); ++j) destination(j, i) = source(i, j);
}

DenseMatrix Transposed(ConstMatrixView source) {
  DenseMatrix transposed(source.columns(), source.rows());
  TransposeMatrix(source, transposed);
  return transposed;
}

double InvertMatrix3x3(MatrixView matrix) {
  // Only the pointer of the view is used, so it must refer to nine consecutive doubles.
  const MatrixView a(matrix.data(), 3, 3);
  double cofactors[3][3];
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {  // counting round the corner gives each minor its sign
      // For i = 0, j = 1 this gives a12 * a20 - a10 * a22, which is the minor with its minus sign
      // already applied.
      const int i1 = (i + 1) % 3, i2 = (i + 2) % 3, j1 = (j + 1) % 3, j2 = (j + 2) % 3;
      cofactors[i][j] = a(i1, j1) * a(i2, j2) - a(i1, j2) * a(i2, j1);
    }
  }
  const double determinant =
      a(0, 0) * cofactors[0][0] + a(1, 0) * cofactors[1][0] + a(2, 0) * cofactors[2][0];
  // Only an exact 0 is refused; a nearly singular matrix gets a very large inverse, so callers
  // must judge the returned determinant.
  if (determinant == 0) return 0;
  const double reciprocal = 1 / determinant;
  // The inverse is the transposed cofactors over the determinant. All cofactors are held apart by
  // now, so the matrix can be overwritten.
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) a(i, j) = cofactors[j][i] * reciprocal;
  return determinant;
}
