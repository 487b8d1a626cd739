// The steps that the eigenvalue solver takes on an upper Hessenberg matrix.
#pragma once

#include <complex>
#include <span>

#include "geometry/solvers/matrix.h"

// A matrix H that is similar to the one to be solved: A Z = Z H.
struct SimilarMatrix {
  DenseMatrix h, z;
  int low, high;    // rows and columns outside low .. high are triangular already
  double norm = 0;  // the sum of the magnitudes of H in Hessenberg form
};

// Brings H from Hessenberg to real Schur form, with a 2 x 2 block for each complex pair of
// `values`, and keeps Z in step. Throws kNumericNoConvergence.
void ReduceToSchurForm(SimilarMatrix& matrix, std::span<std::complex<double>> values);
