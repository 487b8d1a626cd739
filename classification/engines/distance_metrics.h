// How far two feature vectors lie apart. Terms are added in the order of their indices.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>

#include "platform/kernels/kernel.h"

namespace Classification {

inline constexpr double kFullScore = 1000;  // and the full weight

using Features = std::span<const double>;

bool AreFinite(Features features);

enum class DistanceMetric : int32_t {
  kL1Relative = -2,  // differences divided by the larger magnitude; two zeros count 0
  kNone = -1,        // every distance and identification score is 0
  kLInfinity = 0,    // the largest difference
  kL1 = 1,
  kL2 = 2,
};
// Throws kClassifierBadMetric.
DistanceMetric DistanceMetricFromCode(int32_t code);

struct FeatureRange {
  uint32_t first = 0, end = 0;
  double weight = kFullScore;
  DistanceMetric metric = DistanceMetric::kNone;
};
using FeatureRanges = std::span<const FeatureRange>;

// One more feature in a distance; for kL2 in its square.
template <DistanceMetric kMetric>
KERNEL_INLINE double Accumulate(double sum, double a, double b) {
  const double difference = std::abs(a - b);
  if constexpr (kMetric == DistanceMetric::kLInfinity) return sum < difference ? difference : sum;
  if constexpr (kMetric == DistanceMetric::kL1) return sum + difference;
  if constexpr (kMetric == DistanceMetric::kL2) return sum + (a - b) * (a - b);
  if constexpr (kMetric == DistanceMetric::kL1Relative) {
    const double larger = std::max(std::abs(a), std::abs(b));
    return sum + difference / (larger > 0 ? larger : 1);
  }
  return 0;
}

// One distance over the features of all ranges, whose own weights and metrics play no part.
double DistanceOverRanges(DistanceMetric metric, FeatureRanges ranges, Features a, Features b);

// 1000 for the distance 0, and 0 from `largest` on; a `largest` of 0 counts as 1.
double Score(double distance, double largest);

// The distance between colour features that is reported as 1000.
double ColourNormaliser(DistanceMetric metric);

}  // namespace Classification
