/*
 * Computes means of residuals and the median, and detects values that are not finite. The two
 * means share one loop and differ only in the cost they pass to it. Invalid input is reported by
 * throwing, before any result is computed.
 */
#include "geometry/solvers/statistics.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "geometry/solvers/matrix.h"
#include "geometry/solvers/scalars.h"

namespace {

template <class Cost>
double MeanCost(std::span<const double> observed, std::span<const double> fitted,
                std::span<const double> weights, Cost cost) {
  // Without this check an empty list would give 0 / 0. `fitted`, and `weights` unless empty, must
  // be at least as long as `observed`.
  ThrowUnless(!observed.empty(), kNumericEmptyInput);
  double sum = 0;
  for (size_t i = 0; i < observed.size(); ++i)
    sum += (weights.empty() ? 1 : std::abs(weights[i])) * cost(observed[i] - fitted[i]);
  // Divides by the count, not by the sum of the weights: squared errors 1 and 9 with weights 2 and
  // 0 give 2 / 2 = 1.
  return sum / double(observed.size());
}

}  // namespace

bool HasNonFiniteValue(std::span<const double> values) {
  // NaN fails both comparisons and so counts as not finite.
  return !std::ranges::all_of(values, [](double value) {
    return value > -1.7976931348623e308 && value < std::numeric_limits<double>::max();
  });
}

double MedianValue(std::span<const double> values) {
  ThrowUnless(!values.empty(), kNumericEmptyInput);
  // NaN has no place in the order that nth_element relies on.
  ThrowUnless(std::ranges::none_of(values, IsNaN), kNumericMedianOfNaN);
  DenseVector copy(values);
  double* const middle = copy.begin() + copy.size() / 2;
  std::ranges::nth_element(copy, middle);
  // nth_element leaves nothing greater before `middle`, so the largest there is the lower of the
  // middle two: {4, 1, 3, 2} gives (2 + 3) * 0.5 = 2.5.
  return copy.size() % 2 ? *middle : (*std::max_element(copy.begin(), middle) + *middle) * 0.5;
}

double WeightedMeanSquaredError(std::span<const double> observed, std::span<const double> fitted,
                                std::span<const double> weights) {
  return MeanCost(observed, fitted, weights, [](double error) { return error * error; });
}

double MeanAbsoluteResidual(std::span<const double> observed, std::span<const double> fitted,
                            std::span<const double> weights) {
  return MeanCost(observed, fitted, weights, [](double error) { return std::abs(error); });
}
