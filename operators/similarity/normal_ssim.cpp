// The five moments are smoothed along rows, then along columns, one strip of windows at a time, so
// that only as many rows of a strip are kept as the kernel has taps. Each pass adds in double
// precision and rounds its result to single.
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>
#include <span>
#include <vector>

#include "operators/similarity/ssim_windows.h"

namespace ssim {
namespace {

constexpr double kStructureConstant = 58.5225;  // (0.03 x 255)^2
constexpr double kSigma = 1.5;
constexpr int kMaxTaps = 49;  // further weights are below 1e-60 and change no float

enum Moment { kA, kB, kAA, kBB, kAB, kMoments };

template <class T, int kLength = kStrip>
struct alignas(64) MomentRows {
  T of[kMoments][kLength];
};

std::vector<double> MakeGaussianKernel(int taps) {
  std::vector<double> weights;
  for (int i = -(taps / 2); i <= taps / 2; ++i) {
    weights.push_back(std::exp(-(i * i) / (2 * kSigma * kSigma)) /
                      (kSigma * std::sqrt(2 * std::numbers::pi)));
  }
  const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
  for (double& weight : weights) weight /= sum;
  return weights;
}

// out[x] is the sum of weights[k] * tap(k)[x], for at least `count` columns.
template <class Tap, class Out>
KERNEL_INLINE void Smooth(std::span<const double> weights, Tap tap, int count, Out* out) {
  constexpr int kBlock = 64;  // sums that stay in registers
  for (int x = 0; x < count; x += kBlock) {
    double sums[kBlock] = {};
    for (size_t k = 0; k < weights.size(); ++k) {
      const double *in = tap(k) + x, weight = weights[k];
      for (int i = 0; i < kBlock; ++i) sums[i] += in[i] * weight;
    }
    for (int i = 0; i < kBlock; ++i) out[x + i] = float(sums[i]);
  }
}

KERNEL_INLINE Factors FactorsOf(const MomentRows<float>& means, int x) {
  const float a = means.of[kA][x], b = means.of[kB][x];
  const double varianceA = means.of[kAA][x] - a * a, varianceB = means.of[kBB][x] - b * b;
  const double covariance = means.of[kAB][x] - a * b;
  return {Luminance(a, b, kLuminanceConstant),
          (2 * covariance + kStructureConstant) / (varianceA + varianceB + kStructureConstant)};
}

// Rates the strip at `left` in the rows [begin, end). `recent` points to one row for each weight.
KERNEL void RateColumn(const Windows& windows, std::span<const double> weights, int left, int begin,
                       int end, MomentRows<double>** recent) {
  const int taps = int(weights.size()), margin = (windows.size - taps) / 2;
  const int count = std::min(kStrip, windows.columns - left);
  MomentRows<double, kStrip + kMaxTaps - 1> raw{};
  MomentRows<float> means;
  for (int y = begin; y < end + taps - 1; ++y) {
    const uint8_t* first = &windows.first(left + margin, y + margin);
    const uint8_t* second = &windows.second(left + margin, y + margin);
    LANES for (int x = 0; x < count + taps - 1; ++x) {
      const double a = first[x], b = second[x];
      raw.of[kA][x] = a, raw.of[kB][x] = b;
      raw.of[kAA][x] = a * a, raw.of[kBB][x] = b * b, raw.of[kAB][x] = a * b;
    }

    std::rotate(recent, recent + 1, recent + taps);
    for (int m = 0; m < kMoments; ++m) {
      const auto along = [&](size_t k) { return raw.of[m] + k; };
      Smooth(weights, along, count, recent[taps - 1]->of[m]);
    }
    const int top = y - (taps - 1);
    if (top < begin) continue;
    for (int m = 0; m < kMoments; ++m) {
      const auto down = [&](size_t k) { return recent[k]->of[m]; };
      Smooth(weights, down, count, means.of[m]);
    }
    RateStrip(windows, left, top, [&](int x) { return FactorsOf(means, x); });
  }
}

void NormalSSIMRows(const Windows& windows, int begin, int end) {
  const std::vector<double> weights = MakeGaussianKernel(std::min(windows.size, kMaxTaps));
  std::vector<MomentRows<double>> rows(weights.size());
  std::array<MomentRows<double>*, kMaxTaps> recent;
  std::iota(recent.begin(), recent.begin() + rows.size(), rows.data());
  for (int left = 0; left < windows.columns; left += kStrip)
    RateColumn(windows, weights, left, begin, end, recent.data());
}

}  // namespace
}  // namespace ssim

Status NormalSSIMImpl(const GRImage_struct* first, const GRImage_struct* second,
                      GRImage_struct* map, int32_t windowSize, double& score,
                      SSIMComponents& components) {
  constexpr ssim::Method kNormal{/*needsOddSize=*/true, /*costOfWindow=*/128, ssim::NormalSSIMRows};
  return ssim::MeanIndex(kNormal, first, second, map, windowSize, score, components);
}
