// Eigenvalues and eigenvectors of a real square matrix that need not be symmetric.
#pragma once

#include <complex>
#include <span>

#include "geometry/solvers/matrix.h"
#include "platform/services/runtime/status.h"

// The n `values` are not sorted. A real one has the imaginary part exactly 0; a complex pair is
// adjacent, the positive imaginary part first. `vectors` is empty, or n x n by rows: its column j
// belongs to value j and is scaled so that its largest element is exactly 1.
// Fails with kNumericEmptyInput, kNumericNoConvergence (also for a matrix that is not finite) or
// kNumericOutOfMemory.
Status SolveEigenHessenbergQR(ConstMatrixView matrix, std::span<std::complex<double>> values,
                              std::span<std::complex<double>> vectors = {});

// The same, but fails with kOutOfMemory or kNoSolution.
Status SolveEigenproblem(std::span<std::complex<double>> values,
                         std::span<std::complex<double>> vectors, ConstMatrixView matrix);
