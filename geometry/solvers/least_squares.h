// Linear models fitted to weighted observations, by least squares or least absolute residuals.
#pragma once

#include <cstdint>
#include <span>

#include "geometry/solvers/matrix.h"
#include "platform/services/runtime/status.h"

enum class LeastSquaresAlgorithm : uint32_t {
  kSVD = 0,  // uses every singular value above 0
  kQR1 = 1,  // 1 to 3 are one method
  kQR = 2,
  kQR3 = 3,
  kNormalLU = 4,
  kNormalCholesky = 5,
  kTruncatedSVD = 6,  // drops singular values within the rounding noise: for deficient ranks
};

// design * coefficients = observations, with m rows, n <= m columns and m observations.
struct LinearModel {
  ConstMatrixView design;
  std::span<const double> observations;
  std::span<const double> weights = {};  // their signs are ignored; empty: all are 1
};

// The caller's storage for the results; all but the coefficients may be left out.
struct LinearFitOutputs {
  std::span<double> coefficients;
  std::span<double> fitted = {};
  double* residual = nullptr;
  MatrixView covariance = {};  // n x n: the pseudo-inverse of the weighted normal matrix
};

// The residual is the mean of weight * difference^2; it and the fitted values are written only
// when both are asked for. Fails with a numeric status or kOutOfMemory; results that are not
// finite are kNumericNotFinite.
Status WeightedLeastSquaresFit(const LinearModel& model, LeastSquaresAlgorithm algorithm,
                               const LinearFitOutputs& outputs);

// One reweighted solution is always tried. The first of these limits to be met ends the search.
struct ReweightingLimits {
  int maxIterations;
  double tolerance;  // relative change of the residual; 0 or less stands for 0.0001
  double threshold;  // a residual that is small enough
};

// Resists outliers: minimises the mean of |weight * difference|, which is the residual reported.
Status LeastAbsoluteResidualFit(const LinearModel& model, LeastSquaresAlgorithm algorithm,
                                const ReweightingLimits& limits, const LinearFitOutputs& outputs);
