/*
 * Factorises matrices by LU with row exchanges, by Cholesky and by Householder reflections, and
 * solves linear systems with the first two. LUDecompose leaves factors and pivots that serve for
 * many right sides, through ForwardSubstituteLower and then BackSubstituteUpper. CholeskySolve
 * packs one triangle, factorises it and substitutes twice for each right side. QRDecompose keeps
 * its reflections, from which Q and R are built only on request.
 */
#include "geometry/solvers/factorisations.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>
#include <vector>

#include "geometry/solvers/statistics.h"

namespace {

// The first row from `column` down with the largest magnitude in that column; -1 when there are
// only zeros and NaNs.
int FindPivot(ConstMatrixView a, int column) {
  int pivot = -1;
  double largest = 0;
  for (int i = column; i < a.rows(); ++i) {
    // A comparison with NaN is false, so a NaN is not chosen.
    if (std::abs(a(i, column)) > largest) {
      largest = std::abs(a(i, column));
      pivot = i;
    }
  }
  return pivot;
}

// An upper triangle stored row by row.
struct PackedTriangle {
  // Order 4 takes 10 values; row 1 then starts at 10 - Size(3) = 4 and has three.
  static size_t Size(size_t order) { return order * (order + 1) / 2; }
  // From the diagonal on.
  std::span<double> row(int i) const { return values.subspan(Size(n) - Size(n - i), n - i); }

  std::span<double> values;
  int n;
};

// Solves Rt R x = b in place of b.
void SubstituteTwice(const PackedTriangle& r, std::span<double> b) {
  // Solves Rt y = b. The rows of R are the columns of Rt, so each solved element is at once taken
  // out of all later ones, which keeps to contiguous rows.
  for (int i = 0; i < r.n; ++i) {
    b[i] /= r.row(i)[0];
    AddScaled(b.subspan(i + 1), -b[i], r.row(i).subspan(1));
  }
  for (int i = r.n - 1; i >= 0; --i)
    b[i] = (b[i] - DotProduct(r.row(i).subspan(1), b.subspan(i + 1))) / r.row(i)[0];
}

}  // namespace

// Works in place: U ends up on and above the diagonal, the multipliers of L below it, and L's
// diagonal of ones is not stored. pivots[j] is the row exchanged with row j at step j, not a
// finished permutation. `oddExchanges` gives the sign that the exchanges put on the determinant.
Status LUDecompose(MatrixView a, std::span<int> pivots, bool& oddExchanges) {
  ThrowUnless(!a.empty(), kNumericEmptyInput);
  std::iota(pivots.begin(), pivots.begin() + a.rows(), 0);
  oddExchanges = false;
  Status status = kSuccess;
  for (int j = 0; j < std::min(a.rows(), a.columns()); ++j) {
    const int pivot = FindPivot(a, j);
    if (pivot < 0) {
      status = kNumericZeroPivot;
      // Without a pivot there is nothing to eliminate in this column, so the remaining ones are
      // still factorised and the status tells at the end.
      continue;
    }
    if (pivot != j) {
      // Whole rows are exchanged, earlier multipliers included. That is why a solver can apply all
      // exchanges to b before it substitutes.
      std::ranges::swap_ranges(a.row(j), a.row(pivot));
      pivots[j] = pivot;
      oddExchanges = !oddExchanges;
    }
    for (int i = j + 1; i < a.rows(); ++i) {
      a(i, j) /= a(j, j);
      AddScaled(a.row(i).subspan(j + 1), -a(i, j), a.row(j).subspan(j + 1));
    }
  }
  return status;
}

void ForwardSubstituteLower(ConstMatrixView lower, std::span<const int> pivots,
                            std::span<double> b) {
  ThrowUnless(!lower.empty(), kNumericEmptyInput);
  // The exchanges must run in the order in which they were made: pivots {2, 2, 2} swap elements 0
  // and 2, then 1 and 2.
  for (int i = 0; i < lower.rows(); ++i) std::swap(b[i], b[pivots[i]]);
  for (int i = 1; i < lower.rows(); ++i) b[i] -= DotProduct(lower.row(i).first(i), b);
}

// Reads nothing below the diagonal, so the result of LUDecompose can be passed as it is. When a
// zero on the diagonal throws, the later elements of b are already overwritten.
void BackSubstituteUpper(ConstMatrixView upper, std::span<double> b) {
  ThrowUnless(!upper.empty(), kNumericEmptyInput);
  for (int i = upper.rows() - 1; i >= 0; --i) {
    ThrowUnless(upper(i, i) != 0, kNumericSingularMatrix);
    b[i] = (b[i] - DotProduct(upper.row(i).subspan(i + 1), b.subspan(i + 1))) / upper(i, i);
  }
}

void LUSolveFactored(ConstMatrixView factors, std::span<const int> pivots, std::span<double> b) {
  ForwardSubstituteLower(factors, pivots, b);
  BackSubstituteUpper(factors, b);
}

void LUSolve(ConstMatrixView a, std::span<double> b) {
  ThrowUnless(!a.empty(), kNumericEmptyInput);
  DenseMatrix factors(a);
  std::vector<int> pivots(a.rows());
  bool oddExchanges;
  ThrowUnless(LUDecompose(factors, pivots, oddExchanges) == kSuccess, kNumericSingularMatrix);
  LUSolveFactored(factors, pivots, b);
}

// Replaces the packed upper triangle by R with Rt R equal to the matrix. Each row is finished and
// its products are then taken from the rows below: {4, 2, 5} gives the row 2, 1, then 5 - 1 * 1 =
// 4 and its root 2, so {2, 1, 2}.
void CholeskyFactorPacked(std::span<double> packed, int n) {
  ThrowUnless(n >= 1, kTooFewPoints);
  const PackedTriangle r{packed, n};
  double largest = 0, leastDiagonal = std::numeric_limits<double>::infinity();
  for (int j = 0; j < n; ++j) {
    const std::span<double> row = r.row(j);
    ThrowUnless(row[0] > 0, kNumericNotPositiveDefinite);
    row[0] = std::sqrt(row[0]);
    for (double& value : row.subspan(1)) value /= row[0];
    for (double value : row) largest = std::max(largest, std::abs(value));
    leastDiagonal = std::min(leastDiagonal, row[0]);
    for (int i = 1; j + i < n; ++i)  // most of a spline's banded matrix is zero
      if (row[i] != 0) AddScaled(r.row(j + i), -row[i], row.subspan(i));
  }
  // Rounding can leave a tiny positive pivot in a singular matrix, so a diagonal element below
  // about 1.5e-8 of the largest element is refused too.
  ThrowUnless(leastDiagonal >= std::sqrt(std::numeric_limits<double>::epsilon()) * largest,
              kNumericNotPositiveDefinite);
}

void CholeskySolve(ConstMatrixView a, MatrixView b, MatrixTriangle used) {
  ThrowUnless(!a.empty(), kNumericEmptyInput);
  ThrowUnless(!HasNonFiniteValue(a.elements()) && !HasNonFiniteValue(b.elements()),
              kNumericNotFinite);
  const int n = a.rows();
  DenseVector packed(PackedTriangle::Size(n));
  double* next = packed.data();
  // The lower triangle is read as its mirror image; the other triangle is ignored here, although
  // it had to be finite.
  for (int i = 0; i < n; ++i)
    for (int j = i; j < n; ++j) *next++ = used == MatrixTriangle::kUpper ? a(i, j) : a(j, i);
  CholeskyFactorPacked(packed, n);
  // Transposed, each right side is a contiguous row that can be solved in place.
  DenseMatrix sides = Transposed(b);
  for (int k = 0; k < sides.rows(); ++k) SubstituteTwice({packed, n}, sides.row(k));
  TransposeMatrix(sides, b);
}

QRFactors QRDecompose(ConstMatrixView a) {
  ThrowUnless(!a.empty(), kNumericEmptyInput);
  const int count = std::min(a.rows(), a.columns());
  QRFactors qr;
  qr.columns_ = Transposed(a);
  qr.diagonal_ = qr.divisors_ = DenseVector(count);
  for (int i = 0; i < count; ++i) {
    const std::span<double> column = qr.columns_.row(i).subspan(i);
    qr.diagonal_[i] = column[0];
    // Already zero below the diagonal, so no reflection is needed. This includes the last column
    // of a square matrix, where nothing is left below.
    if (std::ranges::all_of(column.subspan(1), [](double value) { return value == 0; })) continue;
    const Householder reflection = MakeHouseholder(column);
    qr.diagonal_[i] = reflection.leading;
    qr.divisors_[i] = reflection.divisor;
    for (int j = i + 1; j < a.columns(); ++j) reflection.Apply(qr.columns_.row(j).subspan(i));
  }
  return qr;
}

// Row i starts as unit vector i and becomes column i of Q. Reflections run from the last to the
// first; those after i act only on elements that are still zero and are skipped.
DenseMatrix QRFactors::Q(bool economy) const {
  const int m = columns_.columns(), count = int(diagonal_.size());
  DenseMatrix transposed(economy ? count : m, m);
  for (int i = 0; i < transposed.rows(); ++i) {
    transposed(i, i) = 1;
    for (int j = std::min(i, count - 1); j >= 0; --j)
      Reflection(j).Apply(transposed.row(i).subspan(j));
  }
  return Transposed(transposed);
}

DenseMatrix QRFactors::R(bool economy) const {
  const int count = int(diagonal_.size());
  DenseMatrix r(economy ? count : columns_.columns(), columns_.rows());
  for (int i = 0; i < count; ++i) {
    r(i, i) = diagonal_[i];
    // The factors are stored transposed, so the element of row i and column j is at (j, i).
    for (int j = i + 1; j < r.columns(); ++j) r(i, j) = columns_(j, i);
  }
  return r;
}

// Qt applies the reflections from the first to the last, the reverse of Q. Each leaves the
// elements before its own index alone.
void QRFactors::MultiplyByQt(std::span<double> b) const {
  for (int j = 0; j < int(diagonal_.size()); ++j)
    Reflection(j).Apply(b.subspan(j, columns_.columns() - j));
}
