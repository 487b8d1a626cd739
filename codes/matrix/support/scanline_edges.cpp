#include "codes/matrix/support/scanline_edges.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "codes/matrix/support/line_filter.h"

namespace {

constexpr int kLeastWindow = 31;                       // in which the local contrast is taken
constexpr size_t kShortestProfile = kLeastWindow + 1;  // so that a window can move
constexpr size_t kFewestRuns = 4;                      // those of two valleys
using ScoreHistogram = std::array<int, 32>;

// In percent: the mean of a Gaussian over the sample at `distance` from its centre.
int GaussianWeight(double sigma, int distance) {
  double sum = 0, x = distance - 0.49;
  for (int i = 0; i < 100; ++i, x += 0.01) sum += std::exp(-x * x / (2 * sigma * sigma));
  return int(sum);
}

KERNEL void SmoothLine(std::span<const uint8_t> line, std::span<const int32_t> kernel,
                       std::span<int32_t> sums, uint8_t* out) {
  FilterLine(line, kernel, sums);
  // The float quotient truncates as the whole one does.
  const float total = float(std::accumulate(kernel.begin(), kernel.end(), 0));
  LANES for (size_t i = 0; i < sums.size(); ++i) out[i] = uint8_t(int(float(sums[i]) / total));
}

// Replaces each sample by the extreme of the `window` samples from it on, as far as there are so
// many, by doubling the reach. Returns the largest difference between the two.
KERNEL int SpreadExtremes(uint8_t* darkest, uint8_t* brightest, int count, int window) {
  for (int reach = 1; reach < window;) {
    const int step = std::min(reach, window - reach);
    reach += step;
    count -= step;
    LANES for (int i = 0; i < count; ++i) {
      darkest[i] = std::min(darkest[i], darkest[i + step]);
      brightest[i] = std::max(brightest[i], brightest[i + step]);
    }
  }
  uint8_t contrast = 0;
  for (int i = 0; i < count; ++i) contrast = std::max(contrast, uint8_t(brightest[i] - darkest[i]));
  return contrast;
}

// The middle of the first emptiest stretch in the lower half of the scores.
int ScoreThreshold(const ScoreHistogram& histogram) {
  constexpr int kReach = 3;
  std::array<int, 17> sums;
  for (int bin = 0; bin < std::ssize(sums); ++bin) {
    const auto first = histogram.begin() + std::max(bin - kReach, 0);
    sums[bin] = std::accumulate(first, first + 2 * kReach + 1, 0);
  }
  const auto least = std::ranges::min_element(sums);
  auto last = std::find_if(least, sums.end(), [&](int sum) { return sum != *least; });
  if (last != sums.end()) --last;
  return int((least - sums.begin()) + (last - sums.begin())) / 2;
}

// The strongest zero crossing of the second difference, the profile being level outside the run.
int EdgePosition(std::span<const uint8_t> profile, int start, int end) {
  constexpr int kUnit = bcrCScanlineEdges::kUnitsPerSample;
  int position = 0, strongest = 0, previous = start;
  int magnitude = std::abs(profile[start + 1] - profile[start]);
  bool convex = profile[start + 1] > profile[start];
  for (int i = start + 1; i <= end; ++i) {
    const int bend = profile[i - 1] - 2 * profile[i] + profile[std::min(i + 1, end)];
    if (bend == 0) continue;
    const int strength = magnitude + std::abs(bend);
    if ((bend > 0) != convex && strength > strongest) {
      strongest = strength;
      if (i == previous + 1) {
        position = kUnit * previous + kUnit * magnitude / strength;
      } else {  // half a sample beside the middle, on which the widths of bars depend
        position = kUnit * ((previous + i) / 2);
        if ((i - previous) % 2 == 0) position += kUnit / 2;
      }
    }
    convex = bend > 0;
    magnitude = std::abs(bend);
    previous = i;
  }
  return position;
}

}  // namespace

void bcrCScanlineEdges::SetSmoothing(uint16_t width) {
  const double sigma = width / 1024.;
  kernel_.clear();
  if (sigma < 0.51) return;
  for (int distance = 0; distance < int(3 * sigma + 0.5); ++distance) {
    const int weight = GaussianWeight(sigma, distance);
    if (weight == 0) break;
    kernel_.push_back(weight);
    if (distance > 0) kernel_.insert(kernel_.begin(), weight);
  }
}

std::span<const uint8_t> bcrCScanlineEdges::Smooth(std::span<const uint8_t> profile) {
  sums_.resize(profile.size());
  smoothed_.resize(profile.size());
  SmoothLine(profile, kernel_, sums_, smoothed_.data());
  return smoothed_;
}

// A plateau between two runs belongs to neither. No branch depends on the samples, because noise
// turns at every other one.
std::span<bcrCScanlineEdges::Run> bcrCScanlineEdges::FindRuns(std::span<const uint8_t> profile) {
  steps_.resize(profile.size());  // twice the sample before each change, and 1 more if it is a fall
  size_t changes = 0;
  for (int i = 0; i + 1 < std::ssize(profile); ++i) {
    const int step = profile[i + 1] - profile[i];
    steps_[changes] = 2 * i + (step < 0);
    changes += step != 0;
  }
  runs_.resize(std::max(runs_.size(), changes + 1));
  size_t begun = 0;
  int previous = 0;  // so that rises before the first fall begin no run
  for (const int step : std::span(steps_).first(changes)) {
    runs_[begun].start = step >> 1;
    begun += (step ^ previous) & 1;
    runs_[begun - (begun > 0)].end = (step >> 1) + 1;
    previous = step;
  }
  return std::span(runs_).first(begun - begun % 2);
}

// A run scores up to 31 for spanning the local contrast and lying in its middle.
// Returns the score that an edge exceeds.
int bcrCScanlineEdges::ScoreRuns(std::span<const uint8_t> profile, std::span<Run> runs) {
  const int count = int(profile.size()), window = std::max(count / 8 | 1, kLeastWindow);
  darkest_.assign(profile.begin(), profile.end());
  brightest_ = darkest_;
  const int leastContrast = SpreadExtremes(darkest_.data(), brightest_.data(), count, window) / 8;
  const auto windowAround = [&](int at) { return std::clamp(at - window / 2, 0, count - window); };

  ScoreHistogram histogram{};
  for (size_t index = 0; index < runs.size(); ++index) {
    Run& run = runs[index];
    run.score = 0;
    const int high = index % 2 ? run.end : run.start, low = run.start + run.end - high;
    const int top = brightest_[windowAround(high)], bottom = darkest_[windowAround(low)];
    const int contrast = top - bottom, swing = 16 * (profile[high] - profile[low]);
    if (contrast >= leastContrast) {
      const int share = swing >= contrast ? swing / contrast : -(contrast / swing);
      const int imbalance = std::abs((top - profile[high]) - (profile[low] - bottom));
      run.score = std::max(share - 16 * imbalance / contrast + 15, 0);
    }
    ++histogram[run.score];
  }
  return ScoreThreshold(histogram);
}

std::span<const int32_t> bcrCScanlineEdges::FindEdges(std::span<const uint8_t> profile,
                                                      size_t mostAtEitherEnd) {
  positions_.clear();
  falling_.clear();
  if (profile.size() < kShortestProfile) return {};
  if (!kernel_.empty()) profile = Smooth(profile);
  const std::span<Run> runs = FindRuns(profile);
  if (runs.size() < kFewestRuns) return {};
  const int threshold = ScoreRuns(profile, runs);
  const auto isEdge = [&](size_t index) { return runs[index].score > threshold; };
  size_t index = 0;
  const auto addEdges = [&](size_t most) {
    for (; index < runs.size() && positions_.size() < most; ++index) {
      if (!isEdge(index)) continue;
      positions_.push_back(EdgePosition(profile, runs[index].start, runs[index].end));
      falling_.push_back(index % 2 == 0);
    }
  };
  addEdges(mostAtEitherEnd);
  size_t last = runs.size();
  for (size_t count = 0; last > index && count < mostAtEitherEnd; count += isEdge(last)) --last;
  index = last;
  addEdges(SIZE_MAX);
  return positions_;
}
