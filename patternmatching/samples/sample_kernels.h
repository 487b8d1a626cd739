// What the sample-based learners and matchers compute on 8-bit grey values.
#pragma once

#include <cstdint>
#include <span>

namespace PatternMatching {

inline constexpr int kRingSize = 60;

// The largest value less the smallest; 0 for none.
uint32_t RangeOfU16(std::span<const uint16_t> values);

// Subtracts the truncated mean. Returns the sum of the centred squares.
uint32_t SubtractMean(std::span<const uint16_t> values, std::span<int16_t> centred);

// The same, but it returns 1 over the norm of the result, or 1 where that is 0.
double CenterSamplesU16(std::span<const uint16_t> values, std::span<int16_t> centred);

struct RingShift {
  int shift = 0;
  int32_t sum = INT32_MIN;
};
// The lowest shift of the largest dot product between `ring` and `twice`, another ring stored twice
// over. Shifts whose entry in `allowed` is 0 are skipped; an empty list allows all.
RingShift BestRingShift(std::span<const int16_t> twice, std::span<const int16_t, kRingSize> ring,
                        std::span<const uint16_t> allowed = {});

// To a multiple of 60 from 240 on, and else of 12; but a result below 36 leaves the count as it is.
constexpr int RoundSampleCount(int count, bool nearest) {
  const int step = count >= 240 ? 60 : 12;
  const int rounded = (count + (nearest ? step / 2 : 0)) / step * step;
  return rounded >= 36 ? rounded : count;
}

}  // namespace PatternMatching
