/*
 * Reduces the pixels of each module of a symbol to one grey level. CellBoundaries says where the
 * cells begin and end, ForEachCell walks through them, and SampleCellGrid fills a grid with the
 * result of one filter. Filters that depend on the order of the pixels share one sort: RankCells
 * computes them together for 32 cells at a time and keeps them in ranked_ for later calls. Levels
 * are stored as their distance from the lowest one.
 */
#include "codes/matrix/sampling/cell_sampler.h"

#include <bit>

namespace {

using Cell = Plane<const uint16_t>;

// Halves go away from zero.
int32_t RoundedMean(int64_t sum, int count) {
  // C++ division cuts towards zero, so half the count is added with the sign of the sum: -7 over 2
  // becomes -8 / 2 = -4.
  return int32_t((sum > 0 ? sum + count / 2 : sum - count / 2) / count);
}

uint16_t Average(Cell cell, int32_t lowest) {
  const int count = cell.width * cell.height;
  // Rounds the true level and not the stored distance, which would round the other way below zero.
  // With a lowest level of -10, the stored 6 and 7 sum to -7, the mean is -4 and the result 6;
  // their own mean of 6.5 would give 7.
  int64_t sum = int64_t{lowest} * count;
  for (int y = 0; y < cell.height; ++y) {
    for (const uint16_t level : cell.line(y)) sum += level;
  }
  return uint16_t(RoundedMean(sum, count) - lowest);
}

Cell CentralWindow(Cell cell) {
  const auto windowOf = [](int size) {
    // By the side of the cell, so that the window lies in its very middle. Of larger cells the
    // central pixel alone counts.
    constexpr int kSizes[] = {1, 1, 2, 1, 2, 3, 2, 3, 4, 5, 4, 5};
    return size < std::ssize(kSizes) ? kSizes[size] : 1;
  };
  const int width = windowOf(cell.width), height = windowOf(cell.height);
  return cell.part((cell.width - width) / 2, (cell.height - height) / 2, width, height);
}

// Cells are sorted side by side, each in a lane of the vectors.
constexpr int kLanes = 32;
using Lanes = std::array<uint16_t, kLanes>;

// Batcher's merge exchange.
KERNEL void SortLanes(Lanes* samples, int count) {
  // Half the power of two that count is rounded up to: 8 for 9 samples, and 0 for one or none,
  // which need no pass.
  const int top = int(std::bit_ceil(unsigned(count))) / 2;
  // Compares samples at a distance d that depends on the count alone and not on the levels, so all
  // lanes take the same steps. Four samples are compared as 0-2 and 1-3, then 0-1 and 2-3, and
  // last 1-2.
  for (int p = top; p > 0; p /= 2) {
    for (int q = top, r = 0, d = p; d > 0; d = q - p, q /= 2, r = p) {
      for (int block = r; block < count - d; block += 2 * p) {
        for (int i = block; i < std::min(block + p, count - d); ++i) {
          uint16_t *const low = samples[i].data(), *const high = samples[i + d].data();
          LANES for (int lane = 0; lane < kLanes; ++lane) {
            const uint16_t a = low[lane], b = high[lane];
            low[lane] = std::min(a, b), high[lane] = std::max(a, b);
          }
        }
      }
    }
  }
}

// Of the first `count` samples of a lane, which are in order.
auto RankedFilters(const Lanes* sorted, int lane, int count) {
  const auto meanOf = [&](int first, int taken) {
    int64_t sum = 0;
    for (int i = first; i < first + taken; ++i) sum += sorted[i][lane];
    return uint16_t(RoundedMean(sum, taken));
  };
  // At least one sample, so that no mean divides by zero. Below 18 samples, the very high and very
  // low averages are just the highest and the lowest level.
  const int half = std::max(count / 2, 1), ninth = std::max(count / 9, 1);
  std::array<uint16_t, OVRA_CELL_FILTER_VERY_LOW_AVERAGE + 1> results{};
  results[OVRA_CELL_FILTER_MEDIAN] = sorted[half - 1][lane];
  results[OVRA_CELL_FILTER_HIGH_AVERAGE] = meanOf(count - half, half);
  results[OVRA_CELL_FILTER_LOW_AVERAGE] = meanOf(0, half);
  results[OVRA_CELL_FILTER_VERY_HIGH_AVERAGE] = meanOf(count - ninth, ninth);
  results[OVRA_CELL_FILTER_VERY_LOW_AVERAGE] = meanOf(0, ninth);
  return results;
}

bool NeedsOrder(int filter) {
  // The central average lies within this range of values but needs no sorting.
  return filter >= OVRA_CELL_FILTER_MEDIAN && filter <= OVRA_CELL_FILTER_VERY_LOW_AVERAGE &&
         filter != OVRA_CELL_FILTER_CENTRAL_AVERAGE;
}

}  // namespace

CellBoundaries CellBoundaries::Uniform(int rows, int columns, int moduleSize) {
  const auto multiples = [&](int count) {
    // One more than there are cells, because each cell ends where the next begins: two cells of 3
    // pixels give 0, 3 and 6.
    std::vector<int> positions(count + 1);
    for (int i = 0; i <= count; ++i) positions[i] = i * moduleSize;
    return positions;
  };
  return {multiples(rows), multiples(columns)};
}

// Calls visit(row, column, pixels). A cell between equal boundaries gets one line of pixels.
template <class Visit>
void CellSampler::ForEachCell(Visit visit) const {
  const auto& [tops, lefts] = boundaries_;
  ForEachModuleInBand(int(tops.size()) - 1, int(lefts.size()) - 1, band_, [&](int row, int column) {
    // A cell that starts at or past the edge is moved back onto the last line. With 40 rows and
    // both boundaries at 40, it gets row 39 and a height of 1.
    const int top = std::min(tops[row], levels_.rows - 1);
    const int left = std::min(lefts[column], levels_.columns - 1);
    visit(row, column,
          levels_.plane().part(left, top, std::max(lefts[column + 1] - left, 1),
                               std::max(tops[row + 1] - top, 1)));
  });
}

void CellSampler::RankCells() {
  std::vector<Lanes> samples;  // the lanes of smaller cells are filled up with the highest level
  Lanes padding;
  // Sorts behind the real samples, so the first counts[lane] entries of a lane are those of its
  // cell. A real sample of this same level does no harm, as the two are equal.
  padding.fill(kHighest<uint16_t>);
  int counts[kLanes], used = 0;
  const auto flush = [&] {
    SortLanes(samples.data(), int(samples.size()));
    for (int lane = 0; lane < used; ++lane)
      ranked_.push_back(RankedFilters(samples.data(), lane, counts[lane]));
    // Emptied and not just reused: the next resize then fills every lane with padding again, and
    // no samples of this batch are left over.
    samples.clear();
    used = 0;
  };
  ForEachCell([&](int, int, Cell cell) {
    const int count = counts[used] = cell.width * cell.height;
    // Grows to the largest cell of the batch. The lanes filled earlier get padding in the new
    // entries.
    if (count > std::ssize(samples)) samples.resize(count, padding);
    Lanes* next = samples.data();
    for (int y = 0; y < cell.height; ++y) {
      for (const uint16_t level : cell.line(y)) (*next++)[used] = level;
    }
    if (++used == kLanes) flush();
  });
  // For the last batch, which may have fewer than 32 cells. With none it does nothing.
  flush();
}

int32_t CellSampler::SampleCellGrid(int filter, LevelGrid& cells) {
  cells.Resize(int(boundaries_.rows.size()) - 1, int(boundaries_.columns.size()) - 1);
  cells.lowest = levels_.lowest, cells.span = levels_.span;
  // A band covers only some of the cells. The others get the stored value that stands for level 0:
  // with a lowest level of -100 that is 100.
  if (band_ != 0) std::ranges::fill(cells.values, uint16_t(-cells.lowest));

  int64_t sum = 0;
  int count = 0;
  const auto sample = [&](auto reduce) {
    ForEachCell([&](int row, int column, Cell cell) {
      sum += (cells.at(row, column) = reduce(cell)) + cells.lowest;
      ++count;
    });
  };
  if (NeedsOrder(filter)) {
    if (ranked_.empty()) RankCells();
    // `count` is still the index of this cell here, as it goes up only after the reduction. This
    // relies on RankCells having walked through the cells in the same order.
    sample([&](Cell) { return ranked_[count][filter]; });
  } else if (filter == OVRA_CELL_FILTER_CENTRAL_AVERAGE) {
    sample([&](Cell cell) { return Average(CentralWindow(cell), cells.lowest); });
  } else {
    sample([&](Cell cell) { return Average(cell, cells.lowest); });
  }
  // The mean true level of the cells that were visited, or 0 if there were none.
  return count > 0 ? int32_t((sum + count / 2) / count) : 0;
}
