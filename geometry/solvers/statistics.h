// Figures of lists of doubles. Unless it says otherwise, a routine needs at least one value.
#pragma once

#include <cmath>
#include <span>

inline bool IsNaN(double value) { return std::isnan(value); }
inline int InfinitySign(double value) { return std::isinf(value) ? (value < 0 ? -1 : 1) : 0; }

// The largest doubles of either sign count as infinite. False for an empty list.
bool HasNonFiniteValue(std::span<const double> values);

// The first of equal extremes. A NaN is passed over, unless it stands first: then it is the result.
struct IndexedValue {
  double value;
  int index;
};
IndexedValue FindMaximum(std::span<const double> values);
IndexedValue FindMinimum(std::span<const double> values);

double MeanValue(std::span<const double> values);

// Of an even count, the mean of the middle two. Throws kNumericEmptyInput or kNumericMedianOfNaN.
double MedianValue(std::span<const double> values);

// The means of |weight| * difference^2 and of |weight * difference|. Empty weights are all 1.
double WeightedMeanSquaredError(std::span<const double> observed, std::span<const double> fitted,
                                std::span<const double> weights);
double MeanAbsoluteResidual(std::span<const double> observed, std::span<const double> fitted,
                            std::span<const double> weights);
