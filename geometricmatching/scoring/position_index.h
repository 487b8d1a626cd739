// Finds the entries that lie in a box.
#pragma once

#include <numeric>
#include <vector>

#include "frame/parallel.h"
#include "ovra/types.h"
#include "platform/kernels/numbers.h"
#include "platform/services/runtime/large_lists.h"

namespace GeometricMatching {

inline int RoundedIndex(double coordinate) { return Saturate<int>(coordinate + 0.5); }

// An entry has a PointDouble `at`. Entries run row by row and by column; of those on one pixel,
// the last one given comes first. What lies above or below counts to the outer rows.
template <class Entry>
class PositionIndex {
 public:
  // Entries are made of the items of a list, or are these items.
  PositionIndex(const auto& items, int rows, auto entryOf) : rowStarts_(std::max(rows, 1) + 1) {
    // Each part of the loops reads all items and takes those of its rows.
    constexpr size_t kWorkOfAnItem = 80;
    const size_t workOfARow = kWorkOfAnItem * items.size() / Rows();
    const auto forEachOf = [&](int begin, int end, auto visit) {
      for (uint32_t i = 0; i < items.size(); ++i) {
        const Entry entry = entryOf(items[i]);
        const int row = Limited(RoundedIndex(entry.at.y), 0, Rows() - 1);
        if (row >= begin && row < end) visit(row, entry, i);
      }
    };
    ParallelRows(Rows(), workOfARow, [&](int begin, int end) {
      forEachOf(begin, end, [&](int row, const Entry&, uint32_t) { ++rowStarts_[row + 1]; });
    });
    std::partial_sum(rowStarts_.begin(), rowStarts_.end(), rowStarts_.begin());
    columns_ = NewLargeArray<int>(items.size()), entries_ = NewLargeArray<Entry>(items.size());
    ParallelRows(Rows(), workOfARow, [&](int begin, int end) {
      const uint32_t first = rowStarts_[begin];
      std::vector<uint32_t> next(rowStarts_.begin() + begin, rowStarts_.begin() + end);
      std::vector<int64_t> order(rowStarts_[end] - first);  // column, and below it inverted place
      forEachOf(begin, end, [&](int row, const Entry& entry, uint32_t i) {
        order[next[row - begin]++ - first] = int64_t{RoundedIndex(entry.at.x)} << 32 | ~i;
      });
      for (int row = begin; row < end; ++row)
        std::sort(order.begin() + (rowStarts_[row] - first),
                  order.begin() + (rowStarts_[row + 1] - first));
      for (uint32_t i = 0; i < order.size(); ++i) {
        columns_[first + i] = int(order[i] >> 32);
        entries_[first + i] = entryOf(items[~uint32_t(order[i])]);
      }
    });
    FindBlocks();
  }
  PositionIndex(const std::vector<Entry>& entries, int rows)
      : PositionIndex(entries, rows, std::identity()) {}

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
    const int block = Limited(left / kColumnsOfABlock, 0, blocks_ - 1);
    for (int row = top; row < bottom; ++row) {
      const uint32_t* start = &blockStarts_[size_t(row) * blocks_ + block];
      size_t i = start[0];
      const size_t end = rowStarts_[row + 1];
      // Halving without a branch, which could not be foreseen.
      for (size_t count = start[1] - i; count > kFew;) {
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
  static constexpr int kColumnsOfABlock = 16, kMostBlocks = 256;  // only speed depends on them

  int Rows() const { return int(rowStarts_.size()) - 1; }

  void FindBlocks() {
    if (rowStarts_.back() > kFew * Rows()) {  // else the rows stay whole
      int last = 0;
      for (int row = 0; row < Rows(); ++row) {
        if (rowStarts_[row] < rowStarts_[row + 1])
          last = std::max(last, columns_[rowStarts_[row + 1] - 1]);
      }
      blocks_ = std::min(last / kColumnsOfABlock + 1, kMostBlocks);
    }
    blockStarts_ = NewLargeArray<uint32_t>(size_t(Rows()) * blocks_ + 1);
    uint32_t* start = blockStarts_.get();
    for (int row = 0; row < Rows(); ++row) {
      uint32_t i = *start++ = rowStarts_[row];
      for (int block = 1; block < blocks_; ++block) {
        while (i < rowStarts_[row + 1] && columns_[i] < block * kColumnsOfABlock) ++i;
        *start++ = i;
      }
    }
    *start = rowStarts_.back();
  }

  std::vector<uint32_t> rowStarts_;
  int blocks_ = 1;                    // of each row
  LargeArray<uint32_t> blockStarts_;  // row by row, and the end
  LargeArray<int> columns_;
  LargeArray<Entry> entries_;
};

struct DirectedPoint {
  PointDouble at;
  int32_t direction;
};
using EdgePointIndex = PositionIndex<DirectedPoint>;

}  // namespace GeometricMatching
