// Figures of lists of doubles. Means and medians throw kNumericEmptyInput for no values.
#pragma once

#include <span>

#include "platform/services/runtime/status.h"

// The largest doubles of either sign count as infinite. False for an empty list.
bool HasNonFiniteValue(std::span<const double> values);

// Of an even count, the mean of the middle two. Throws kNumericMedianOfNaN.
double MedianValue(std::span<const double> values);

// The means of |weight| * difference^2 and of |weight * difference|. Empty weights are all 1.
double WeightedMeanSquaredError(std::span<const double> observed, std::span<const double> fitted,
                                std::span<const double> weights);
double MeanAbsoluteResidual(std::span<const double> observed, std::span<const double> fitted,
                            std::span<const double> weights);
