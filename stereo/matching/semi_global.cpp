// The lanes of the loops here are the disparities of one pixel: index k is minDisparity + k.
#include "stereo/matching/semi_global.h"

#include <vector>

#include "platform/function_ref.h"
#include "stereo/disparity.h"
#include "stereo/matching/window_costs.h"

namespace Stereo {
namespace {

// By value, which std::min is not: so it becomes one instruction.
KERNEL_INLINE Cost Lesser(Cost a, Cost b) { return a < b ? a : b; }

// The costs of a path at its latest pixel, with kHighestCost before the first and behind the last.
struct Path {
  Cost* costs;
  Cost least;
};

// The paths that run along a row, and the three that reach each of its pixels from the row before.
// A step writes to a spare row, and the row that it read becomes the spare: so the memory that is
// written is in the cache already.
class Paths {
 public:
  Paths(const CostLayout& layout, const SGBMOptions_struct& options)
      : columns_(layout.columns),
        count_(layout.count),
        small_(Saturate<int16_t>(options.P1 > 0 ? options.P1 : 2)),
        large_(Saturate<int16_t>(options.P2 > 0 ? options.P2 : std::max(5, small_ + 1))),
        rows_(count_, kSlopes * size_t(columns_) + 4, kHighestCost) {
    size_t row = 1;  // row 0 only guards the next
    spare_ = rows_[row++];
    along_ = {rows_[row++], 0};
    while (across_.size() < kSlopes * size_t(columns_)) across_.push_back({rows_[row++], 0});
  }

  void StartPass() {
    for (Path& path : across_) Start(path);
  }
  // Each diagonal moves on by a column; the one that leaves the image starts anew on its other
  // side.
  void StartRow() {
    shift_ = (shift_ + 1) % columns_;
    Start(Rightwards(0));
    Start(Leftwards(columns_ - 1));
  }
  void StartAlong() { Start(along_); }

  // These add the paths' costs to `sums`, or set them if kFirst.
  template <bool kFirst>
  KERNEL_INLINE void StepAlong(const Cost* costs, Cost* sums) {
    Step<kFirst>(along_, costs, sums);
  }
  KERNEL_INLINE void StepAcross(int x, const Cost* costs, Cost* sums) {
    Step<false>(Rightwards(x), costs, sums);
    Step<false>(across_[2 * columns_ + x], costs, sums);
    Step<false>(Leftwards(x), costs, sums);
  }

 private:
  static constexpr int kSlopes = 3;

  KERNEL_INLINE int InRow(int x) const { return x < columns_ ? x : x - columns_; }
  KERNEL_INLINE Path& Rightwards(int x) { return across_[InRow(x + columns_ - shift_)]; }
  KERNEL_INLINE Path& Leftwards(int x) { return across_[columns_ + InRow(x + shift_)]; }

  void Start(Path& path) const {
    std::fill_n(path.costs, count_, 0);
    path.least = 0;
  }

  template <bool kFirst>
  KERNEL_INLINE void Step(Path& path, const Cost* costs, Cost* sums) {
    const Cost* const before = path.costs;
    Cost* const now = spare_;
    const Cost floor = path.least, jump = Cost(floor + large_), small = small_;
    const ptrdiff_t count = count_ & -16;  // as it is, but now the compiler knows
    Cost least = kHighestCost;
    LANES_ROLLED for (ptrdiff_t k = 0; k < count; ++k) {
      const Cost beside = Cost(Lesser(before[k - 1], before[k + 1]) + small);
      const Cost way = Lesser(Lesser(before[k], jump), beside);
      const Cost cost = Lesser(Cost(costs[k] + way - floor), kHighestCost);
      now[k] = cost;
      least = Lesser(least, cost);
      sums[k] = kFirst ? cost : Lesser(Cost(sums[k] + cost), kHighestCost);
    }
    spare_ = path.costs;
    path = {now, least};
  }

  int columns_, count_, shift_ = 0;
  Cost small_, large_;
  WorkRows<Cost> rows_;
  Cost* spare_;
  Path along_;
  std::vector<Path> across_;
};

// The matches of one row, which are chosen from the right to the left.
class RowMatches {
 public:
  RowMatches(const CostLayout& layout, int width, const SemiGlobalMatching& method)
      : layout_(layout),
        uniqueness_(method.filter->uniquenessRatio < 0 ? 10 : method.filter->uniquenessRatio),
        tolerance_(std::max(method.options->leftRightMaxDifference, 1)),
        ranks_(layout.count),
        values_(width, kDisparityMarker),
        owners_(width) {
    // With five paths, ties go to the least k modulo 8.
    const int stride = method.options->eightPaths > 0 ? 1 : 8;
    for (int start = 0; start < stride; ++start) {
      for (int k = start; k < layout.count; k += stride) {
        ranks_[k] = uint16_t(ranked_.size());
        ranked_.push_back(k);
      }
    }
  }

  void Start() { std::ranges::fill(owners_, Owner{}); }

  KERNEL_INLINE void Choose(int column, const Cost* sums) {
    const ptrdiff_t count = layout_.count & -16;
    Cost least = kHighestCost;
    LANES_ROLLED for (ptrdiff_t k = 0; k < count; ++k) least = Lesser(least, sums[k]);
    const Cost limit = RivalsBelow(least);
    const uint16_t* const ranks = ranks_.data();
    uint16_t rank = UINT16_MAX, rivals = 0;
    LANES_ROLLED for (ptrdiff_t k = 0; k < count; ++k) {
      rank = Lesser(rank, ranks[k] | (sums[k] == least ? 0 : UINT16_MAX));
      rivals += sums[k] < limit;
    }
    const int k = ranked_[rank];
    const bool hasBefore = k > 0, hasAfter = k + 1 < count;
    const int before = sums[k - hasBefore], after = sums[k + hasAfter];
    rivals -= (least < limit) + (hasBefore & (before < limit)) + (hasAfter & (after < limit));
    const int curve = std::max(before + after - 2 * least, 1);
    const int fraction = ((before - after) * kUnitsPerPixel + curve) / (2 * curve);

    const int x = layout_.first + column, disparity = layout_.minDisparity + k;
    values_[x] = kDisparityMarker;
    if (rivals > 0 || x < disparity) return;
    Owner& owner = owners_[x - disparity];
    if (least < owner.cost) owner = {least, disparity};
    const int value = kUnitsPerPixel * disparity + (hasBefore & hasAfter ? fraction : 0);
    // A disparity of exactly 0 counts as no match.
    if (value == 0) owner.disparity = kDisparityMarker;
    if (value != 0) values_[x] = value;
  }

  // Drops the matches that the owners of the right columns on both sides disagree with.
  template <class T>
  void Write(T* disparity) {
    for (int x = layout_.first; x < layout_.first + layout_.columns; ++x) {
      int32_t& value = values_[x];
      if (Disagrees(x, value >> 4) && Disagrees(x, (value + 15) >> 4)) value = kDisparityMarker;
      disparity[x] = T(value);
    }
  }
  void WriteCosts(int16_t* costs) const {
    for (int x = 0; x < int(values_.size()); ++x) {
      const size_t column = x - (values_[x] + 8) / kUnitsPerPixel;
      const bool known = values_[x] != kDisparityMarker && column < owners_.size();
      costs[x] = int16_t(known ? owners_[column].cost : kHighestCost);
    }
  }

 private:
  // The cheapest match of a right column.
  struct Owner {
    int32_t cost = kHighestCost, disparity = kDisparityMarker;
  };

  KERNEL_INLINE Cost RivalsBelow(Cost least) const {
    constexpr int kAll = kHighestCost + 1;
    if (uniqueness_ >= 100) return least > 0 || uniqueness_ > 100 ? kAll : 0;
    return Cost(std::min(DivideRoundingUp(100 * least, 100 - uniqueness_), kAll));
  }
  bool Disagrees(int x, int disparity) const {
    const size_t column = x - disparity;
    return column < owners_.size() &&
           std::abs(owners_[column].disparity - disparity) > tolerance_ &&
           owners_[column].disparity != kDisparityMarker;
  }

  CostLayout layout_;
  int uniqueness_, tolerance_;
  std::vector<uint16_t> ranks_;
  std::vector<int32_t> ranked_, values_;
  std::vector<Owner> owners_;
};

KERNEL void SweepRight(Paths& paths, CostLayout layout, const Cost* costs, Cost* sums) {
  paths.StartRow();
  paths.StartAlong();
  for (int x = 0; x < layout.columns; ++x, costs += layout.count, sums += layout.count) {
    paths.StepAlong</*kFirst=*/true>(costs, sums);
    paths.StepAcross(x, costs, sums);
  }
}

// Completes the sums with one path, or with four if `across`.
KERNEL void SweepLeft(Paths& paths, bool across, CostLayout layout, const Cost* costs, Cost* sums,
                      RowMatches& matches) {
  if (across) paths.StartRow();
  paths.StartAlong();
  matches.Start();
  for (int x = layout.columns - 1; x >= 0; --x) {
    const size_t cell = size_t(x) * layout.count;
    paths.StepAlong</*kFirst=*/false>(costs + cell, sums + cell);
    if (across) paths.StepAcross(x, costs + cell, sums + cell);
    matches.Choose(x, sums + cell);
  }
}

void MatchRows(Plane<const uint8_t> left, Plane<const uint8_t> right, const CostLayout& layout,
               const SemiGlobalMatching& method, FunctionRef<void(int, RowMatches&)> take) {
  const bool twoPasses = method.options->eightPaths > 0;
  const size_t keptRows = twoPasses ? left.height : 1;
  const WorkRows<Cost> costs(layout.cells(), keptRows), sums(layout.cells(), keptRows);
  // The cap is odd and at least 15, whatever the caller's is; disparities depend on that.
  WindowCosts windows(left, right, layout, method.options->windowSize,
                      std::max<int>(method.preFilterCap, 15) | 1);
  Paths paths(layout, *method.options);
  RowMatches matches(layout, left.width, method);
  const auto finish = [&](int y) {
    SweepLeft(paths, twoPasses, layout, costs[y % keptRows], sums[y % keptRows], matches);
    take(y, matches);
  };

  paths.StartPass();
  for (int y = 0; y < left.height; ++y) {
    windows.NextRow(costs[y % keptRows]);
    SweepRight(paths, layout, costs[y % keptRows], sums[y % keptRows]);
    if (!twoPasses) finish(y);
  }
  if (!twoPasses) return;
  paths.StartPass();
  for (int y = left.height - 1; y >= 0; --y) finish(y);
}

}  // namespace

template <class T>
void FindCorrespondenceSGBM(Plane<const uint8_t> left, Plane<const uint8_t> right,
                            const SemiGlobalMatching& method, Plane<T> disparity,
                            Plane<int16_t> matchCosts) {
  const int least = method.options->minDisparity, count = method.options->numberOfDisparities;
  const int first = method.keepLeftBand ? 0 : std::max(least + count, 0);
  const CostLayout layout = {first, left.width + std::min(least, 0) - first, least, count};
  if (layout.columns <= 0) return;
  MatchRows(left, right, layout, method, [&](int y, RowMatches& matches) {
    matches.Write(disparity.row(y));
    if (!matchCosts.empty()) matches.WriteCosts(matchCosts.row(y));
  });
}

template void FindCorrespondenceSGBM(Plane<const uint8_t>, Plane<const uint8_t>,
                                     const SemiGlobalMatching&, Plane<int16_t>, Plane<int16_t>);
template void FindCorrespondenceSGBM(Plane<const uint8_t>, Plane<const uint8_t>,
                                     const SemiGlobalMatching&, Plane<float>, Plane<int16_t>);

}  // namespace Stereo
