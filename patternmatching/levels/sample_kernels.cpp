#include "patternmatching/levels/sample_kernels.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "platform/kernels/vector_sums.h"

namespace PatternMatching {

// Returns the sum of the centred squares.
static uint32_t Centre(std::span<const uint16_t> values, std::span<int16_t> centred) {
  if (values.empty()) return 0;
  const auto mean = int(std::accumulate(values.begin(), values.end(), uint64_t{0}) / values.size());
  std::ranges::transform(values, centred.begin(),
                         [mean](int value) { return int16_t(value - mean); });
  return uint32_t(DotProductI16To64(centred.first(values.size()), centred));
}

uint32_t RangeOfU16(std::span<const uint16_t> values) {
  if (values.empty()) return 0;
  const auto [least, greatest] = std::ranges::minmax(values);
  return greatest - least;
}

double CenterSamplesU16(std::span<const uint16_t> values, std::span<int16_t> centred) {
  return 1 / std::sqrt(std::max(Centre(values, centred), 1u));
}

uint32_t CenterAndScaleSamplesQ14(std::span<const uint16_t> values, std::span<int16_t> centred,
                                  int16_t* factor) {
  const uint32_t squares = Centre(values, centred);
  const auto scale = int16_t(16384 / std::sqrt(std::max(squares, 1u)));
  if (factor) {
    *factor = scale;
  } else {
    for (int16_t& sample : centred.first(values.size())) sample = int16_t(sample * scale);
  }
  return squares;
}

RingShift BestRingShift(std::span<const int16_t> twice, std::span<const int16_t, kRingSize> ring,
                        std::span<const uint16_t> allowed) {
  RingShift best;
  for (int shift = 0; shift < kRingSize; ++shift) {
    if (!allowed.empty() && !allowed[shift]) continue;
    uint32_t sum = 0;
    for (int i = 0; i < kRingSize; ++i) sum += uint32_t(twice[shift + i] * ring[i]);
    if (int32_t(sum) > best.sum) best = {shift, int32_t(sum)};
  }
  return best;
}

}  // namespace PatternMatching
