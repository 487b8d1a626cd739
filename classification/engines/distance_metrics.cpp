/*
 * Measures how far two feature vectors lie apart and turns such distances into scores. The metric
 * is chosen once for each call, and the running sum then goes on through all the ranges, so
 * several ranges give one distance and not one each. The root of the Euclidean metric is taken
 * only at the end, over the whole sum.
 */
#include "classification/engines/distance_metrics.h"

#include "platform/services/runtime/status.h"

namespace Classification {
namespace {

template <DistanceMetric kMetric>
double AccumulateRanges(FeatureRanges ranges, Features a, Features b) {
  double sum = 0;
  for (const FeatureRange& range : ranges) {
    for (size_t i = range.first; i < range.end; ++i) sum = Accumulate<kMetric>(sum, a[i], b[i]);
  }
  return sum;
}

KERNEL bool HasOnlyFinite(Features features) {
  int64_t others = 0;
  // NaN fails this comparison as infinity does, so both count as not finite.
  for (const double x : features) others |= !(std::abs(x) < INFINITY);
  return !others;
}

}  // namespace

using enum DistanceMetric;

bool AreFinite(Features features) { return HasOnlyFinite(features); }

DistanceMetric DistanceMetricFromCode(int32_t code) {
  ThrowUnless(code >= int32_t(kL1Relative) && code <= int32_t(kL2), kClassifierBadMetric);
  return DistanceMetric{code};
}

double DistanceOverRanges(DistanceMetric metric, FeatureRanges ranges, Features a, Features b) {
  switch (metric) {
    case kL1Relative:
      return AccumulateRanges<kL1Relative>(ranges, a, b);
    case kLInfinity:
      return AccumulateRanges<kLInfinity>(ranges, a, b);
    case kL1:
      return AccumulateRanges<kL1>(ranges, a, b);
    case kL2:
      return std::sqrt(AccumulateRanges<kL2>(ranges, a, b));
    default:
      return 0;
  }
}

double Score(double distance, double largest) {
  // A distance of 30 with a largest of 120 has the share 0.25 and scores 750.
  const double share = largest > 0 ? distance / largest : distance;
  return share <= 1 ? (1 - share) * kFullScore : 0;
}

// For the metrics named, the largest there is: that of two colours which each fill one bin of every
// histogram, and no bin both.
double ColourNormaliser(DistanceMetric metric) {
  switch (metric) {
    case kLInfinity:
      return 65535;
    case kL1:
      // Hue and saturation each differ by 65535 in two bins, luminance by 65535 / 8 in two: 4 *
      // 65535 + 2 * 8191.875.
      return 278523.75;
    case kL2:
      // The root of the summed squares of the same six differences, rounded.
      return 131581;
    default:
      return kFullScore;
  }
}

}  // namespace Classification
