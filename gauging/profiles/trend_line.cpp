/*
 * Fits a straight line by least squares. Both entry points share FitLine and differ in where x
 * comes from: a list or the index.
 */
#include "gauging/profiles/trend_line.h"

#include <cmath>

#include "platform/services/runtime/status.h"

namespace {

TrendLine FitLine(const auto& xOf, std::span<const double> y) {
  ThrowUnless(y.size() >= 2, kTooFewPoints);
  double sumX = 0, sumY = 0, sumXX = 0, sumXY = 0;
  for (size_t i = 0; i < y.size(); ++i) {
    const double at = xOf(i);
    sumX += at, sumY += y[i];
    sumXX += at * at, sumXY += at * y[i];
  }
  // For y = 1, 3, 5 the determinant is 9 - 15 = -6, giving slope 2 and intercept 1.
  const double count = double(y.size()), determinant = sumX * sumX - count * sumXX;
  if (std::abs(determinant) < 1e-30) throw kDivisionByZero;
  return {(sumY * sumX - count * sumXY) / determinant, (sumXY * sumX - sumY * sumXX) / determinant};
}

}  // namespace

TrendLine FitLineToEdgePoints(std::span<const double> x, std::span<const double> y) {
  // Surplus y are cut off; there must be at least as many y as x.
  return FitLine([&](size_t i) { return x[i]; }, y.first(x.size()));
}

TrendLine FitLineToProfile(std::span<const double> y) {
  return FitLine([](int64_t i) { return double(i); }, y);
}
