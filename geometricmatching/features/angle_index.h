// Finds segments or features by their direction, whichever way they run.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "geometricmatching/features/angles.h"

namespace GeometricMatching {

template <class Item>
class AngleIndex {
 public:
  struct Entry {
    double key;  // radians in [0, pi); UndirectedRadians makes one
    const Item* item;
  };

  // Equal keys keep their order. Those within `window` of 0 or pi are repeated beyond the other
  // end, so that a search up to that wide to either side need not wrap.
  AngleIndex(std::vector<Entry> entries, double window) : count_(entries.size()) {
    constexpr double kPi = std::numbers::pi;
    std::ranges::stable_sort(entries, {}, &Entry::key);
    for (const Entry& entry : entries)
      if (entry.key >= kPi - window) entries_.push_back({entry.key - kPi, entry.item});
    first_ = entries_.size();
    entries_.insert(entries_.end(), entries.begin(), entries.end());
    for (const Entry& entry : entries)
      if (entry.key < window) entries_.push_back({entry.key + kPi, entry.item});
  }

  // Each item once, by rising key: a part of Padded().
  std::span<const Entry> Base() const { return Padded().subspan(first_, count_); }
  std::span<const Entry> Padded() const { return entries_; }
  // The part of Padded() with low <= key < high.
  std::span<const Entry> Between(double low, double high) const {
    const auto first = std::ranges::lower_bound(entries_, low, {}, &Entry::key);
    return {first, std::ranges::lower_bound(first, entries_.end(), high, {}, &Entry::key)};
  }

 private:
  std::vector<Entry> entries_;
  size_t first_, count_;
};

}  // namespace GeometricMatching
