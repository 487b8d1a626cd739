#include "geometry/solvers/wichmann_hill.h"

#include "platform/kernels/kernel.h"

namespace {

// Leads from one of the generator's three states to each of the next ones at once.
template <uint32_t kMultiplier, uint32_t kModulus>
struct Leaps {
  uint32_t powers[RandomPositions::kBlock];  // of the multiplier

  constexpr Leaps() {
    uint32_t power = 1;
    for (uint32_t& p : powers) p = power = power * kMultiplier % kModulus;
  }
  KERNEL_INLINE int32_t From(uint32_t state, size_t i) const {
    return int32_t(state * powers[i] % kModulus);
  }
};

constexpr Leaps<171, 30269> kLeaps0;
constexpr Leaps<172, 30307> kLeaps1;
constexpr Leaps<170, 30323> kLeaps2;

// With the sums and roundings of WichmannHillRandom.
KERNEL void DrawPositions(WichmannHillState state, double count, int32_t* positions) {
  for (size_t i = 0; i < RandomPositions::kBlock; ++i) {
    const double sum = kLeaps0.From(state.s0, i) * (1.0 / 30269) +
                       kLeaps1.From(state.s1, i) * (1.0 / 30307) +
                       kLeaps2.From(state.s2, i) * (1.0 / 30323);
    positions[i] = int32_t((sum - int32_t(sum)) * count);
  }
}

}  // namespace

void RandomPositions::DrawBlock() {
  constexpr size_t kLast = kBlock - 1;
  DrawPositions(state_, count_, block_);
  state_ = {uint32_t(kLeaps0.From(state_.s0, kLast)), uint32_t(kLeaps1.From(state_.s1, kLast)),
            uint32_t(kLeaps2.From(state_.s2, kLast))};
  next_ = 0;
}
