/*
 * Zeroes the worst-fitting samples in the caller's buffer and adds up the template energy that
 * goes with them. Both public functions share one routine and hand it two callbacks, one to
 * measure a sample's deviation and one to remove it. All deviations are measured before the first
 * sample is removed.
 */
#include "patternmatching/pyramidal/search/outliers.h"

#include <cmath>

#include "patternmatching/pyramidal/template/gradients.h"

namespace PatternMatching {
namespace {

constexpr size_t kMostPercent = 30;
constexpr double kMostDeviation = 0.3;

// remove(i) zeroes a sample and returns its energy.
float RemoveOutliers(size_t count, float threshold, float limit, auto deviationOf, auto remove) {
  struct Outlier {
    float deviation;
    size_t index;
  };
  std::vector<Outlier> outliers;
  for (size_t i = 0; i < count; ++i) {
    if (const float deviation = deviationOf(i); deviation > threshold)
      outliers.push_back({deviation, i});
  }
  // The share rounds down: of 10 samples 3 may go, of 3 none. Only a list that is too long is
  // sorted; a shorter one stays in sample order.
  if (const size_t most = kMostPercent * count / 100; outliers.size() > most) {
    std::ranges::stable_sort(outliers, std::greater{}, &Outlier::deviation);
    outliers.resize(most);
  }
  float energy = 0, deviations = 0;
  for (const auto [deviation, index] : outliers) {
    energy += remove(index);
    deviations += deviation;
    // Tested after the removal, so the sample that passes the limit goes too. With a limit of 0.3,
    // deviations of 0.2, 0.15 and 0.1 lose the first two.
    if (deviations > limit) break;
  }
  return energy;
}

float Cosine(const int16_t* a, const int16_t* b) {
  return float((a[0] * b[0] + a[1] * b[1]) / double(kUnitLength * kUnitLength));
}

}  // namespace

float RemoveOutlierSamplesGray(std::span<float> found, std::span<const float> expected) {
  // The threshold is the mean energy of a sample, as the norm is 1. The deviation is what the
  // sample takes from the correlation, so an expected value of 0 is never an outlier.
  return RemoveOutliers(
      found.size(), 1 / float(found.size()), float(kMostDeviation),
      [&](size_t i) { return std::abs((expected[i] - found[i]) * expected[i]); },
      [&](size_t i) {
        found[i] = 0;
        return expected[i] * expected[i];
      });
}

float RemoveOutlierSamplesGradient(std::span<int16_t> found, std::span<const int16_t> expected,
                                   double energy) {
  const auto energyOf = [&](size_t i) { return Cosine(&expected[2 * i], &expected[2 * i]); };
  // Counts pairs, not numbers. For two unit pairs, 0.7 means a cosine below 0.3; a found pair of
  // zeros deviates by 1 and qualifies.
  return RemoveOutliers(
      found.size() / 2, /*threshold=*/0.7f, float(energy * kMostDeviation),
      [&](size_t i) { return std::abs(energyOf(i) - Cosine(&found[2 * i], &expected[2 * i])); },
      [&](size_t i) {
        found[2 * i] = found[2 * i + 1] = 0;
        return energyOf(i);
      });
}

}  // namespace PatternMatching
