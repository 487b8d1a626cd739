// Finds the entries that lie in a box.
#pragma once

#include <numeric>
#include <vector>

#include "frame/parallel.h"
#include "ovra/types.h"
#include "platform/kernels/numbers.h"

namespace GeometricMatching {

inline int RoundedIndex(double coordinate) { return Saturate<int>(coordinate + 0.5); }

// An entry has a PointDouble `at`. Entries run row by row and by column; of those on one pixel,
// the last one given comes first. What lies above or below counts to the outer rows.
template <class Entry>
class PositionIndex {
 public:
  PositionIndex(const std::vector<Entry>& entries, int rows) : rowStarts_(std::max(rows, 1) + 1) {
    const auto rowOf = [&](const Entry& e) { return Limited(RoundedIndex(e.at.y), 0, Rows() - 1); };
    for (const Entry& entry : entries) ++rowStarts_[rowOf(entry)];
    std::partial_sum(rowStarts_.begin(), rowStarts_.end(), rowStarts_.begin());
    std::vector<std::pair<int, int>> order(entries.size());  // column, and negated place
    for (int i = 0; const Entry& entry : entries)
      order[--rowStarts_[rowOf(entry)]] = {RoundedIndex(entry.at.x), -i++};
    columns_.resize(order.size()), entries_.resize(order.size());
    constexpr size_t kWorkOfAnEntry = 200;
    ParallelRows(Rows(), kWorkOfAnEntry * entries.size() / Rows(), [&](int begin, int end) {
      for (int row = begin; row < end; ++row)
        std::sort(order.begin() + rowStarts_[row], order.begin() + rowStarts_[row + 1]);
      for (uint32_t i = rowStarts_[begin]; i < rowStarts_[end]; ++i)
        columns_[i] = order[i].first, entries_[i] = entries[-order[i].second];
    });
  }

  // The pixel of `low` lies inside, the row and the column of `high` outside.
  void ForEachIn(PointDouble low, PointDouble high, auto visit) const {
    const int left = RoundedIndex(low.x), right = RoundedIndex(high.x - 1);
    const int bottom = std::min(RoundedIndex(high.y), Rows());
    const int top = Limited(RoundedIndex(low.y), 0, Rows() - 1);
    if (top >= bottom) return;
    // Almost empty rows are read through, which takes less than a search in each.
    if (rowStarts_[bottom] - rowStarts_[top] <= kFew * (bottom - top)) {
      for (size_t i = rowStarts_[top]; i < rowStarts_[bottom]; ++i)
        if (columns_[i] >= left && columns_[i] <= right) visit(entries_[i]);
      return;
    }
    for (int row = top; row < bottom; ++row) {
      size_t i = rowStarts_[row];
      const size_t end = rowStarts_[row + 1];
      // Halving without a branch, which could not be foreseen.
      for (size_t count = end - i; count > kFew;) {
        const size_t half = count / 2;
        i += columns_[i + half - 1] < left ? half : 0;
        count -= half;
      }
      while (i < end && columns_[i] < left) ++i;
      for (; i < end && columns_[i] <= right; ++i) visit(entries_[i]);
    }
  }

 private:
  static constexpr size_t kFew = 4;  // entries of a row, which are read one by one

  int Rows() const { return int(rowStarts_.size()) - 1; }

  std::vector<uint32_t> rowStarts_;
  std::vector<int> columns_;
  std::vector<Entry> entries_;
};

struct DirectedPoint {
  PointDouble at;
  int32_t direction;
};
using EdgePointIndex = PositionIndex<DirectedPoint>;

}  // namespace GeometricMatching
