/*
 * Splits the grey levels of a template at a threshold. The unmasked pixels are counted by level, a
 * first guess puts about half of the area below the threshold, and rounds then move it to the
 * middle between the mean greys of both sides until it settles. Too little contrast throws, both
 * before the threshold is sought and after, when the sizes of the classes are known.
 */
#include "patternmatching/samples/grey_classes.h"

#include <algorithm>
#include <cmath>

namespace PatternMatching {
namespace {

// Where about `half` of the pixels are darker. `levels` are the three or more that occur.
float FirstGuess(const GreyCounts& counts, std::span<const int> levels, float half) {
  size_t last = 0;
  auto sum = float(counts[levels[0]]);
  while (sum < half && last + 2 < levels.size()) sum += float(counts[levels[++last]]);
  // Steps back if the level overshoots by half its pixels or more. With counts 4, 10, 6 and half =
  // 8, the sum is 14 and 2 * 6 >= 10, so the first level becomes the last dark one.
  if (last > 0 && 2 * (sum - half) >= float(counts[levels[last]])) --last;
  return float(levels[last]) + 0.5f;
}

float BetweenClassMeans(const GreyCounts& counts, std::span<const int> levels, float threshold) {
  float sums[2] = {}, sizes[2] = {};
  for (const int level : levels) {
    const bool bright = float(level) >= threshold;
    sums[bright] += float(level) * float(counts[level]);
    sizes[bright] += float(counts[level]);
  }
  const auto mean = [&](bool bright) {
    // An empty class borrows the other's mean, which avoids 0 / 0.
    if (sizes[bright] == 0) bright = !bright;
    return sums[bright] / sizes[bright];
  };
  return (mean(false) + mean(true)) / 2;
}

float ThresholdOf(const GreyCounts& counts, std::span<const int> levels, float area) {
  constexpr int kRounds = 40;
  constexpr double kSettled = 0.1;
  if (levels.size() == 2) return float(levels[0] + levels[1]) / 2;
  float threshold = FirstGuess(counts, levels, area / 2);
  for (int round = 0; round < kRounds; ++round) {
    const float before = threshold;
    threshold = BetweenClassMeans(counts, levels, before);
    if (std::abs(threshold - before) <= kSettled) break;
  }
  return threshold;
}

}  // namespace

GreyCounts CountGreyLevels(GreyPlane pixels, GreyPlane mask) {
  GreyCounts counts{};
  for (int y = 0; y < pixels.height; ++y) {
    for (int x = 0; x < pixels.width; ++x) counts[pixels(x, y)] += !IsMasked(mask, x, y);
  }
  return counts;
}

GreyClasses QuantizeGreyLevels(GreyPlane pixels, GreyPlane mask, int leastContrast) {
  const GreyCounts counts = CountGreyLevels(pixels, mask);
  std::vector<int> levels;
  for (int level = 0; level < std::ssize(counts); ++level) {
    if (counts[level] != 0) levels.push_back(level);
  }
  // The count is tested first, so `levels` isn't empty when its ends are read.
  ThrowUnless(std::ranges::count_if(counts, IsFrequent) >= 2 &&
                  levels.back() - levels.front() >= leastContrast,
              kTemplateContrastTooLow);
  GreyClasses classes{ThresholdOf(counts, levels, float(int64_t{pixels.width} * pixels.height)), 0};
  uint32_t sizes[2] = {};
  for (const int level : levels) sizes[classes.ClassOf(level)] += counts[level];
  classes.smallerSize = int(std::min(sizes[0], sizes[1]));
  // Both frequent levels can lie on the same side, so the classes need a test of their own.
  ThrowUnless(IsFrequent(classes.smallerSize), kTemplateContrastTooLow);
  return classes;
}

}  // namespace PatternMatching
