#include "geometry/solvers/factorisations.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "geometry/solvers/numeric_status.h"
#include "geometry/solvers/orthogonal.h"
#include "geometry/solvers/statistics.h"

namespace {

// The first row from `column` down with the largest magnitude in that column.
int FindPivot(ConstMatrixView a, int column) {
  int pivot = -1;
  double largest = 0;
  for (int i = column; i < a.rows(); ++i) {
    if (std::abs(a(i, column)) > largest) {
      largest = std::abs(a(i, column));
      pivot = i;
    }
  }
  ThrowUnless(pivot >= 0, kNumericSingularMatrix);
  return pivot;
}

// R in the upper triangle, with Rt R = A.
DenseMatrix CholeskyFactor(ConstMatrixView a) {
  DenseMatrix r(a);
  double largest = 0, leastDiagonal = std::numeric_limits<double>::infinity();
  for (int j = 0; j < r.rows(); ++j) {
    const std::span<double> row = r.row(j).subspan(j);
    for (int q = 0; q < j; ++q)  // most of a spline's banded matrix is zero
      if (r(q, j) != 0) AddScaled(row, -r(q, j), r.row(q).subspan(j));
    ThrowUnless(row[0] > 0, kNumericNotPositiveDefinite);
    row[0] = std::sqrt(row[0]);
    for (double& value : row.subspan(1)) value /= row[0];
    for (double value : row) largest = std::max(largest, std::abs(value));
    leastDiagonal = std::min(leastDiagonal, row[0]);
  }
  ThrowUnless(leastDiagonal >= std::sqrt(std::numeric_limits<double>::epsilon()) * largest,
              kNumericNotPositiveDefinite);
  return r;
}

// Solves Ut y = b in place of b.
void ForwardSubstituteTransposed(ConstMatrixView upper, std::span<double> b) {
  for (int i = 0; i < upper.rows(); ++i) {
    b[i] /= upper(i, i);
    AddScaled(b.subspan(i + 1), -b[i], upper.row(i).subspan(i + 1));
  }
}

}  // namespace

void BackSubstituteUpper(ConstMatrixView upper, std::span<double> b) {
  ThrowUnless(!upper.empty(), kNumericEmptyInput);
  for (int i = upper.rows() - 1; i >= 0; --i) {
    ThrowUnless(upper(i, i) != 0, kNumericSingularMatrix);
    b[i] = (b[i] - DotProduct(upper.row(i).subspan(i + 1), b.subspan(i + 1))) / upper(i, i);
  }
}

void LUSolve(ConstMatrixView a, std::span<double> b) {
  DenseMatrix upper(a);
  for (int j = 0; j < upper.rows(); ++j) {
    if (const int pivot = FindPivot(upper, j); pivot != j) {
      std::ranges::swap_ranges(upper.row(j), upper.row(pivot));
      std::swap(b[j], b[pivot]);
    }
    for (int i = j + 1; i < upper.rows(); ++i) {
      const double multiplier = upper(i, j) / upper(j, j);
      AddScaled(upper.row(i).subspan(j + 1), -multiplier, upper.row(j).subspan(j + 1));
      b[i] -= multiplier * b[j];
    }
  }
  BackSubstituteUpper(upper, b);
}

void CholeskySolve(ConstMatrixView a, MatrixView b) {
  ThrowUnless(!a.empty(), kNumericEmptyInput);
  ThrowUnless(!HasNonFiniteValue(a.elements()) && !HasNonFiniteValue(b.elements()),
              kNumericNotFinite);
  const DenseMatrix factor = CholeskyFactor(a);
  DenseMatrix sides = Transposed(b);
  for (int k = 0; k < sides.rows(); ++k) {
    ForwardSubstituteTransposed(factor, sides.row(k));
    BackSubstituteUpper(factor, sides.row(k));
  }
  TransposeMatrix(sides, b);
}

DenseMatrix QRDecompose(ConstMatrixView a, std::span<double> b) {
  ThrowUnless(!a.empty(), kNumericEmptyInput);
  const int n = a.columns();
  DenseMatrix columns = Transposed(a), r(n, n);
  for (int i = 0; i < n; ++i) {
    const Householder reflection = MakeHouseholder(columns.row(i).subspan(i));
    r(i, i) = reflection.leading;
    for (int j = i + 1; j < n; ++j) {
      reflection.Apply(columns.row(j).subspan(i));
      r(i, j) = columns(j, i);
    }
    reflection.Apply(b.subspan(i, a.rows() - i));
  }
  return r;
}
