#include "gauging/profiles/trend_line.h"

#include <cmath>

#include "platform/services/runtime/status.h"

TrendLine FitLineToEdgePoints(std::span<const double> x, std::span<const double> y) {
  ThrowUnless(x.size() >= 2, kTooFewPoints);
  double sumX = 0, sumY = 0, sumXX = 0, sumXY = 0;
  for (size_t i = 0; i < x.size(); ++i) {
    sumX += x[i], sumY += y[i];
    sumXX += x[i] * x[i], sumXY += x[i] * y[i];
  }
  const double count = double(x.size()), determinant = sumX * sumX - count * sumXX;
  if (std::abs(determinant) < 1e-30) throw kDivisionByZero;
  return {(sumY * sumX - count * sumXY) / determinant, (sumXY * sumX - sumY * sumXX) / determinant};
}
