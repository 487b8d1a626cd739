// Figures of lists of doubles. Means, medians and sorting throw kNumericEmptyInput for no values.
#pragma once

#include <span>

#include "platform/services/runtime/status.h"

// The largest doubles of either sign count as infinite. False for an empty list.
bool HasNonFiniteValue(std::span<const double> values);

// The first of equal extremes among at least one value. A NaN is passed over, unless it stands
// first: then it is the result.
struct IndexedValue {
  double value;
  int index;
};
IndexedValue FindMaximum(std::span<const double> values);
IndexedValue FindMinimum(std::span<const double> values);

double MeanValue(std::span<const double> values);

// Of an even count, the mean of the middle two. Throws kNumericMedianOfNaN.
double MedianValue(std::span<const double> values);

void SortWithNaNFirst(std::span<double> values, bool descending);

// Over as many pairs as there are. Returns kSuccess, or the warning kNumericLengthsCut.
Status MeanSquaredError(std::span<const double> a, std::span<const double> b, double& mean);

// The means of |weight| * difference^2 and of |weight * difference|. Empty weights are all 1.
double WeightedMeanSquaredError(std::span<const double> observed, std::span<const double> fitted,
                                std::span<const double> weights);
double MeanAbsoluteResidual(std::span<const double> observed, std::span<const double> fitted,
                            std::span<const double> weights);
