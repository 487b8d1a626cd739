// Spares a test of each against each the pairs that lie far apart.
#pragma once

#include <algorithm>
#include <map>
#include <vector>

#include "geometry/points.h"
#include "platform/kernels/numbers.h"

namespace GeometricMatching {

// Points are numbered from 0 as they are added.
class PointGrid {
 public:
  explicit PointGrid(double cellSize) : cellSize_(cellSize) {}

  void Add(PointDouble p) { cells_[{Cell(p.y), Cell(p.x)}].push_back(count_++); }

  // Visits all within `reach` of `p`, and some that lie a little further.
  void ForEachNear(PointDouble p, double reach, auto visit) const {
    const int left = Cell(p.x - reach), right = Cell(p.x + reach), bottom = Cell(p.y + reach);
    auto cell = cells_.lower_bound({Cell(p.y - reach), left});
    while (cell != cells_.end() && cell->first.first <= bottom) {
      const auto [row, column] = cell->first;
      if (column < left || column > right) {
        cell = cells_.lower_bound({row + (column > right), left});
      } else {
        for (const size_t number : cell++->second) visit(number);
      }
    }
  }
  // The same in rising order, less those that are not `wanted`.
  std::vector<size_t> Near(PointDouble p, double reach, auto wanted) const {
    std::vector<size_t> found;
    ForEachNear(p, reach, [&](size_t number) {
      if (wanted(number)) found.push_back(number);
    });
    std::ranges::sort(found);
    return found;
  }
  std::vector<size_t> Near(PointDouble p, double reach) const {
    return Near(p, reach, [](size_t) { return true; });
  }

 private:
  int Cell(double coordinate) const { return Saturate<int16_t>(coordinate / cellSize_); }

  double cellSize_;
  size_t count_ = 0;
  std::map<std::pair<int, int>, std::vector<size_t>> cells_;  // by row and column
};

// Each feature in turn absorbs the later ones that are the `same`, which lie within `reach` of it.
// One that is `better` takes its place in the list and in the tests that follow.
template <class Item>
void MergeDuplicates(std::vector<Item>& features, double reach, auto same, auto better) {
  PointGrid grid(2 * reach);
  for (const Item& feature : features) grid.Add(feature.location);
  std::vector<bool> absorbed(features.size());
  const auto successorOf = [&](size_t keeper) {
    const auto isRepeat = [&](size_t other) {
      return other > keeper && !absorbed[other] && same(features[keeper], features[other]);
    };
    for (const size_t other : grid.Near(features[keeper].location, reach, isRepeat)) {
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
