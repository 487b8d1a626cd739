// Where to cut a histogram into classes.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

using Histogram = std::span<const int32_t>;

// The first bin of the upper class, by an AutoThresholdMethod_enum. At least one bin is occupied.
int SplitHistogram(Histogram histogram, uint32_t method);

// The last bin of the lower class by Otsu's method; the first occupied bin when no split counts.
// `isCandidate` is asked with the lower class's share of the pixels.
int MaxBetweenClassVarianceBin(Histogram histogram, bool (*isCandidate)(double share));

// classCount - 1 boundaries, each midway between the means of its two classes: those nearest to
// classes of equal size, or others that fit the levels much better. A bin at a boundary belongs to
// the upper class. With too few occupied bins the first boundaries are 0.
std::vector<double> MultiClassMeanSplit(Histogram histogram, int classCount);
