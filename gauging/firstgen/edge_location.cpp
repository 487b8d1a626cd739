#include "gauging/firstgen/edge_location.h"

#include "geometry/sampling/point_interpolation.h"

namespace {

constexpr int kLargestSubpixelFactor = 32767;

// The samples from the last of one box to the first of the other, and the level to be passed.
struct Transition {
  std::span<const float> values;
  float following;  // the sample behind them, or the last once more
  float start;      // the position of the first
  bool rising;

  float Level() const { return 0.9f * (rising ? values.back() : values.front()); }
  bool HasPassed(float value) const { return rising ? value >= Level() : value <= Level(); }
};

float QuotientOrZero(float dividend, float divisor) {
  return divisor == 0 ? 0 : dividend / divisor;
}

float CrossingBetweenSamples(const Transition& edge) {
  size_t i = 1;
  while (i + 1 < edge.values.size() && !edge.HasPassed(edge.values[i])) ++i;
  const float before = edge.values[i - 1], after = edge.values[i], end = edge.start + float(i);
  // Between neighbours a falling edge counts from the first too: if they are alike, it lies there.
  if (edge.rising || edge.values.size() == 2)
    return end - 1 + QuotientOrZero(edge.Level() - before, after - before);
  if (!edge.HasPassed(after)) return end;
  return end - QuotientOrZero(edge.Level() - after, before - after);
}

// valueAt(i, t) is the value at the fraction t of the way from sample i to the next.
float CrossingBetweenSubsamples(const Transition& edge, int factor, auto valueAt) {
  const int perSample = 2 * factor + 2, intervals = int(edge.values.size()) - 1;
  const float step = 1.f / float(perSample);
  const auto [low, high] = std::minmax(edge.values.front(), edge.values.back());
  float previous = 0;
  int64_t steps = 0;
  for (int i = 0; i < intervals; ++i) {
    float t = 0;
    for (int s = 0; s < perSample; ++s, ++steps, t += step) {
      const float value = Limited(valueAt(i, t), low, high);
      if (edge.HasPassed(value)) {
        if (steps == 0) return edge.start;
        return edge.start + float(steps) * step +
               QuotientOrZero((edge.Level() - value) * step, value - previous);
      }
      previous = value;
    }
  }
  return edge.start + float(intervals);
}

float LocateEdgeByLevelCrossing(const Transition& edge, const ProfileEdgeOptions& options) {
  const bool quadratic = options.interpolation == ProfileEdgeOptions::kQuadratic;
  const int factor = options.subpixelFactor;
  if (factor == 0 || options.width + options.steepness < (quadratic ? 3 : 5))
    return CrossingBetweenSamples(edge);
  ThrowUnless(factor > 0 && factor <= kLargestSubpixelFactor, kCannotLocateEdge);

  const std::span<const float> p = edge.values;
  if (quadratic) {
    return CrossingBetweenSubsamples(edge, factor, [&](size_t i, float t) {
      const float third = i + 2 < p.size() ? p[i + 2] : edge.following;
      return ((t * t - 3 * t + 2) * (p[i] - p[i + 1]) + (t * t - t) * (third - p[i + 1])) * 0.5f +
             p[i + 1];
    });
  }
  const std::vector<float> bend = SplineSecondDerivatives(p);
  return CrossingBetweenSubsamples(edge, factor, [&](size_t i, float t) {
    const float u = 1 - t;
    return u * p[i] + t * p[i + 1] +
           ((u * u * u - u) * bend[i] + (t * t * t - t) * bend[i + 1]) / 6;
  });
}

// The weights are -2, ..., -2, -1, 0, 1, 2, ..., 2, and every partial sum loses its fraction.
double Derivative(const float* centre, int reach) {
  int32_t sum = 0;
  for (int j = -reach; j <= reach; ++j)
    sum = Saturate<int32_t>(float(sum) + float(std::clamp(j, -2, 2)) * centre[j]);
  return sum;
}

float LocateEdgeByDerivativePeak(std::span<const float> profile, int sample, int steepness,
                                 bool rising) {
  const int reach = std::max(steepness / 2, 2);
  const int first = std::max(sample - 1, reach);
  const int last = std::min(sample + steepness + 1, int(profile.size()) - reach - 2);
  if (last - first < 2) return float(sample);

  const auto slopeAt = [&](int i) { return (rising ? 1 : -1) * Derivative(&profile[i], reach); };
  int peak = first + 1;
  double steepest = 0, previous = slopeAt(first);
  for (int i = first + 1; i < last; ++i) {
    const double slope = slopeAt(i);
    if (slope > previous && slope > steepest) steepest = slope, peak = i;
    previous = slope;
  }
  const double before = slopeAt(peak - 1), after = slopeAt(peak + 1);
  const float offset =
      QuotientOrZero(float(before - after), float(2 * (before - 2 * slopeAt(peak) + after)));
  return float(peak) + (std::abs(offset) > 2 ? 0 : offset);
}

}  // namespace

float LocateProfileEdge(std::span<const float> profile, int sample, bool rising,
                        const ProfileEdgeOptions& options) {
  if (options.interpolation == ProfileEdgeOptions::kDerivativePeak)
    return LocateEdgeByDerivativePeak(profile, sample, options.steepness, rising);
  const size_t end = size_t(sample) + options.steepness + 2;
  const Transition edge{profile.first(end).subspan(sample),
                        profile[std::min(end, profile.size() - 1)], float(sample), rising};
  // With little contrast on a bright ground, the level lies below both sides.
  return Limited(LocateEdgeByLevelCrossing(edge, options), edge.start, float(end - 1));
}
