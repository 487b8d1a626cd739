#include "ocr/segmentation/automatic_threshold.h"

#include <algorithm>
#include <numeric>

#include "platform/kernels/numbers.h"

namespace Ocr {
namespace {

constexpr int kBins = 20;
constexpr double kLeastShare = 0.1, kMostShare = 0.244;
constexpr int kSearchSteps = 4;
constexpr int kFewestSamples = 10;

// Twenty classes from the darkest to the brightest sample within the limits.
struct GreyHistogram20 {
  GreyHistogram20(const SampledHistogram& histogram, int firstPixel, GreyRange limits) {
    int lowest = firstPixel, highest = 0;
    for (int level = limits.lower; level <= limits.upper; ++level) {
      if (histogram.counts[level] > 0) lowest = std::min(lowest, highest = level);
    }
    if (highest == 0) return;
    const double width = (highest - lowest) / double{kBins};
    edges[0] = lowest;
    for (int i = 1; i < kBins; ++i) edges[i] = edges[i - 1] + width;
    counts[kBins - 1] = histogram.counts[highest];
    for (int level = lowest; level < highest; ++level) {
      counts[int((level - lowest) * (1 / width))] += histogram.counts[level];
    }
  }

  // The more of the pixels are bright, the higher the search for bright characters starts.
  int BrightStart() const {
    const double ratio = double(std::reduce(counts.end() - 4, counts.end())) /
                         double(std::reduce(counts.begin(), counts.begin() + 4));
    int start = 7 - (ratio < 0.008) - (ratio < 0.003);
    for (const double step : {0.015, 0.065, 0.09, 0.16, 0.28}) start += ratio > step;
    return start;
  }

  std::array<double, kBins> edges{};
  std::array<int64_t, kBins> counts{};
};

// The samples within the limits; the darkest count as level 10.
class Tails {
 public:
  Tails(const SampledHistogram& histogram, GreyRange limits) : limits_(limits) {
    for (int level = limits.lower; level <= limits.upper; ++level) {
      counts_[std::max(level, 10)] += histogram.counts[level];
    }
  }

  // From a limit inwards, the first level with `count` samples behind it, or else `stop`.
  int Up(int64_t count, int stop) const {
    int level = limits_.lower;
    while (count > 0 && level < stop) count -= counts_[level++];
    return level;
  }
  int Down(int64_t count, int stop) const {
    int level = limits_.upper;
    while (count > 0 && level > stop) count -= counts_[level--];
    return level;
  }

 private:
  GreyRange limits_;
  std::array<int64_t, 256> counts_{};
};

}  // namespace

KERNEL int64_t CountPixelsInRange(GreyPlane pixels, GreyRange range) {
  const int lower = std::max(range.lower, 0), upper = std::min(range.upper, 255);
  if (lower > upper) return 0;
  const uint8_t first = uint8_t(lower), span = uint8_t(upper - lower);
  int64_t count = 0;
  for (int y = 0; y < pixels.height; ++y) {
    const uint8_t* row = pixels.row(y);
    int inRow = 0;
    for (int x = 0; x < pixels.width; ++x) inRow += uint8_t(row[x] - first) <= span;
    count += inRow;
  }
  return count;
}

SampledHistogram::SampledHistogram(GreyPlane pixels)
    : total(int64_t{DivideRoundingUp(pixels.width, 2)} * DivideRoundingUp(pixels.height, 2)) {
  for (int y = 0; y < pixels.height; y += 2) {
    const uint8_t* row = pixels.row(y);
    for (int x = 0; x < pixels.width; x += 2) ++counts[row[x]];
  }
}

int ThresholdByShare(GreyPlane pixels, const SampledHistogram& histogram, GreyRange limits,
                     bool dark) {
  const GreyHistogram20 classes(histogram, pixels(0, 0), limits);
  const int start = dark ? 8 : classes.BrightStart(), towardsMoreInk = dark ? 1 : -1;
  int edge = start, steps = 0;
  for (; steps < kSearchSteps && edge >= 2; ++steps) {
    const int level = int(classes.edges[edge]);
    const GreyRange ink = dark ? GreyRange{limits.lower, level} : GreyRange{level, limits.upper};
    const double share =
        double(CountPixelsInRange(pixels, ink)) / (double(pixels.width) * pixels.height);
    if (share >= kLeastShare && share <= kMostShare) break;
    edge += share > kMostShare ? -towardsMoreInk : towardsMoreInk;
  }
  return dark || steps == 0 ? RoundHalfAway(classes.edges[edge]) : int(classes.edges[edge]);
}

int ThresholdByHistogramTails(const SampledHistogram& histogram, GreyRange limits, bool dark) {
  const int64_t total = histogram.total;
  if (total < kFewestSamples) return 128;
  const Tails tails(histogram, limits);
  const int64_t outliers = std::max<int64_t>(total >> 5, 1), ink = (total >> 4) + (total >> 3);
  const int top = tails.Down(outliers, limits.lower), bottom = tails.Up(outliers, limits.upper);
  const int span = std::abs(top - bottom + 1), inwards = (span >> 1) - (span >> 3);
  if (dark) {
    const int middle = bottom + inwards;
    const int level = tails.Up(ink, std::min(middle + 10, limits.upper)) - 1;
    return std::min(std::max({level, middle - 12, limits.lower}), 255);
  }
  const int middle = top - inwards;
  return std::max(std::min(tails.Down(ink, std::max(middle - 15, limits.lower)), middle + 12), 0);
}

int TailBound(const SampledHistogram& histogram, GreyRange limits, bool dark) {
  if (histogram.total < kFewestSamples) return dark ? limits.lower : limits.upper;
  const Tails tails(histogram, limits);
  const int64_t kept = histogram.total - (histogram.total >> 6);
  return dark ? tails.Down(kept, limits.lower) : tails.Up(kept, 255);
}

}  // namespace Ocr
