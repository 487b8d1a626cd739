/*
 * Adds integers in 32-bit sums, block by block, and moves each into a 64-bit total before it can
 * overflow; float products are added in doubles by SumInLanes. The length comes from the first
 * vector alone.
 */
#include "platform/kernels/vector_sums.h"

#include <algorithm>

#include "platform/kernels/kernel.h"

namespace {

// With b cut into its two bytes, the sums of a block fit 32 bits.
KERNEL int64_t DotProduct(const int16_t* a, const int16_t* b, size_t count) {
  // At most, low reaches 256 * 32768 * 255 = 2139095040, just below 2^31, and high 2^30.
  constexpr size_t kBlock = 256;
  int64_t total = 0;
  for (size_t first = 0; first < count; first += kBlock) {
    const size_t end = std::min(count, first + kBlock);
    int32_t high = 0, low = 0;
    for (size_t i = first; i < end; ++i) {
      // The shift keeps the sign and the low byte is never negative: -1 is -1 * 256 + 255.
      high += a[i] * int16_t(b[i] >> 8);
      low += a[i] * int16_t(b[i] & 255);
    }
    total += int64_t{high} * 256 + low;
  }
  return total;
}

KERNEL int64_t Sum(const int16_t* values, size_t count) {
  // A full block of -32768 gives exactly -2^31, the lowest int32_t, so no longer block would do.
  constexpr size_t kBlock = 1 << 16;
  int64_t total = 0;
  for (size_t first = 0; first < count; first += kBlock) {
    const size_t end = std::min(count, first + kBlock);
    int32_t sum = 0;
    for (size_t i = first; i < end; ++i) sum += values[i];
    total += sum;
  }
  return total;
}

KERNEL double DotProduct(const float* a, const float* b, size_t count) {
  return SumInLanes(count, [=](size_t i) { return double{a[i]} * b[i]; });
}

}  // namespace

int64_t DotProductI16To64(std::span<const int16_t> a, std::span<const int16_t> b) {
  return DotProduct(a.data(), b.data(), a.size());
}

int64_t SumI16(std::span<const int16_t> values) { return Sum(values.data(), values.size()); }

double DotProductF32(std::span<const float> a, std::span<const float> b) {
  return DotProduct(a.data(), b.data(), a.size());
}
