// The Wichmann-Hill generator. Each randomised fit seeds a state of its own, so that its results
// are the same in every call and on every thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>

struct WichmannHillState {
  uint32_t s0, s1, s2;
};

inline constexpr uint32_t kFitSeed = 32767;

constexpr WichmannHillState SeedWichmannHill(uint32_t seed) {
  const uint32_t s1 = seed * 8191 & 0x3FFF;
  return {seed, s1, s1 * 8191 & 0x3FFF};
}

// In [0, 1).
inline double WichmannHillRandom(WichmannHillState& state) {
  state = {state.s0 * 171 % 30269, state.s1 * 172 % 30307, state.s2 * 170 % 30323};
  const double sum = state.s0 * (1.0 / 30269) + state.s1 * (1.0 / 30307) + state.s2 * (1.0 / 30323);
  return sum - int(sum);
}

// Reorders two lists of one length alike. Each partner is drawn from all positions, which is not
// quite uniform; the results of the fits depend on this very order.
template <class Items, class Indices>
void ShuffleWithWichmannHill(Items&& items, WichmannHillState& state, Indices&& indices) {
  const size_t count = std::size(items);
  for (size_t i = 0; i < count; ++i) {
    const auto partner = size_t(WichmannHillRandom(state) * double(count));
    std::swap(items[i], items[partner]);
    std::swap(indices[i], indices[partner]);
  }
}
