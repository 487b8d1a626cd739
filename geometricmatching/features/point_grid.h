// Spares a test of each against each the pairs that lie far apart.
#pragma once

#include <algorithm>
#include <array>
#include <set>
#include <vector>

#include "geometry/points.h"
#include "platform/kernels/numbers.h"

namespace GeometricMatching {

// Points are numbered from 0 as they are added.
class PointGrid {
 public:
  explicit PointGrid(double cellSize) : cellSize_(cellSize) {}

  void Add(PointDouble p) { entries_.insert({Cell(p.y), Cell(p.x), int(entries_.size())}); }

  // Visits all within `reach` of `p`, and some that lie a little further.
  void ForEachNear(PointDouble p, double reach, auto visit) const {
    const int left = Cell(p.x - reach), right = Cell(p.x + reach), bottom = Cell(p.y + reach);
    auto entry = entries_.lower_bound({Cell(p.y - reach), left, 0});
    while (entry != entries_.end() && (*entry)[0] <= bottom) {
      const auto [row, column, number] = *entry;
      if (column < left || column > right) {
        entry = entries_.lower_bound({row + (column > right), left, 0});
      } else {
        visit(size_t(number)), ++entry;
      }
    }
  }
  // The same in rising order.
  std::vector<size_t> Near(PointDouble p, double reach) const {
    std::vector<size_t> found;
    ForEachNear(p, reach, [&](size_t number) { found.push_back(number); });
    std::ranges::sort(found);
    return found;
  }

 private:
  int Cell(double coordinate) const { return Saturate<int16_t>(coordinate / cellSize_); }

  double cellSize_;
  std::set<std::array<int, 3>> entries_;  // row, column, number
};

// Each feature in turn absorbs the later ones that are the `same`, which lie within `reach` of it.
// One that is `better` takes its place in the list and in the tests that follow.
template <class Item>
void MergeDuplicates(std::vector<Item>& features, double reach, auto same, auto better) {
  PointGrid grid(2 * reach);
  for (const Item& feature : features) grid.Add(feature.location);
  std::vector<bool> absorbed(features.size());
  const auto successorOf = [&](size_t keeper) {
    for (const size_t other : grid.Near(features[keeper].location, reach)) {
      if (other <= keeper || absorbed[other] || !same(features[keeper], features[other])) continue;
      absorbed[other] = true;
      if (better(features[other], features[keeper])) return other;
    }
    return keeper;
  };
  std::vector<Item> kept;
  for (size_t i = 0; i < features.size(); ++i) {
    if (absorbed[i]) continue;
    size_t keeper = i;
    for (size_t next; (next = successorOf(keeper)) != keeper;) keeper = next;
    kept.push_back(features[keeper]);
  }
  features = std::move(kept);
}

}  // namespace GeometricMatching
