/*
 * Finds light, dark and threshold from a histogram of the levels, in two ways. For pixels, the
 * darkest and lightest tenths are averaged and the threshold lies midway between their inner ends.
 * For cells, the levels are split where the variances of both sides sum to least, and each side's
 * mean becomes its level.
 */
#include "codes/matrix/grading/references.h"

namespace DataMatrixGrading {
namespace {

// Count, sum and sum of squares suffice for mean and variance, and can be subtracted to get the
// other side of a split. They are 64 bits wide because the square of a 16-bit value can overflow
// an int. The mean needs a count above zero.
struct Sums {
  int64_t count = 0, values = 0, squares = 0;

  void Add(int64_t value, int64_t times) {
    count += times, values += value * times, squares += value * value * times;
  }
  Sums Without(const Sums& part) const {
    return {count - part.count, values - part.values, squares - part.squares};
  }
  double mean() const { return double(values) / double(count); }
  double variance() const { return double(squares) / double(count) - mean() * mean(); }
};

// There is a counter for each value from 0 to the span inclusive, so a level above the span would
// be out of bounds.
std::vector<int> HistogramOf(const LevelGrid& levels) {
  std::vector<int> counts(levels.span + 1);
  for (const uint16_t value : levels.values) ++counts[value];
  return counts;
}

Sums SumsBelow(const std::vector<int>& counts, int end) {
  Sums sums;
  for (int value = 0; value < end; ++value) sums.Add(value, counts[value]);
  return sums;
}

// The middle of the best thresholds; 0 when there is none.
int SplitOfLeastVariance(const std::vector<int>& counts, const Sums& all) {
  constexpr double kTolerance = 0.01;
  // Rounds to more than a fifth, 21 of 100 cells, and is at least 1, so neither side is empty when
  // its variance is taken.
  const int64_t fewest = (all.count + 5) / 5;
  double least = kHighest<double>;
  int first = 0, last = 0;
  Sums dark;
  for (int threshold = 1; threshold < std::ssize(counts); ++threshold) {
    dark.Add(threshold - 1, counts[threshold - 1]);
    if (dark.count < fewest || dark.count > all.count - fewest) continue;
    const double variance = dark.variance() + all.Without(dark).variance();
    // A gap between two levels gives a run of equal sums. The first threshold moves only for a
    // clear gain and the last follows each tie, so their mean falls in the middle of the gap.
    if (variance < least - kTolerance) least = variance, first = threshold;
    if (std::abs(variance - least) <= kTolerance) last = threshold;
  }
  return (first + last) / 2;
}

}  // namespace

SymbolContrast ComputeSymbolContrastAndThreshold(const LevelGrid& pixels) {
  const std::vector<int> counts = HistogramOf(pixels);
  const int64_t tenth = (std::ssize(pixels.values) + 5) / 10;
  // Its innermost value and its mean.
  const auto tenthFrom = [&](int value, int step) {
    Sums sums;
    // Takes whole histogram bins, so it can gather more than a tenth. The loop has already stepped
    // past the last bin, hence the step back below.
    for (; sums.count < tenth; value += step) sums.Add(value, counts[value]);
    return std::pair(value - step, float(sums.values) / float(sums.count));
  };
  const auto [low, dark] = tenthFrom(0, 1);
  const auto [high, light] = tenthFrom(pixels.span, -1);
  const float onePercent = float(pixels.span) / 100, percent = (light - dark) / onePercent;
  // Half the distance between the means, used on both sides: for 20 and 235 it is 107.5, around a
  // threshold of 127.
  const double reach = double{percent} * onePercent / 2;
  return {percent, {(low + high) / 2, reach, reach}};
}

CellContrast ComputeCellContrastReference(const LevelGrid& cells) {
  const std::vector<int> counts = HistogramOf(cells);
  const Sums all = SumsBelow(counts, cells.span + 1);
  const int threshold = SplitOfLeastVariance(counts, all);
  const Sums below = SumsBelow(counts, threshold);
  // Without a split, dark is 0 and light is the mean of all cells, so the ratio is 1 unless light
  // is 0 too.
  const double dark = threshold > 0 ? std::round(below.mean()) : 0;
  const double light =
      threshold > 0 ? std::round(all.Without(below).mean()) : std::trunc(all.mean());
  return {light > 0 ? float((light - dark) / light) : 0,
          float(light / cells.span),
          {threshold, light - threshold, threshold - dark}};
}

}  // namespace DataMatrixGrading
