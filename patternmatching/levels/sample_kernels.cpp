/*
 * Computes the sums behind sample matching: centred samples, their range and the best shift of one
 * ring against another. The outer functions deal with empty input and padding, so that the kernels
 * can run plain loops without such tests.
 */
#include "patternmatching/levels/sample_kernels.h"

#include <algorithm>
#include <cmath>

#include "platform/kernels/kernel.h"

namespace PatternMatching {
namespace {

KERNEL uint32_t Centre(const uint16_t* values, size_t count, int16_t* centred) {
  uint64_t sum = 0;
  for (size_t i = 0; i < count; ++i) sum += values[i];
  // Rounded down, so {1, 2} becomes {0, 1}. The squares must add up to less than 2^32; with 8-bit
  // values that holds for up to 66051 samples.
  const auto mean = int(sum / count);
  uint32_t squares = 0;
  LANES for (size_t i = 0; i < count; ++i) {
    const auto value = int16_t(values[i] - mean);
    centred[i] = value, squares += uint32_t(value * value);
  }
  return squares;
}

KERNEL uint32_t Range(std::span<const uint16_t> values) {
  uint16_t least = UINT16_MAX, greatest = 0;
  for (const uint16_t value : values)
    least = std::min(least, value), greatest = std::max(greatest, value);
  return greatest - least;
}

// Both rings are padded with zeros to whole vectors.
constexpr int kPaddedRing = 64;
KERNEL void CorrelateRings(const int16_t* twice, const int16_t* ring, int32_t* sums) {
  for (int shift = 0; shift < kRingSize; ++shift) {
    uint32_t sum = 0;
    // From kRingSize on, ring[i] is 0, so nothing beyond one full turn counts.
    LANES_ROLLED for (int i = 0; i < kPaddedRing; ++i) sum += uint32_t(twice[shift + i] * ring[i]);
    sums[shift] = int32_t(sum);
  }
}

}  // namespace

uint32_t CentreSamples(std::span<const uint16_t> values, std::span<int16_t> centred) {
  return values.empty() ? 0 : Centre(values.data(), values.size(), centred.data());
}

uint32_t RangeOfU16(std::span<const uint16_t> values) { return values.empty() ? 0 : Range(values); }

double CenterSamplesU16(std::span<const uint16_t> values, std::span<int16_t> centred) {
  // Equal samples have the sum 0, and the 1 makes their factor 1 instead of infinity.
  return 1 / std::sqrt(std::max(CentreSamples(values, centred), 1u));
}

RingShift BestRingShift(std::span<const int16_t> twice, std::span<const int16_t, kRingSize> ring,
                        std::span<const uint16_t> allowed) {
  int16_t paddedTwice[2 * kPaddedRing] = {}, paddedRing[kPaddedRing] = {};
  // The last entry that counts is 2 * kRingSize - 2, reached at the greatest shift.
  std::copy_n(twice.begin(), 2 * kRingSize - 1, paddedTwice);
  std::ranges::copy(ring, paddedRing);
  int32_t sums[kRingSize];
  CorrelateRings(paddedTwice, paddedRing, sums);
  RingShift best;
  for (int shift = 0; shift < kRingSize; ++shift) {
    // Of equal sums the smallest shift wins.
    if (sums[shift] > best.sum && (allowed.empty() || allowed[shift])) best = {shift, sums[shift]};
  }
  return best;
}

}  // namespace PatternMatching
