// How pixels get into the lanes of a batch and out again.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "frequency/batch.h"
#include "ovra/types.h"
#include "platform/kernels/numbers.h"

namespace Fourier {

template <class T>
constexpr bool kIsReal = !std::is_same_v<T, Complex_struct>;

// Neighbouring pixels in one batch. Real pixels fill the real parts and then the imaginary ones, so
// that a lane transforms two columns at once.
template <class T>
constexpr int kPixelsPerBatch = kIsReal<T> ? 2 * kLanes : kLanes;

// `count` pixels are left in the row; lanes beyond them become 0.
template <class T>
KERNEL_INLINE void LoadPixels(const T* pixels, int count, Batch& batch) {
  T padded[kPixelsPerBatch<T>];
  if (count < kPixelsPerBatch<T>) {
    std::memset(padded, 0, sizeof padded);
    pixels = static_cast<T*>(std::memcpy(padded, pixels, count * sizeof(T)));
  }
  // Every loop takes whole vectors: a wide load from narrower stores would stall.
  if constexpr (kIsReal<T>) {
    LANES_ROLLED for (int i = 0; i < 2 * kLanes; ++i) batch.parts[i] = pixels[i];
  } else {
    const auto* parts = reinterpret_cast<const float*>(pixels);
    double pairs[2 * kLanes];
    LANES_ROLLED for (int i = 0; i < 2 * kLanes; ++i) pairs[i] = parts[i];
    FOR_LANES(lane) batch.Set(lane, {pairs[2 * lane], pairs[2 * lane + 1]});
  }
}

// Frequencies -first, -first - 1, ... of a row of a spectrum.
KERNEL_INLINE void LoadNegativeFrequencies(const Complex_struct* row, int first, int width,
                                           Batch& batch) {
  Complex_struct wrapped[kLanes];
  const Complex_struct* ascending = wrapped;
  if (first > 0 && width - first >= kLanes) {
    ascending = row + (width - first) - (kLanes - 1);
  } else {
    for (int lane = 0; lane < kLanes; ++lane) {
      const int u = first + lane;
      wrapped[kLanes - 1 - lane] = row[u > 0 && u < width ? width - u : 0];
    }
  }
  Batch forward;
  LoadPixels(ascending, kLanes, forward);
  FOR_LANES(lane) batch.Set(lane, forward[kLanes - 1 - lane]);
}

// The nearest integer in the range of T, halves upward; NaN gives the least.
template <class T>
KERNEL_INLINE int32_t Rounded(double value) {
  constexpr double kLeast = kLowest<T>, kMost = kHighest<T>;
  return int32_t(Limited(value, kLeast, kMost) + (0.5 - kLeast)) + int32_t(kLeast);
}

// Stores rule(value) for each lane, but no more than `count` pixels.
template <class T, class Rule>
KERNEL_INLINE void StorePixels(const Batch& batch, Rule rule, T* pixels, int count) {
  T padded[kPixelsPerBatch<T>];
  T* const out = count < kPixelsPerBatch<T> ? padded : pixels;
  Batch values;
  FOR_LANES(lane) values.Set(lane, rule(batch[lane]));
  if constexpr (std::is_integral_v<T>) {
    int32_t rounded[2 * kLanes];
    LANES_ROLLED for (int i = 0; i < 2 * kLanes; ++i) rounded[i] = Rounded<T>(values.parts[i]);
    LANES_ROLLED for (int i = 0; i < 2 * kLanes; ++i) out[i] = T(rounded[i]);
  } else if constexpr (kIsReal<T>) {
    LANES_ROLLED for (int i = 0; i < 2 * kLanes; ++i) out[i] = T(values.parts[i]);
  } else {
    FOR_LANES(lane) out[lane] = {float(values[lane].re), float(values[lane].im)};
  }
  if (out == padded) std::memcpy(pixels, padded, count * sizeof(T));
}

// Lane j of out[i] becomes lane i of in[j]: between the passes, rows and columns change places.
KERNEL_INLINE void Transpose(const Batch* __restrict in, Batch* __restrict out) {
  FOR_LANES(lane) { UNROLLED for (int j = 0; j < kLanes; ++j) out[lane].Set(j, in[j][lane]); }
}

// The same for elements first, first + 1, ... of a transform; its last element pads the tile.
KERNEL_INLINE void TransposeResults(const Batch* data, const int* positions, int first, int length,
                                    Batch* __restrict out) {
  Batch tile[kLanes];
  UNROLLED for (int j = 0; j < kLanes; ++j) {
    tile[j] = data[positions[std::min(first + j, length - 1)]];
  }
  Transpose(tile, out);
}

}  // namespace Fourier
