/*
 * Centres grey values and finds the shift at which two rings correlate best. BestRingShift has
 * CorrelateRings compute the sums of all shifts side by side, one in each vector lane, then rules
 * out the padding and the forbidden shifts before it looks for the maximum. The public functions
 * deal with empty input, which the kernels below them do not expect.
 */
#include "patternmatching/samples/sample_kernels.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "patternmatching/candidates/pair_products.h"
#include "platform/kernels/kernel.h"

namespace PatternMatching {
namespace {

// Needs at least one value, as it divides by the count. The mean is rounded down: 0 and 3 have the
// mean 1 and become -1 and 2, with 5 as the sum of squares.
KERNEL uint32_t Centre(const uint16_t* values, size_t count, int16_t* centred) {
  uint64_t sum = 0;
  for (size_t i = 0; i < count; ++i) sum += values[i];
  const auto mean = int(sum / count);
  uint32_t squares = 0;
  LANES for (size_t i = 0; i < count; ++i) {
    const auto value = int16_t(values[i] - mean);
    centred[i] = value;
    squares += uint32_t(value * value);
  }
  return squares;
}

KERNEL uint32_t Range(std::span<const uint16_t> values) {
  uint16_t least = UINT16_MAX, greatest = 0;
  for (const uint16_t value : values)
    least = std::min(least, value), greatest = std::max(greatest, value);
  return greatest - least;
}

// The sums of lanes 60 to 63 mean nothing, and BestRingShift overwrites them.
constexpr int kPaddedRing = 64;  // whole vectors of shifts

// A shift lies in each lane.
template <int kLanes>
void CorrelateRings(const int16_t* twice, const int16_t* ring, int32_t* sums) {
  // Each cell holds two neighbouring values, so one multiplication serves two ring points. Shifts
  // below 60 reach cell 58 + 59 = 117 at most; the zeros at the end let the padding lanes read
  // within the array.
  uint32_t pairs[2 * kPaddedRing] = {};
  for (int i = 0; i < 2 * kRingSize - 1; ++i)
    pairs[i] = uint16_t(twice[i]) | uint32_t{uint16_t(twice[i + 1])} << 16;
  Vector<uint32_t, kLanes> totals[kPaddedRing / kLanes] = {}, cells;
  for (int i = 0; i < kRingSize; i += 2) {
    uint32_t weights;
    std::memcpy(&weights, ring + i, sizeof weights);
    for (int v = 0; v < kPaddedRing / kLanes; ++v) {
      std::memcpy(&cells, pairs + i + v * kLanes, sizeof cells);
      MultiplyPairs(cells, weights);
      totals[v] += cells;
    }
  }
  std::memcpy(sums, totals, sizeof totals);
}

}  // namespace

uint32_t SubtractMean(std::span<const uint16_t> values, std::span<int16_t> centred) {
  return values.empty() ? 0 : Centre(values.data(), values.size(), centred.data());
}

uint32_t RangeOfU16(std::span<const uint16_t> values) { return values.empty() ? 0 : Range(values); }

double CenterSamplesU16(std::span<const uint16_t> values, std::span<int16_t> centred) {
  return 1 / std::sqrt(std::max(SubtractMean(values, centred), 1u));
}

RingShift BestRingShift(std::span<const int16_t> twice, std::span<const int16_t, kRingSize> ring,
                        std::span<const uint16_t> allowed) {
  RingShift best;
  const auto correlate = [&]<int kLanes>() {
    int32_t sums[kPaddedRing], largest = INT32_MIN;
    CorrelateRings<kLanes>(twice.data(), ring.data(), sums);
    std::fill(sums + kRingSize, sums + kPaddedRing, INT32_MIN);
    // Takes at most 60 flags. If none is set, the result is shift 0 with a sum of INT32_MIN.
    for (size_t i = 0; i < allowed.size(); ++i) sums[i] = allowed[i] ? sums[i] : INT32_MIN;
    for (const int32_t sum : sums) largest = std::max(largest, sum);
    best = {int(std::ranges::find(sums, largest) - sums), largest};
  };
  WithWidestPairProducts(correlate, kRingSize);
  return best;
}

}  // namespace PatternMatching
