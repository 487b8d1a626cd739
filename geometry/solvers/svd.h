// The singular value decomposition, and the inverses and least-squares solutions that rest on it.
#pragma once

#include <span>

#include "geometry/solvers/matrix.h"
#include "platform/services/runtime/status.h"

// A = U * diag(values) * Vt for an m x n matrix of any shape, with k = min(m, n) singular values.
// The singular vectors are kept as rows, where they are contiguous.
struct SingularSystem {
  DenseMatrix left;    // k x m: the columns of U
  DenseVector values;  // never negative, in decreasing order
  DenseMatrix right;   // k x n: the columns of V

  int CountAbove(double limit) const;
  // The number of values above the rounding noise, max(m, n) * epsilon * values[0].
  int NumericalRank() const;

  // These use the `rank` largest values and treat the others as zero. Rather than write a result
  // that is not finite they throw kNumericNotFinite.
  void Solve(int rank, std::span<const double> b, std::span<double> x) const;
  void Invert(int rank, MatrixView inverse) const;
  void InvertNormalMatrix(int rank, MatrixView inverse) const;  // of At * A
};

// Throws kNumericEmptyInput, kNumericNotFinite or kNumericNoConvergence.
SingularSystem ThinSVD(ConstMatrixView a);

// Singular values up to `tolerance` count as zero; a negative one stands for the rounding noise.
// `inverse` (n x m) may be `a`. Fails with the codes of ThinSVD.
Status PseudoInverse(ConstMatrixView a, double tolerance, MatrixView inverse);

// The routines below return kBadKernelSize for an empty matrix and kNoSolution when it does not
// converge, or when the input or the result is not finite. They write nothing when they fail.

// `u` is m x k and may be `a`, `v` is n x k; the singular vectors are their columns.
Status DecomposeSVD(ConstMatrixView a, MatrixView u, std::span<double> values, MatrixView v);

// Replaces `a`, which has at least as many rows as columns, by U.
inline Status ComputeSVD(MatrixView a, std::span<double> values, MatrixView v) {
  return DecomposeSVD(a, a, values, v);
}

// Replaces a square matrix by its pseudo-inverse. Singular values below `tolerance` times the
// largest count as zero, so a singular matrix is no failure.
Status InvertMatrixSVD(MatrixView matrix, double tolerance);
Status InvertMatrix(MatrixView matrix);  // with the tolerance 2^-52

// The shortest x among those that minimise |A x - b|, for any shape and rank of A.
Status SolveLinearLeastSquares(ConstMatrixView a, std::span<const double> b, std::span<double> x);
