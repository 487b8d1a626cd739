#include "ocr/segmentation/automatic_threshold.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "platform/kernels/numbers.h"

namespace Ocr {
namespace {

constexpr int kBins = 20;
constexpr double kLeastShare = 0.1, kMostShare = 0.244;
constexpr int kFewestSamples = 10;
constexpr int kDarkestCounted = 10;
constexpr int kLeastContrast = 16;

// Twenty classes from the darkest to the brightest sample within the limits. The first pixel may be
// the darkest even outside them.
struct GreyHistogram20 {
  GreyHistogram20(const SampledHistogram& histogram, int firstPixel, GreyRange limits) {
    int lowest = firstPixel, highest = 0;
    for (int level = limits.lower; level <= limits.upper; ++level) {
      if (histogram.counts[level] == 0) continue;
      lowest = std::min(lowest, level);
      highest = level;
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

// The samples within a range; the darkest count as one level.
class Tails {
 public:
  Tails(const SampledHistogram& histogram, GreyRange counted) {
    for (int level = counted.lower; level <= counted.upper; ++level) {
      counts_[std::max(level, kDarkestCounted)] += histogram.counts[level];
    }
  }

  // The first level on the way with `count` samples behind it, or else `stop`.
  int Up(int level, int64_t count, int stop) const {
    while (count > 0 && level < stop) count -= counts_[level++];
    return level;
  }
  int Down(int level, int64_t count, int stop) const {
    while (count > 0 && level > stop) count -= counts_[level--];
    return level;
  }

  int64_t CountIn(GreyRange range) const {
    return std::reduce(counts_.begin() + range.lower, counts_.begin() + range.upper + 1);
  }
  // Without the levels at its ends that have fewer than `count` samples.
  GreyRange Trimmed(GreyRange range, int count) const {
    while (range.lower < range.upper && counts_[range.lower] < count) ++range.lower;
    while (range.lower < range.upper && counts_[range.upper] < count) --range.upper;
    return range;
  }

 private:
  std::array<int64_t, 256> counts_{};
};

// Three sixteenths.
int64_t UsualInk(int64_t samples) { return (samples >> 4) + (samples >> 3); }

// The way in which the threshold has to move for a tenth to a quarter of the pixels to be ink.
int StepTowardsShare(GreyPlane pixels, int level, const ThresholdSettings& settings) {
  const auto [lower, upper] = settings.autoLimits;
  const bool dark = settings.darkCharacters;
  const GreyRange ink = dark ? GreyRange{lower, level} : GreyRange{level, upper};
  const double share =
      double(CountPixelsInRange(pixels, ink)) / (double(pixels.width) * pixels.height);
  return ((share < kLeastShare) - (share > kMostShare)) * (dark ? 1 : -1);
}

// Where one level leaps over the share that is sought, the side with more ink wins.
int SearchByLevels(GreyPlane pixels, int level, const ThresholdSettings& settings) {
  const int step = StepTowardsShare(pixels, level, settings);
  if (step == 0) return level;
  int next = step;
  while (next == step && kAllGreys.Holds(level + step)) {
    level += step;
    next = StepTowardsShare(pixels, level, settings);
  }
  const bool leapt = next == -step;
  const int towardsMoreInk = settings.darkCharacters ? 1 : -1;
  return leapt && next == towardsMoreInk ? level + next : level;
}

int DarkThresholdByShare(GreyPlane pixels, const GreyHistogram20& classes,
                         const ThresholdSettings& settings) {
  int edge = 8;
  for (int tests = settings.wideMargins ? 8 : 4; tests > 0; --tests) {
    const int step = StepTowardsShare(pixels, int(classes.edges[edge]), settings);
    if (step == 0) return RoundHalfAway(classes.edges[edge]);
    edge += step;
  }
  return settings.wideMargins ? SearchByLevels(pixels, int(classes.edges[edge]), settings)
                              : RoundHalfAway(classes.edges[edge]);
}

int BrightThresholdByShare(GreyPlane pixels, const GreyHistogram20& classes,
                           const ThresholdSettings& settings) {
  // With much ground around the print the share is out of reach, and lower edges lie in the
  // ground's noise. The search for dark characters ends as far from it.
  constexpr int kLowestEdge = 8;
  int edge = classes.BrightStart();
  for (int tests = 0; tests < 4; ++tests) {
    const int level = int(classes.edges[edge]), step = StepTowardsShare(pixels, level, settings);
    if (step == 0) return tests == 0 ? RoundHalfAway(classes.edges[edge]) : level;
    if (settings.wideMargins) return SearchByLevels(pixels, level, settings);
    if (step < 0 && edge <= kLowestEdge) return int(classes.edges[kLowestEdge]);
    edge += step;
  }
  return int(classes.edges[edge]);
}

int ThresholdByShare(GreyPlane pixels, const SampledHistogram& histogram,
                     const ThresholdSettings& settings) {
  const GreyHistogram20 classes(histogram, pixels(0, 0), settings.autoLimits);
  return settings.darkCharacters ? DarkThresholdByShare(pixels, classes, settings)
                                 : BrightThresholdByShare(pixels, classes, settings);
}

// Within some levels of three eighths of the way from the ink's end of the histogram to the other.
int ThresholdByHistogramTails(const SampledHistogram& histogram,
                              const ThresholdSettings& settings) {
  if (histogram.total < kFewestSamples) return 128;
  const auto [lower, upper] = settings.autoLimits;
  const bool wide = settings.wideMargins;
  const Tails tails(histogram, settings.autoLimits);
  const int64_t outliers = std::max<int64_t>(histogram.total >> 5, 1),
                ink = UsualInk(histogram.total);
  const int top = tails.Down(upper, outliers, lower), bottom = tails.Up(lower, outliers, upper);
  const int span = std::abs(top - bottom + 1), inwards = (span >> 1) - (span >> 3);
  if (settings.darkCharacters) {
    const int aim = bottom + inwards;
    const int level = tails.Up(lower, ink, std::min(aim + (wide ? 15 : 10), upper)) - 1;
    return std::min(std::max({level, aim - (wide ? 17 : 12), lower}), 255);
  }
  const int aim = top - inwards;
  const int level = tails.Down(upper, ink, std::max(aim - (wide ? 18 : 15), lower));
  return std::max(std::min(level, aim + (wide ? 15 : 12)), 0);
}

// From the ink's end of the histogram to its usual share, but hardly beyond the middle.
int ThresholdBySampledHistogram(const SampledHistogram& histogram,
                                const ThresholdSettings& settings) {
  const Tails tails(histogram, kAllGreys);
  const auto [first, last] = tails.Trimmed(settings.autoLimits, 2);
  const int64_t ink = UsualInk(tails.CountIn(settings.autoLimits));
  const int middle = (first + last) / 2, margin = (last - first) >> 4;
  return settings.darkCharacters ? tails.Up(first, ink, middle + margin)
                                 : tails.Down(last, ink, middle - margin);
}

int ThresholdByContrastShare(GreyPlane pixels, const ThresholdSettings& settings) {
  const auto [lower, upper] = settings.autoLimits;
  const Tails tails(SampledHistogram(pixels, /*step=*/1), kAllGreys);
  const auto [darkest, brightest] = tails.Trimmed(kAllGreys, 1);
  if (brightest - darkest < kLeastContrast) return settings.darkCharacters ? 0 : 255;
  const auto ink =
      int64_t(double(tails.CountIn(settings.autoLimits) * settings.contrastPercentage) * 0.01);
  return settings.darkCharacters
             ? std::max({tails.Up(lower, ink, upper + 1) - 1, lower + 1, kDarkestCounted})
             : std::min(tails.Down(upper, ink, lower - 1) + 1, upper - 1);
}

GreyRange PaperLevels(const SampledHistogram& histogram) {
  return {histogram.Quantile(1 / 64.0), histogram.Quantile(63 / 64.0)};
}

KERNEL float MeanOf(GreyPlane pixels) {
  int64_t sum = 0;
  for (int y = 0; y < pixels.height; ++y) {
    const uint8_t* row = pixels.row(y);
    int inRow = 0;
    for (int x = 0; x < pixels.width; ++x) inRow += row[x];
    sum += inRow;
  }
  return float(double(sum) / (double(pixels.width) * pixels.height));
}

KERNEL void AddSlope(const uint8_t* row, float first, float perColumn, std::span<uint8_t> out) {
  const int width = int(out.size());
  LANES for (int x = 0; x < width; ++x) out[x] =
      Saturate<uint8_t>(float(row[x]) + (first + perColumn * float(x)));
}

// Of all pixels, after the light has been made even: it falls from half to half as their means do.
SampledHistogram HistogramInEvenLight(GreyPlane pixels) {
  const int width = pixels.width, height = pixels.height;
  const int halfWidth = (width + 1) / 2, halfHeight = (height + 1) / 2;
  const float toRight = MeanOf(pixels.part(width - halfWidth, 0, halfWidth, height)) -
                        MeanOf(pixels.part(0, 0, halfWidth, height));
  const float down =
      MeanOf(pixels.rows(height - halfHeight, height)) - MeanOf(pixels.rows(0, halfHeight));
  const float perColumn = toRight / float(std::max(width - halfWidth, 1)),
              perRow = down / float(std::max(height - halfHeight, 1));
  std::vector<uint8_t> even(size_t(width) * height);
  for (int y = 0; y < height; ++y) {
    const float first = perRow * float(height / 2 - y) + perColumn * float(width / 2) + 0.5f;
    AddSlope(pixels.row(y), first, -perColumn, std::span(even).subspan(size_t(y) * width, width));
  }
  return SampledHistogram(GreyPlane{even.data(), width, width, height}, /*step=*/1);
}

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

SampledHistogram::SampledHistogram(GreyPlane pixels, int step)
    : total(int64_t{DivideRoundingUp(pixels.width, step)} * DivideRoundingUp(pixels.height, step)) {
  // Neighbouring pixels are often equal, and an increment would wait for the last one.
  constexpr int kTurns = 4;
  std::array<std::array<int64_t, 256>, kTurns> turns{};
  for (int y = 0; y < pixels.height; y += step) {
    const uint8_t* row = pixels.row(y);
    int x = 0;
    for (; x + (kTurns - 1) * step < pixels.width; x += kTurns * step) {
      for (int i = 0; i < kTurns; ++i) ++turns[i][row[x + i * step]];
    }
    for (; x < pixels.width; x += step) ++turns[0][row[x]];
  }
  for (const auto& turn : turns)
    for (size_t level = 0; level < counts.size(); ++level) counts[level] += turn[level];
}

int SampledHistogram::Quantile(double share) const {
  int level = 0;
  for (auto before = int64_t(share * double(total - 1)); before >= counts[level]; ++level)
    before -= counts[level];
  return level;
}

std::optional<GreyRange> BarePaper(const SampledHistogram& histogram, bool darkCharacters,
                                   int faintestPrint) {
  const GreyRange paper = PaperLevels(histogram);
  if (paper.upper - paper.lower >= faintestPrint) return std::nullopt;

  // A few characters on much paper are among the extremes. The noise hardly goes beyond four times
  // its standard deviation, which is three times the distance of its quartiles.
  constexpr int64_t kFewestPrinted = 5;  // samples: at step 2, the smallest character by default
  const int middle = histogram.Quantile(0.5);
  const int noise = histogram.Quantile(0.75) - histogram.Quantile(0.25);
  const int reach = std::max(faintestPrint / 2, 3 * noise + 3);
  const auto first = histogram.counts.begin(), last = histogram.counts.end();
  const int64_t printed = darkCharacters
                              ? std::reduce(first, first + std::max(middle - reach, 0))
                              : std::reduce(first + std::min(middle + reach + 1, 256), last);
  if (printed >= kFewestPrinted) return std::nullopt;
  return paper;
}

std::optional<GreyRange> BarePaper(GreyPlane pixels, bool darkCharacters, int faintestPrint) {
  // Fine print may lie between the samples.
  if (BarePaper(SampledHistogram(pixels), darkCharacters, faintestPrint))
    return BarePaper(SampledHistogram(pixels, /*step=*/1), darkCharacters, faintestPrint);
  return BarePaperInUnevenLight(pixels, darkCharacters, faintestPrint);
}

std::optional<GreyRange> BarePaperInUnevenLight(GreyPlane pixels, bool darkCharacters,
                                                int faintestPrint) {
  // No stroke fills a tile, and across one the light falls evenly.
  constexpr int kTileSide = 28, kMostTiles = 16;
  const int columns = std::clamp(pixels.width / kTileSide, 1, kMostTiles),
            rows = std::clamp(pixels.height / kTileSide, 1, kMostTiles), count = columns * rows;
  std::vector<GreyRange> papers;
  for (int i = 0; i < count; ++i) {
    const int tile = (i + count / 2) % count;  // from halfway on, where print is likely
    const int x = tile % columns, y = tile / columns;
    const int left = pixels.width * x / columns, right = pixels.width * (x + 1) / columns;
    const int top = pixels.height * y / rows, bottom = pixels.height * (y + 1) / rows;
    const GreyPlane part = pixels.part(left, top, right - left, bottom - top);
    if (!BarePaper(HistogramInEvenLight(part), darkCharacters, faintestPrint)) return std::nullopt;
    papers.push_back(PaperLevels(SampledHistogram(part, /*step=*/1)));
  }
  std::ranges::sort(papers, {}, &GreyRange::lower);
  GreyRange all = papers[0];
  for (const GreyRange& paper : papers) {
    if (paper.lower - all.upper >= faintestPrint) return std::nullopt;  // some are full of ink
    all.upper = std::max(all.upper, paper.upper);
  }
  return all;
}

int AutomaticThreshold(GreyPlane pixels, const SampledHistogram& histogram,
                       const ThresholdSettings& settings) {
  switch (settings.thresholdMethod) {
    case kByShare:
      return ThresholdByShare(pixels, histogram, settings);
    case kByHistogramTails:
      return ThresholdByHistogramTails(histogram, settings);
    case kByContrastShare:
      return ThresholdByContrastShare(pixels, settings);
    default:
      return ThresholdBySampledHistogram(histogram, settings);
  }
}

int TailBound(const SampledHistogram& histogram, GreyRange limits, bool dark) {
  if (histogram.total < kFewestSamples) return dark ? limits.lower : limits.upper;
  const Tails tails(histogram, limits);
  const int64_t kept = histogram.total - (histogram.total >> 6);
  if (!dark) return tails.Up(limits.lower, kept, 255);
  const int level = tails.Down(limits.upper, kept, limits.lower);
  return level <= kDarkestCounted ? limits.lower : level;  // which stands for all darker ones
}

}  // namespace Ocr
