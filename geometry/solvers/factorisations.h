// Direct solvers of dense systems. Failures are thrown; an empty matrix is kNumericEmptyInput.
#pragma once

#include <span>

#include "geometry/solvers/matrix.h"
#include "geometry/solvers/orthogonal.h"
#include "platform/services/runtime/status.h"

// Replaces A, of any shape, by U and, below the diagonal, by L, whose own diagonal is 1. Step j
// exchanged row j with row pivots[j]; there is a pivot for each row. Returns kSuccess, or the
// warning kNumericZeroPivot when a column had no pivot and was passed over.
Status LUDecompose(MatrixView a, std::span<int> pivots, bool& oddExchanges);

// These solve square systems in place of b. The first reads only what lies below the diagonal, the
// second only the rest; a zero on the diagonal throws kNumericSingularMatrix.
void ForwardSubstituteLower(ConstMatrixView lower, std::span<const int> pivots,
                            std::span<double> b);
void BackSubstituteUpper(ConstMatrixView upper, std::span<double> b);
void LUSolveFactored(ConstMatrixView factors, std::span<const int> pivots, std::span<double> b);
void LUSolve(ConstMatrixView a, std::span<double> b);

// Replaces the upper triangle of a symmetric n x n matrix A, stored row by row in n (n + 1) / 2
// values, by R with Rt R = A. Throws kNumericNotPositiveDefinite, also for a condition beyond about
// 1 / epsilon, and kTooFewPoints for n < 1.
void CholeskyFactorPacked(std::span<double> packed, int n);

// Solves A X = B in place of B, for a symmetric A of which one triangle is used. Also throws
// kNumericNotFinite.
enum class MatrixTriangle { kLower, kUpper };
void CholeskySolve(ConstMatrixView a, MatrixView b, MatrixTriangle used = MatrixTriangle::kUpper);

// A = Q R for an m x n matrix of any shape, with Q kept as its k = min(m, n) reflections.
class QRFactors {
 public:
  // In economy size m x k and k x n, else m x m and m x n.
  DenseMatrix Q(bool economy) const;
  DenseMatrix R(bool economy) const;

  // Replaces the m values of b by Qt b: R x = b[0 .. n) is then the least-squares problem.
  void MultiplyByQt(std::span<double> b) const;

 private:
  friend QRFactors QRDecompose(ConstMatrixView a);
  Householder Reflection(int j) const { return {columns_.row(j).subspan(j), divisors_[j]}; }

  DenseMatrix columns_;  // row j: column j of R above the diagonal, then the reflection's vector
  DenseVector diagonal_, divisors_;
};

// Without pivoting. A column that is zero below the diagonal already is not reflected.
QRFactors QRDecompose(ConstMatrixView a);
