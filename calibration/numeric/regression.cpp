/*
 * Measures the spread of residuals to flag outliers, inverts normal matrices through a singular
 * value decomposition, and evaluates Student's t distribution.
 */
#include "calibration/numeric/regression.h"

#include <numbers>

#include "geometry/solvers/svd.h"

namespace Calibration {

// Divides by the number of values, not by one less. Without values the mean and the deviation are
// NaN.
Spread::Spread(std::span<const double> values) {
  for (const double value : values) mean += value;
  mean /= double(values.size());
  for (const double value : values) deviation += (value - mean) * (value - mean);
  deviation = std::sqrt(deviation / double(values.size()));
}

std::vector<bool> FindOutliers(std::span<const double> residuals, double mostPercent) {
  std::vector<double> sizes(residuals.size());
  std::ranges::transform(residuals, sizes.begin(), [](double r) { return std::abs(r); });
  const size_t most = size_t(mostPercent / 100 * double(sizes.size()));
  std::vector<bool> outliers(sizes.size());
  size_t found = 0;
  for (int pass = 0; pass < 2; ++pass) {
    const Spread spread(sizes);
    // Goes by index, not by size, and stops once found exceeds most: for 40 % of 10 values that is
    // after the fifth.
    for (size_t i = 0; i < sizes.size() && found <= most; ++i) {
      // The negation also skips a NaN score, which equal sizes give.
      if (!(spread.Score(sizes[i]) > 3.5)) continue;
      // The spread was taken before the pass, so this affects only the next one, where smaller
      // outliers may then stand out.
      sizes[i] = spread.mean;
      outliers[i] = true;
      ++found;
    }
  }
  return outliers;
}

// The columns are brought to one scale first: they may differ by many decades.
DenseMatrix InvertNormalMatrix(ConstMatrixView a) {
  const int n = a.columns();
  DenseMatrix scaled(a), inverse(n, n);
  DenseVector scales(n);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < a.rows(); ++i) scales[j] = std::max(scales[j], std::abs(a(i, j)));
    for (int i = 0; i < a.rows(); ++i) scaled(i, j) /= scales[j];
  }
  const Status status = StatusOf([&] { ThinSVD(scaled).InvertNormalMatrix(n, inverse); });
  ThrowUnless(status == kSuccess, status == kOutOfMemory ? kOutOfMemory : kNoSolution);
  for (int i = 0; i < n; ++i) {
    // Dividing column j of A by its scale multiplies entry (i, j) of the inverse by both scales,
    // which is undone here.
    for (int j = 0; j < n; ++j) inverse(i, j) /= scales[i] * scales[j];
  }
  return inverse;
}

// For whole degrees of freedom the distribution is a finite series in the cosine of one angle.
double StudentTCumulative(double t, uint64_t freedom) {
  const double angle = std::atan(t / std::sqrt(double(freedom))), cosine = std::cos(angle);
  const bool odd = freedom % 2;
  double sum = 0, term = odd ? cosine : 1;
  // One degree of freedom adds no term: t = 1 gives 0.5 + (pi / 4) / pi = 0.75. Four add two
  // terms, 1 and half the squared cosine.
  for (uint64_t power = odd; power + 2 <= freedom; power += 2) {
    sum += term;
    term *= cosine * cosine * double(power + 1) / double(power + 2);
  }
  sum *= std::sin(angle);
  return 0.5 + (odd ? (angle + sum) / std::numbers::pi : sum / 2);
}

}  // namespace Calibration
