// Finds the points near a place without looking at all of them.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "geometry/points.h"
#include "platform/kernels/numbers.h"

namespace GeometricMatching {

// Points are numbered from 0 as they are added.
class PointGrid {
 public:
  explicit PointGrid(double cellSize) : cellSize_(cellSize) {}

  void Add(PointDouble p) {
    points_.push_back({{Cell(p.y), Cell(p.x)}});
    if (points_.size() <= chains_.size()) return Link(points_.size() - 1);
    chains_.assign(std::max<size_t>(2 * chains_.size(), 16), kNone);
    for (size_t i = 0; i < points_.size(); ++i) Link(i);
  }

  // Visits all within `reach` of `p`, and some that lie a little further, in no order.
  void ForEachNear(PointDouble p, double reach, auto visit) const {
    const int left = Cell(p.x - reach), right = Cell(p.x + reach);
    const int top = Cell(p.y - reach), bottom = Cell(p.y + reach);
    const size_t cells = size_t(right - left + 1) * (bottom - top + 1);
    if (cells > points_.size()) {
      for (size_t i = 0; i < points_.size(); ++i) {
        const auto [row, column] = points_[i].cell;
        if (row >= top && row <= bottom && column >= left && column <= right) visit(i);
      }
      return;
    }
    for (int row = top; row <= bottom; ++row) {
      for (int column = left; column <= right; ++column) {
        const std::pair cell{row, column};
        for (uint32_t i = chains_[ChainOf(cell)]; i != kNone; i = points_[i].next)
          if (points_[i].cell == cell) visit(size_t{i});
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
  struct Entry {
    std::pair<int, int> cell;  // row and column
    uint32_t next = kNone;     // in its chain
  };
  static constexpr uint32_t kNone = UINT32_MAX;

  int Cell(double coordinate) const { return Saturate<int16_t>(coordinate / cellSize_); }
  // The number of chains is a power of 2. Several cells may share a chain.
  size_t ChainOf(std::pair<int, int> cell) const {
    return (cell.first * size_t{0x9E3779B1} + cell.second) & (chains_.size() - 1);
  }
  void Link(size_t number) {
    uint32_t& last = chains_[ChainOf(points_[number].cell)];
    points_[number].next = std::exchange(last, uint32_t(number));
  }

  double cellSize_;
  std::vector<Entry> points_;
  std::vector<uint32_t> chains_;  // the last point of each
};

// Each feature in turn absorbs the later ones that are the `same`. One that is `better` takes its
// place in the list and in the tests that follow. `same` must itself refuse features that lie
// farther apart than `reach`, which only spares it most of them.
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
