#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <utility>
#include <vector>

// Sets of indices that can be joined, each known by its least member.
class DisjointSets {
 public:
  explicit DisjointSets(size_t count = 0) { Reset(count); }

  // Each index on its own.
  void Reset(size_t count) {
    parents_.resize(count);
    std::iota(parents_.begin(), parents_.end(), 0);
  }
  uint32_t Find(size_t i) {
    while (parents_[i] != i) i = parents_[i] = parents_[parents_[i]];
    return uint32_t(i);
  }
  // The two sets as they were, the surviving one first.
  std::pair<uint32_t, uint32_t> Join(size_t a, size_t b) {
    const auto [kept, absorbed] = std::minmax({Find(a), Find(b)});
    parents_[absorbed] = kept;
    return {kept, absorbed};
  }

 private:
  std::vector<uint32_t> parents_;
};
