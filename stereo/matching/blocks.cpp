// The lanes of all loops here are neighbouring columns, so no search runs across a vector.
// Disparities are counted from the largest down: index k stands for maxDisparity - k. Those found
// are in 16ths of a pixel.
#include "stereo/matching/blocks.h"

#include <vector>

#include "frame/parallel.h"
#include "stereo/disparity.h"
#include "stereo/matching/work_rows.h"

namespace Stereo {
namespace {

constexpr int32_t kNoMatch = INT32_MIN;
constexpr int kColumns = 2 * kBlock;  // are searched at once: enough to hide each lane's wait

struct BlockSearch {
  Plane<const uint8_t> left, right;
  int window, minDisparity, count, cap, textureThreshold, uniquenessRatio;
  // In I16 images, small windows and caps have rules of their own: ties go to the least k modulo 8,
  // the uniqueness ratio counts in 256ths, and the largest disparity is a match like any other.
  bool smallRules;

  int maxDisparity() const { return minDisparity + count - 1; }
  int reach() const { return window / 2; }
};

struct RowOfMatches {
  explicit RowOfMatches(int width) : values(width), costs(width), margins(width) {}
  std::vector<int32_t> values, costs, margins;  // the last two count only beside a match
};

// The sums of |pixel - cap| over the windows of one row after another. Without a prefilter the cap
// may be any number.
class Texture {
 public:
  explicit Texture(const BlockSearch& search)
      : search_(search),
        rows_(search.left.width + search.window, kRowCount, 0),
        windowSums_(search.window, search.left.width) {}

  KERNEL void AddRow(int y, int sign) const {
    int32_t *const padded = rows_[kPadded], *const columns = rows_[kColumnSums];
    const int width = search_.left.width, reach = search_.reach(), cap = search_.cap;
    PadRow(search_.left.row(y), width, reach, reach, padded);
    InBlocks(width + 2 * reach, [=](ptrdiff_t x) {
      columns[x] += sign * int32_t(AbsoluteDifference(padded[x], cap) % 256);
    });
  }
  KERNEL void RefuseFlat(int32_t* values) const {
    const int width = search_.left.width, threshold = search_.textureThreshold;
    int32_t* const sums = rows_[kPadded];
    windowSums_(rows_[kColumnSums], sums, width);
    LANES for (int x = 0; x < width; ++x) values[x] = sums[x] < threshold ? kNoMatch : values[x];
  }

 private:
  enum { kPadded, kColumnSums, kRowCount };
  const BlockSearch& search_;
  WorkRows<int32_t> rows_;
  WindowSums<int32_t> windowSums_;
};

// The costs of one row after another. Sum holds every cost and one value more.
template <class Sum>
class BlockCosts {
 public:
  explicit BlockCosts(const BlockSearch& search)
      : search_(search),
        width_(search.left.width),
        beyond_(search.reach() + std::max(0, -search.minDisparity)),
        rows_(search.reach() + width_ + beyond_, kRowCount, 0),
        columns_(width_ + search.window, search.count, 0),
        costs_(width_ + kColumns, search.count, kNoCost),
        windowSums_(search.window, width_) {}

  // Takes in one row and drops another, unless that is negative. The costs follow on request.
  KERNEL void Slide(int entering, int leaving, bool withCosts) const {
    const int reach = search_.reach();
    Sum *const left = rows_[kLeft], *const oldLeft = rows_[kOldLeft];
    Sum *const right = rows_[kRight], *const oldRight = rows_[kOldRight];
    Pad(entering, left, right);
    if (leaving >= 0) Pad(leaving, oldLeft, oldRight);
    for (int k = 0; k < search_.count; ++k) {
      const int disparity = search_.maxDisparity() - k, first = std::max(disparity, 0);
      // What lies before the right image is taken from its column k.
      for (int i = 0; i < reach; ++i) {
        right[i] = right[reach + k];
        oldRight[i] = oldRight[reach + k];
      }
      Sum* const columns = columns_[k];
      InBlocks(width_ - first + 2 * reach, [=](ptrdiff_t i) {
        const ptrdiff_t x = first + i, other = x - disparity;
        columns[i] += AbsoluteDifference(left[x], right[other]) -
                      AbsoluteDifference(oldLeft[x], oldRight[other]);
      });
      if (withCosts) windowSums_(columns, costs_[k] + first, width_ - first);
    }
  }

  KERNEL void Choose(RowOfMatches& row) const {
    for (int first = 0; first < width_; first += kColumns) {
      Winners winners;
      FindBest(first, winners);
      FindOthers(first, winners);
      Refine(first, winners, row);
    }
  }

 private:
  enum { kLeft, kOldLeft, kRight, kOldRight, kRowCount };
  static constexpr Sum kNoCost = kHighest<Sum>;  // of a disparity that is larger than its column

  struct Winners {
    Sum best[kColumns], second[kColumns], index[kColumns];
    Sum rival[kColumns];                      // the least cost that is not next to the best
    Sum larger[kColumns], smaller[kColumns];  // the costs of the disparities next to it
  };

  KERNEL_INLINE void Pad(int y, Sum* left, Sum* right) const {
    PadRow(search_.left.row(y), width_, search_.reach(), search_.reach(), left);
    PadRow(search_.right.row(y), width_, search_.reach(), beyond_, right);
  }

  KERNEL_INLINE void FindBest(int first, Winners& w) const {
    LANES_ROLLED for (int i = 0; i < kColumns; ++i) {
      w.best[i] = w.second[i] = kNoCost;
      w.index[i] = 0;
    }
    const int stride = search_.smallRules ? 8 : 1, count = search_.count;
    for (int start = 0; start < stride; ++start) {
      for (int k = start; k < count; k += stride) {
        const Sum* const costs = costs_[k] + first;
        LANES_ROLLED for (int i = 0; i < kColumns; ++i) {
          const Sum cost = costs[i], best = w.best[i], second = w.second[i], index = w.index[i];
          const Sum loser = std::max(cost, best), winner = std::min(cost, best);
          w.second[i] = std::min(second, loser);
          w.index[i] = winner == best ? index : Sum(k);
          w.best[i] = winner;
        }
      }
    }
  }

  KERNEL_INLINE void FindOthers(int first, Winners& w) const {
    LANES_ROLLED for (int i = 0; i < kColumns; ++i) w.rival[i] = kNoCost;
    for (int k = 0; k < search_.count; ++k) {
      const Sum* const costs = costs_[k] + first;
      LANES_ROLLED for (int i = 0; i < kColumns; ++i) {
        const Sum cost = costs[i], rival = w.rival[i];
        // |k - index| <= 1 in one comparison
        const bool near = std::make_unsigned_t<Sum>(Sum(k + 1) - w.index[i]) <= 2;
        const Sum other = cost | (near ? kNoCost : 0);
        w.rival[i] = std::min(rival, other);
      }
    }
    // At either end of the range the one neighbour stands for both, which leaves no fraction.
    for (int i = 0; i < kColumns; ++i) {
      const int k = w.index[i];
      w.larger[i] = costs_[std::abs(k - 1)][first + i];
      w.smaller[i] = costs_[k + 1 < search_.count ? k + 1 : k - 1][first + i];
    }
  }

  // The quotients of whole numbers are exact enough in double precision to truncate rightly.
  KERNEL_INLINE void Refine(int first, const Winners& w, RowOfMatches& row) const {
    const int largest = search_.maxDisparity(), count = std::min(kColumns, width_ - first);
    const int64_t ratio = search_.uniquenessRatio;
    const bool small = search_.smallRules, mustBeUnique = ratio > 0;
    const double share = double(small ? ratio * 256 / 100 : ratio), whole = small ? 256 : 100;
    int32_t *const values = &row.values[first], *const costs = &row.costs[first];
    int32_t* const margins = &row.margins[first];
    LANES_ROLLED for (int i = 0; i < count; ++i) {
      const int best = w.best[i], second = w.second[i], k = w.index[i], rival = w.rival[i];
      const int larger = w.larger[i], smaller = w.smaller[i];
      const int fall = larger == kNoCost ? 0 : smaller - larger;
      const double rise = 2.0 * (std::max(smaller, larger) - best);
      const int fraction = int(256.0 * fall / std::max(rise, 1.0));
      const bool rivalled =
          mustBeUnique & (rival != kNoCost) & ((rival - best) * whole <= best * share);
      const bool refused = (best == kNoCost) | rivalled | (!small & (k == 0));
      values[i] = refused ? kNoMatch : (256 * (largest - k) + fraction + 15) >> 4;
      costs[i] = best;
      margins[i] = second == kNoCost ? 0 : second - best;
    }
  }

  const BlockSearch& search_;
  int width_, beyond_;
  WorkRows<Sum> rows_, columns_, costs_;
  WindowSums<Sum> windowSums_;
};

// Each right column belongs to its cheapest match. A match is dropped when the owners of the
// columns on both sides of it disagree with it.
class LeftRightCheck {
 public:
  LeftRightCheck(const BlockMatchingOptions_struct& options, int width, int32_t invalid)
      : begin_(std::max(options.minDisparity + options.numberOfDisparities, 0)),
        end_(options.leftRightMaxDifference > 0 ? width + std::min(options.minDisparity, 0) : 0),
        tolerance_(int64_t{kUnitsPerPixel} * options.leftRightMaxDifference),
        invalid_(invalid),
        owners_(width),
        costs_(width) {}

  void Apply(RowOfMatches& row) {
    std::ranges::fill(owners_, invalid_);
    std::ranges::fill(costs_, INT32_MAX);
    for (int x = begin_; x < end_; ++x) {
      const int32_t value = row.values[x], cost = row.costs[x];
      const size_t column = x - ((value + 8) >> 4);
      if (column >= owners_.size() || value == invalid_ || cost >= costs_[column]) continue;
      costs_[column] = cost;
      owners_[column] = value;
    }
    for (int x = begin_; x < end_; ++x) {
      int32_t& value = row.values[x];
      if (Disagrees(x - (value >> 4), value) && Disagrees(x - ((value + 15) >> 4), value))
        value = kNoMatch;
    }
  }

 private:
  // kNoMatch leads to a column outside the image.
  bool Disagrees(size_t column, int64_t value) const {
    return column < owners_.size() && std::abs(owners_[column] - value) > tolerance_ &&
           std::abs(int64_t{owners_[column]} - invalid_) > 1;
  }

  int begin_, end_;
  int64_t tolerance_;
  int32_t invalid_;
  std::vector<int32_t> owners_, costs_;
};

template <class Sum>
void MatchRows(const BlockSearch& search, int begin, int end,
               FunctionRef<void(int, RowOfMatches&)> take) {
  const BlockCosts<Sum> costs(search);
  const Texture texture(search);
  RowOfMatches row(search.left.width);
  // The rows before `begin` only fill the first window.
  for (int y = begin - 2 * search.reach(); y < end; ++y) {
    const int entering = y + search.reach(), leaving = y > begin ? entering - search.window : -1;
    costs.Slide(entering, leaving, /*withCosts=*/y >= begin);
    texture.AddRow(entering, 1);
    if (leaving >= 0) texture.AddRow(leaving, -1);
    if (y < begin) continue;
    costs.Choose(row);
    texture.RefuseFlat(row.values.data());
    take(y, row);
  }
}

template <class T>
Plane<T> AsPlane(std::vector<T>& row) {
  return {row.data(), 0, int(row.size()), 1};
}

}  // namespace

template <class T>
void FindCorrespondenceBM(Plane<const uint8_t> left, Plane<const uint8_t> right,
                          const BlockMatching& method, Plane<T> disparity, Plane<int16_t> margins) {
  const BlockMatchingOptions_struct& options = *method.options;
  const int window = options.windowSize, cap = method.prefilter->prefilterCap;
  const BlockSearch search = {.left = left,
                              .right = right,
                              .window = window,
                              .minDisparity = options.minDisparity,
                              .count = options.numberOfDisparities,
                              .cap = cap,
                              .textureThreshold = method.filter->textureThreshold,
                              .uniquenessRatio = method.filter->uniquenessRatio,
                              .smallRules = cap <= 31 && window <= 21 && std::is_integral_v<T>};
  const int brightest = method.prefilter->prefilterType == OVRA_PREFILTER_NONE ? 255 : 2 * cap;
  const auto match =
      window * window * brightest < UINT16_MAX ? MatchRows<uint16_t> : MatchRows<int32_t>;
  const T invalid = Rounded<T>(options.invalidDisparity);

  const int reach = search.reach();
  ParallelRows(left.height - 2 * reach, size_t(left.width) * search.count, [&](int begin, int end) {
    LeftRightCheck check(options, left.width, Saturate<int32_t>(std::round(double(invalid))));
    match(search, begin + reach, end + reach, [&](int y, RowOfMatches& row) {
      check.Apply(row);
      const auto stored = [invalid](int32_t value) {
        return value == kNoMatch ? invalid : T(value);
      };
      MapPixels(disparity.rows(y, y + 1), stored, AsPlane(row.values));
      if (!margins.empty())
        std::ranges::transform(row.margins, margins.row(y),
                               [](int32_t margin) { return Saturate<int16_t>(margin); });
    });
  });
}

template void FindCorrespondenceBM(Plane<const uint8_t>, Plane<const uint8_t>, const BlockMatching&,
                                   Plane<int16_t>, Plane<int16_t>);
template void FindCorrespondenceBM(Plane<const uint8_t>, Plane<const uint8_t>, const BlockMatching&,
                                   Plane<float>, Plane<int16_t>);

}  // namespace Stereo
