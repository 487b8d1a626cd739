// Statistics of a fit and its residuals.
#pragma once

#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "geometry/solvers/matrix.h"

namespace Calibration {

struct Spread {
  explicit Spread(std::span<const double> values);

  // The distance from the mean, in about 1.5 standard deviations; may be NaN when all values are
  // equal.
  double Score(double value) const { return 0.6745 * std::abs(value - mean) / deviation; }

  double mean = 0, deviation = 0;
};

// Flags the residuals whose size scores over 3.5, up to about `mostPercent` of them. It looks
// twice, the second time with the mean in place of those found.
std::vector<bool> FindOutliers(std::span<const double> residuals, double mostPercent);

// The inverse of At A. Throws kNoSolution.
DenseMatrix InvertNormalMatrix(ConstMatrixView a);

// The probability of at most `t`, with at least one degree of freedom.
double StudentTCumulative(double t, uint64_t freedom);

// The `t` of the half widths below. It is the probability at 0.975, not the quantile, so they are
// 0.75 to 0.84 standard deviations.
inline double PredictionFactor(uint64_t freedom) { return StudentTCumulative(0.975, freedom); }

// `leverage` is xt C x for the row x that is predicted and the inverse C of the normal matrix.
inline double PredictionIntervalHalfWidth(double leverage, double t, double variance, double rows) {
  return t * std::sqrt(variance * (1 + leverage + 1 / rows));
}

}  // namespace Calibration
