#include "threshold/automatic/histogram_splits.h"

#include <algorithm>
#include <cmath>
#include <queue>
#include <utility>

#include "ovra/threshold.h"
#include "platform/services/runtime/status.h"

namespace {

// Thresholds depend on where sums are floats.
constexpr double kSettledStep = 0.1;       // in bins
constexpr double kNegligibleShare = 1e-4;  // of the pixels

struct Bin {
  int index;
  int32_t count;
};
using Bins = std::span<const Bin>;

std::vector<Bin> OccupiedBins(Histogram histogram) {
  std::vector<Bin> bins;
  for (int i = 0; i < std::ssize(histogram); ++i) {
    if (histogram[i] != 0) bins.push_back({i, histogram[i]});
  }
  return bins;
}

int64_t PixelCount(Bins bins) {
  int64_t count = 0;
  for (const Bin& bin : bins) count += bin.count;
  return count;
}

// Boundaries that give each class about as many pixels, and at least one of the bins. With 100
// pixels each at 10, 20 and 200, two classes are cut at 10.5.
std::vector<double> EqualShareBoundaries(Bins bins, int classCount) {
  const double share = double(PixelCount(bins)) / classCount;
  std::vector<double> boundaries;
  int taken = 0;  // bins that have their class
  for (int classesAfter = classCount - 1; classesAfter > 0; --classesAfter) {
    double count = bins[taken++].count;
    while (std::ssize(bins) - taken > classesAfter && count < share) count += bins[taken++].count;
    // The last bin is left to the next class if at least half of it is beyond the share.
    const double last = bins[taken - 1].count;
    const bool hasOthers = count > last;
    if (hasOthers && 2 * (count - share) >= last) --taken;
    boundaries.push_back(bins[taken - 1].index + 0.5);
  }
  return boundaries;
}

float MeanOf(Bins bins) {
  float sum = 0, count = 0;
  for (const Bin& bin : bins) {
    sum += float(int64_t{bin.index} * bin.count);
    count += float(bin.count);
  }
  return sum / count;
}

// Moves the split midway between the means of both classes until it settles. An empty class counts
// with the middle of its bins.
int IterativeMeanSplitThreshold(Bins bins, int binCount) {
  constexpr int kMaxPasses = 20;
  if (bins.size() < 2) return 0;
  auto split = float(EqualShareBoundaries(bins, 2)[0]);
  for (int pass = 0; pass < kMaxPasses; ++pass) {
    const auto upper = std::ranges::find_if(bins, [=](Bin bin) { return bin.index >= split; });
    const float lowerMean = upper == bins.begin() ? split / 2 : MeanOf({bins.begin(), upper});
    const float upperMean =
        upper == bins.end() ? (split + float(binCount - 1)) / 2 : MeanOf({upper, bins.end()});
    const double before = split;
    split = (lowerMean + upperMean) / 2;
    if (std::abs(split - before) <= kSettledStep) break;
  }
  return int(std::ceil(split));
}

// The score is the sum of both classes' entropies: log N - sum(n log n) / N for a class of N pixels
// with n in each bin. Every bin counts one pixel more. The first always goes with the upper class,
// and the one at the threshold with the lower. Unused bins before and after the levels would pass
// for a class of high entropy.
int MaxEntropyThreshold(Histogram histogram, Bins bins) {
  int first = 0, best = 0;
  if (bins.size() >= 2) {
    first = bins.front().index;
    histogram = histogram.subspan(first, bins.back().index - first + 1);
    best = 1;  // parts two neighbouring levels
  }
  struct Class {
    double count = 0, terms = 0;  // N and sum(n log n)
    void Add(int32_t pixels, double sign) {
      count += sign * (pixels + 1.0);
      terms += sign * (pixels + 1.0) * std::log(pixels + 1.0);
    }
  } lower, upper;
  for (const int32_t pixels : histogram) upper.Add(pixels, 1);

  double bestScore = -HUGE_VAL;
  for (int t = 1; t < std::ssize(histogram) - 1; ++t) {
    lower.Add(histogram[t], 1);
    upper.Add(histogram[t], -1);
    const double score = std::log(lower.count) + std::log(upper.count) - lower.terms / lower.count -
                         upper.terms / upper.count;
    if (score > bestScore) {
      bestScore = score;
      best = t;
    }
  }
  return first + best;
}

float AbsoluteDeviation(Bins bins) {
  const float mean = MeanOf(bins);
  float sum = 0;
  for (const Bin& bin : bins) sum += float(bin.count) * std::abs(float(bin.index) - mean);
  return sum;
}

int MinAbsoluteDeviationThreshold(Bins bins) {
  int best = bins[0].index;
  float bestCost = AbsoluteDeviation(bins);
  for (size_t i = 1; i < bins.size(); ++i) {
    const float cost = AbsoluteDeviation(bins.first(i)) + AbsoluteDeviation(bins.subspan(i));
    if (cost < bestCost) {
      bestCost = cost;
      best = bins[i - 1].index + 1;
    }
  }
  return best;
}

// The upper class begins with the last bin of the lower one, or after it where this would move a
// whole level: where few bins are occupied, it holds a large part of its class, or a wider gap
// follows than any in the class.
int BeginOfUpperClass(Bins bins, int last) {
  constexpr int kFewLevels = 16, kLargePart = 10;  // by judgement; the part is a tenth
  if (last == bins.back().index) return last;
  if (bins.size() <= kFewLevels) return last + 1;

  const auto next = std::ranges::upper_bound(bins, last, {}, &Bin::index);
  const Bins lower{bins.begin(), next};
  int widestGap = 1;
  for (size_t i = 1; i < lower.size(); ++i)
    widestGap = std::max(widestGap, lower[i].index - lower[i - 1].index);
  const bool standsApart = next->index - last > widestGap;
  const bool isLarge = PixelCount(lower) < int64_t{lower.back().count} * kLargePart;
  return standsApart || isLarge ? last + 1 : last;
}

// Two levels, one for each class, keep the mean and the variance of all pixels. The split is where
// they miss the third moment by the least.
int ThirdMomentFitThreshold(Bins bins) {
  const auto total = double(PixelCount(bins));
  double mean = 0, variance = 0, thirdMoment = 0;  // the latter two about the mean
  for (const Bin& bin : bins) mean += bin.index * (bin.count / total);
  for (const Bin& bin : bins) {
    const double part = bin.count / total, distance = bin.index - mean;
    variance += part * distance * distance;
    thirdMoment += part * distance * distance * distance;
  }

  int best = bins.back().index;
  double bestCost = HUGE_VAL, share = 0;  // of the lower class
  for (const Bin& bin : bins) {
    share += bin.count / total;
    if (1 - share <= kNegligibleShare) break;
    const double low = -std::sqrt(variance * (1 - share) / share), high = variance / -low;
    const bool fits = mean + low <= bin.index && bin.index < mean + high;
    const double cost = std::abs(variance * (low + high) - thirdMoment);
    if (fits && cost < bestCost) {
      bestCost = cost;
      best = bin.index;
    }
  }
  return BeginOfUpperClass(bins, best);
}

int MaxBetweenClassVarianceThreshold(Histogram histogram, Bins bins) {
  const int last = MaxBetweenClassVarianceBin(
      histogram, [](double share) { return std::abs(share - 1) > kNegligibleShare; });
  return BeginOfUpperClass(bins, last);
}

// Totals of the bins below each index, so that a class costs the same whatever its width.
class CumulativeHistogram {
 public:
  struct Class {
    int64_t count = 0, sum = 0;
  };

  explicit CumulativeHistogram(Histogram histogram) : below_(histogram.size() + 1) {
    for (int64_t i = 0; i < std::ssize(histogram); ++i)
      below_[i + 1] = {below_[i].count + histogram[i], below_[i].sum + i * histogram[i]};
  }
  Class Between(double low, double high) const {
    const Class &from = below_[size_t(std::ceil(low))],
                &to = below_[size_t(std::ceil(std::max(low, high)))];
    return {to.count - from.count, to.sum - from.sum};
  }
  double binCount() const { return double(below_.size() - 1); }

 private:
  std::vector<Class> below_;
};

// An empty class takes the mean of a neighbour: of two, that with more pixels.
std::vector<double> ClassMeans(const CumulativeHistogram& histogram,
                               std::span<const double> edges) {
  const size_t last = edges.size() - 2;
  std::vector<double> means(last + 1);
  std::vector<int64_t> counts(last + 1);
  for (size_t c = 0; c <= last; ++c) {
    const auto [count, sum] = histogram.Between(edges[c], edges[c + 1]);
    counts[c] = count;
    means[c] = count > 0 ? double(sum) / double(count) : (edges[c] + edges[c + 1]) / 2;
  }
  if (counts[0] == 0) means[0] = means[1];
  if (counts[last] == 0) means[last] = means[last - 1];
  for (size_t c = 1; c < last; ++c) {
    if (counts[c] == 0) means[c] = means[counts[c + 1] > counts[c - 1] ? c + 1 : c - 1];
  }
  return means;
}

// Moves each boundary midway between the means of its classes until all settle.
std::vector<double> Settled(std::vector<double> boundaries, const CumulativeHistogram& histogram) {
  constexpr int kMaxPasses = 40;
  std::vector<double> edges = std::move(boundaries);
  edges.insert(edges.begin(), 0);
  edges.push_back(histogram.binCount());
  bool moved = true;
  for (int pass = 0; pass < kMaxPasses && moved; ++pass) {
    const std::vector<double> means = ClassMeans(histogram, edges);
    moved = false;
    for (size_t c = 1; c < means.size(); ++c) {
      const double midway = (means[c - 1] + means[c]) / 2;
      moved |= std::abs(midway - edges[c]) > kSettledStep;
      edges[c] = midway;
    }
  }
  return {edges.begin() + 1, edges.end() - 1};
}

// The squared distances of the pixels from their mean.
double SpreadOf(Bins bins) {
  double sum = 0, spread = 0;
  for (const Bin& bin : bins) sum += double(bin.index) * bin.count;
  const double mean = sum / double(PixelCount(bins));
  for (const Bin& bin : bins) spread += bin.count * (bin.index - mean) * (bin.index - mean);
  return spread;
}

double SpreadWithin(Bins bins, std::span<const double> boundaries) {
  double spread = 0;
  for (const double boundary : boundaries) {
    const auto next = std::ranges::lower_bound(bins, boundary, {}, &Bin::index);
    spread += SpreadOf({bins.begin(), next});
    bins = {next, bins.end()};
  }
  return spread + SpreadOf(bins);
}

// A class, and the cut in two that lessens its spread most.
struct Cut {
  Bins lower, upper;
  double gain = -1;  // of a single bin, which cannot be cut

  explicit Cut(Bins bins) {
    const auto total = double(PixelCount(bins));
    double sum = 0, count = 0, lowerSum = 0;
    for (const Bin& bin : bins) sum += double(bin.index) * bin.count;
    for (size_t i = 1; i < bins.size(); ++i) {
      count += bins[i - 1].count;
      lowerSum += double(bins[i - 1].index) * bins[i - 1].count;
      const double distance = (sum - lowerSum) / (total - count) - lowerSum / count;
      const double lessened = distance * distance * count * (total - count) / total;
      if (lessened <= gain) continue;
      gain = lessened;
      lower = bins.first(i);
      upper = bins.subspan(i);
    }
  }
  bool operator<(const Cut& other) const { return gain < other.gain; }
};

// Cuts one class after the other, each time where that lessens the spread most. There are more bins
// than classes.
std::vector<double> BestCutBoundaries(Bins bins, int classCount) {
  std::vector<double> boundaries;
  std::priority_queue<Cut> cuts;
  cuts.emplace(bins);
  while (std::ssize(boundaries) < classCount - 1) {
    const Cut best = cuts.top();
    cuts.pop();
    boundaries.push_back((best.lower.back().index + best.upper.front().index) / 2.0);
    cuts.emplace(best.lower);
    cuts.emplace(best.upper);
  }
  std::ranges::sort(boundaries);
  return boundaries;
}

}  // namespace

int SplitHistogram(Histogram histogram, uint32_t method) {
  const std::vector<Bin> bins = OccupiedBins(histogram);
  switch (method) {
    case OVRA_THRESHOLD_ITERATIVE_MEAN_SPLIT:
      return IterativeMeanSplitThreshold(bins, int(histogram.size()));
    case OVRA_THRESHOLD_MAX_ENTROPY:
      return MaxEntropyThreshold(histogram, bins);
    case OVRA_THRESHOLD_MIN_ABSOLUTE_DEVIATION:
      return MinAbsoluteDeviationThreshold(bins);
    case OVRA_THRESHOLD_THIRD_MOMENT_FIT:
      return ThirdMomentFitThreshold(bins);
    case OVRA_THRESHOLD_MAX_BETWEEN_CLASS_VARIANCE:
      return MaxBetweenClassVarianceThreshold(histogram, bins);
  }
  throw kBadThresholdMethod;
}

int MaxBetweenClassVarianceBin(Histogram histogram, bool (*isCandidate)(double share)) {
  const std::vector<Bin> bins = OccupiedBins(histogram);
  const auto total = double(PixelCount(bins));
  double mean = 0;
  for (const Bin& bin : bins) mean += bin.index * (bin.count / total);

  int best = bins[0].index;
  double bestVariance = 0, share = 0, moment = 0;
  for (const Bin& bin : bins) {
    share += bin.count / total;
    moment += bin.index * (bin.count / total);
    if (!isCandidate(share)) continue;
    const double distance = share * mean - moment;
    const double variance = distance * distance / (share * (1 - share));
    if (variance > bestVariance) {
      bestVariance = variance;
      best = bin.index;
    }
  }
  return best;
}

std::vector<double> MultiClassMeanSplit(Histogram histogram, int classCount) {
  const std::vector<Bin> bins = OccupiedBins(histogram);
  if (std::ssize(bins) <= classCount) {
    std::vector<double> boundaries(classCount - std::max<size_t>(bins.size(), 1));
    for (size_t i = 1; i < bins.size(); ++i)
      boundaries.push_back((bins[i - 1].index + bins[i].index) / 2.0);
    return boundaries;
  }

  // Where levels are of unlike size, the boundaries of equal shares can settle with one level cut
  // in two and two others in one class. The factor leaves the usual cut to most pictures without
  // clear levels: to 99 of 102 photographs with 3 or 4 classes, and to 90 with 8.
  constexpr double kMuchWider = 1.5;
  const CumulativeHistogram cumulative(histogram);
  std::vector<double> usual = Settled(EqualShareBoundaries(bins, classCount), cumulative),
                      other = Settled(BestCutBoundaries(bins, classCount), cumulative);
  return SpreadWithin(bins, usual) > kMuchWider * SpreadWithin(bins, other) ? other : usual;
}
