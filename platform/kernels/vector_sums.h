// Sums over vectors. The second vector of a product is at least as long as the first.
#pragma once

#include <cstdint>
#include <span>

#include "platform/kernels/kernel.h"

// Exact for every input.
int64_t DotProductI16To64(std::span<const int16_t> a, std::span<const int16_t> b);
int64_t SumI16(std::span<const int16_t> values);

// Exact products, added in double precision in an order that is the same on every processor.
double DotProductF32(std::span<const float> a, std::span<const float> b);

// The sum of term(0) to term(count - 1), added in the order of DotProductF32. For kernels, with a
// term to be inlined.
KERNEL_INLINE double SumInLanes(size_t count, const auto& term) {
  constexpr size_t kLanes = 16;
  double sums[kLanes] = {};
  size_t first = 0;
  for (; first + kLanes <= count; first += kLanes) {
    LANES_ROLLED for (size_t i = 0; i < kLanes; ++i) sums[i] += term(first + i);
  }
  for (size_t i = 0; first + i < count; ++i) sums[i] += term(first + i);
  for (size_t half = kLanes / 2; half > 0; half /= 2) {
    for (size_t i = 0; i < half; ++i) sums[i] += sums[i + half];
  }
  return sums[0];
}
