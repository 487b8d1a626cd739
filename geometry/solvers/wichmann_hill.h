// The Wichmann-Hill generator. Each randomised fit seeds a state of its own, so that its results
// are the same in every call and on every thread.
#pragma once

#include <cstddef>
#include <cstdint>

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

// Positions in a list of `count`, each from one draw of the generator. Vector code makes many at
// once, in a fraction of the time.
class RandomPositions {
 public:
  static constexpr size_t kBlock = 32;

  RandomPositions(uint32_t seed, size_t count)
      : state_(SeedWichmannHill(seed)), count_(double(count)) {}

  size_t Next() {
    if (next_ == kBlock) DrawBlock();
    return block_[next_++];
  }

 private:
  void DrawBlock();

  WichmannHillState state_;
  double count_;
  size_t next_ = kBlock;
  int32_t block_[kBlock];
};
