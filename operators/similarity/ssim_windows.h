// What both similarity indices share: the checks, the map, and the mean over all windows.
#pragma once

#include <algorithm>

#include "operators/similarity/ssim.h"
#include "platform/kernels/kernel.h"

namespace ssim {

inline constexpr double kLuminanceConstant = 6.5025;  // (0.01 x 255)^2
inline constexpr int kStrip = 128;                    // windows of a row that are rated together

struct Factors {
  double luminance, structure;
};

struct Sums {
  double index = 0, luminance = 0, structure = 0;

  KERNEL_INLINE void operator+=(const Sums& other) {
    index += other.index, luminance += other.luminance, structure += other.structure;
  }
};

// The windows of one call. Window (x, y) has its upper left corner on pixel (x, y).
struct Windows {
  Plane<const uint8_t> first, second;
  int size, columns;
  Plane<float> map;  // by window; without pixels when no map is wanted
  Sums* rowSums;     // by row of windows, 0 at the start
};

struct Method {
  bool needsOddSize;
  size_t costOfWindow;  // as for ParallelRows
  // Rates the rows [begin, end) of windows. Other bands may be rated at the same time.
  void (*rateRows)(const Windows& windows, int begin, int end);
};

// The body of both engines in ssim.h.
Status MeanIndex(const Method& method, const GRImage_struct* first, const GRImage_struct* second,
                 GRImage_struct* map, int32_t windowSize, double& score,
                 SSIMComponents& components);

// In an order that is the same for every vector width.
KERNEL_INLINE double SumOfStrip(const double* values) {
  constexpr int kLanes = 8;
  double sums[kLanes] = {};
  for (int x = 0; x < kStrip; x += kLanes) {
    for (int i = 0; i < kLanes; ++i) sums[i] += values[x + i];
  }
  return ((sums[0] + sums[4]) + (sums[2] + sums[6])) + ((sums[1] + sums[5]) + (sums[3] + sums[7]));
}

// Enters the strip that starts at window (left, y) into the map and the sums of its row.
// factorsOf(i) rates window (left + i, y).
template <class FactorsOf>
KERNEL_INLINE void RateStrip(const Windows& windows, int left, int y, FactorsOf factorsOf) {
  const int count = std::min(kStrip, windows.columns - left);
  alignas(64) double index[kStrip], luminance[kStrip], structure[kStrip];
  for (int i = 0; i < count; ++i) {
    const Factors factors = factorsOf(i);
    luminance[i] = factors.luminance;
    structure[i] = factors.structure;
    index[i] = factors.luminance * factors.structure;
  }
  for (int i = count; i < kStrip; ++i) index[i] = luminance[i] = structure[i] = 0;
  windows.rowSums[y] += {SumOfStrip(index), SumOfStrip(luminance), SumOfStrip(structure)};
  if (!windows.map.first) return;
  float* const out = &windows.map(left, y);
  for (int i = 0; i < count; ++i) out[i] = float(index[i]);
}

KERNEL_INLINE double Luminance(double a, double b, double constant) {
  return (2 * a * b + constant) / (a * a + b * b + constant);
}

}  // namespace ssim
