/*
 * Counts the 256 grey values, then moves them one at a time from the upper class to the lower,
 * with running sums that give both scatters without another pass over the histogram.
 */
#include "codes/matrix/datamatrix/first/scatter_threshold.h"

namespace {

struct ClassSums {
  int64_t count = 0, sum = 0, squares = 0;

  void Add(int64_t value, int64_t times) {
    count += times;
    sum += times * value;
    squares += times * value * value;
  }
  int64_t Scatter() const {
    // Divides by the count, so the class must not be empty.
    const int64_t mean = sum / count;
    return squares - 2 * mean * sum + mean * mean * count;
  }
};

}  // namespace

GreyCounts CountGreyValues(GreyView picture) {
  GreyCounts counts{};
  for (int y = 0; y < picture.height; ++y) {
    for (const uint8_t value : picture.line(y)) ++counts[value];
  }
  return counts;
}

int MinScatterThreshold(const GreyCounts& counts) {
  ClassSums lower, upper;
  for (int value = 0; value < 256; ++value) upper.Add(value, counts[value]);
  int threshold = 255;
  int64_t least = INT64_MAX;
  for (int value = 0; value < 256; ++value) {
    if (counts[value] == 0) continue;
    lower.Add(value, counts[value]);
    upper.Add(value, -counts[value]);
    // Nothing is left to split off. With a single value present no scatter was compared, so
    // threshold is still 255 and the minimum gives that value.
    if (upper.count == 0) return std::min(threshold, value);
    const int64_t scatter = lower.Scatter() + upper.Scatter();
    if (scatter < least) least = scatter, threshold = value;
  }
  return threshold;
}
