// Direct solvers of dense systems. Failures are thrown; an empty matrix is kNumericEmptyInput.
#pragma once

#include <span>

#include "geometry/solvers/matrix.h"

// Solves U x = b in place of b. Only the upper triangle is read; a zero on its diagonal throws
// kNumericSingularMatrix.
void BackSubstituteUpper(ConstMatrixView upper, std::span<double> b);

// Solves the square system A x = b in place of b, by elimination with partial pivoting. A column
// without a pivot throws kNumericSingularMatrix.
void LUSolve(ConstMatrixView a, std::span<double> b);

// Solves A X = B in place of B, for a symmetric A of which the upper triangle is used. Throws
// kNumericNotFinite, or kNumericNotPositiveDefinite, also for a condition beyond about 1 / epsilon.
void CholeskySolve(ConstMatrixView a, MatrixView b);

// Factorises A = Q R (m x n, m >= n) by reflections, without pivoting. Returns R (n x n) and
// replaces the m values of b by Qt b, so that R x = b[0 .. n) is the least-squares problem.
DenseMatrix QRDecompose(ConstMatrixView a, std::span<double> b);
