/*
 * Finds where a learnt pattern fits a window when it may be shifted but not turned. A scan of a
 * coarse grid with the region samples alone yields candidates; around each one, a cell of whole
 * positions is then scored with all samples and its best one kept. The survivors are sorted,
 * thinned where they lie close together and refined by phase before they become records in the
 * coordinates of the search's origin. Each cell overwrites the greys gathered for the one before.
 */
#include "geometry/points.h"
#include "patternmatching/candidates/thinning.h"
#include "patternmatching/samples/first/search/search.h"
#include "patternmatching/samples/grid_scan.h"
#include "platform/host/settings.h"
#include "platform/kernels/numbers.h"
#include "platform/kernels/vector_sums.h"

namespace PatternMatching::First {
namespace {

constexpr int kCellSide = 8, kCellLanes = kCellSide * kCellSide;
// The lanes of a cell lie in rows of kCellSide, so a grid window wider or higher than that would
// run past the arrays of SumCell.
static_assert(kLargestUniformWindow <= kCellSide);

// What one sample sees from each position of a cell.
struct alignas(64) CellGreys {
  uint8_t at[kCellLanes];
};

struct CellSums {
  int32_t sum[kCellLanes], squares[kCellLanes], dot[kCellLanes];
  uint8_t contrast[kCellLanes];
};

KERNEL CellSums SumCell(const CellGreys* greys, std::span<const int16_t> values) {
  CellSums sums{};
  uint8_t least[kCellLanes], greatest[kCellLanes] = {};
  std::fill_n(least, kCellLanes, 255);
  for (const int16_t value : values) {
    LANES_ROLLED for (int i = 0; i < kCellLanes; ++i) {
      const uint8_t grey = greys->at[i];
      least[i] = std::min(least[i], grey);
      greatest[i] = std::max(greatest[i], grey);
      sums.sum[i] += grey;
      sums.squares[i] += uint16_t(grey * grey);
      // The sum may wrap, which is defined for uint32_t: BestOfCell subtracts the mean's share and
      // cuts to 32 bits, so the result is right whenever the centred product itself fits.
      sums.dot[i] = int32_t(uint32_t(sums.dot[i]) + uint32_t(int16_t{grey} * value));
    }
    ++greys;
  }
  for (int i = 0; i < kCellLanes; ++i) sums.contrast[i] = uint8_t(greatest[i] - least[i]);
  return sums;
}

class ShiftMatcher {
 public:
  // The initialisers build on one another in the order in which the members are declared: grid_
  // reads set_, all_ reads grid_, and valueSum_ and greys_ read all_. A least contrast of 0 stands
  // for 10.
  explicit ShiftMatcher(const SampledSearch& search)
      : search_(search),
        set_(search.learnt.shift),
        grid_(set_.windows[0]),
        last_{search.window.width - search.learnt.width,
              search.window.height - search.learnt.height},
        leastContrast_(search.setup.leastContrast ? int(search.setup.leastContrast) : 10),
        all_{std::span(set_.values).first(grid_.lastSample + 1 + set_.edgeCount),
             set_.sumOfSquares},
        valueSum_(SumI16(all_.values)),
        greys_(all_.values.size()) {
    ThrowUnless(last_.x >= 0 && last_.y >= 0, kSizesDiffer);
  }

  Matches Run() {
    Candidates found;
    for (const Candidate& coarse : ScanCoarsely()) {
      if (const Candidate best = BestOfCell(coarse); best.score >= 0) found.push_back(best);
    }
    SortByScore(found);
    RemoveCloseMatches(found, kLeastSquaredDistance, search_.requested);
    search_.KeepReported(found, all_.sumOfSquares);
    Matches matches;
    for (const Candidate& candidate : found) matches.push_back(Report(candidate));
    return matches;
  }

 private:
  size_t CoarseCount() const {
    constexpr size_t kForOneMatch = 75;
    const size_t budget = search_.Budget(200), requested = search_.requested;
    if (ReadSetting("UseLumeno50PMShift")) return std::clamp<size_t>(2 * requested, 20, budget);
    return requested == 1 ? kForOneMatch : budget;
  }

  Candidates ScanCoarsely() const {
    if (last_.x == 0 && last_.y == 0) return {Candidate{}};
    // With a single row the weight can't change which row wins; it sets the upper bound by which
    // the scan drops positions unscored. Too small a weight would lose good ones.
    constexpr float kAboveAnyFactor = 2 * 16384;
    const size_t count = grid_.lastSample + 1;
    const SampleValues region{std::span(set_.regionValues).first(count), grid_.sumOfSquares};
    const GridRow row{region.values, kAboveAnyFactor, 0};
    const auto score = [&](const GridFit& fit) {
      return double(region.ScoreOf(fit.dot, fit.squares));
    };
    return ScanGrid({search_.window,
                     std::span(set_.points).first(count),
                     {&row, 1},
                     grid_.width,
                     leastContrast_,
                     score},
                    GridLines(last_, {grid_.width, grid_.height}), CoarseCount());
  }

  void GatherCell(int left, int top, int columns, int rows) {
    // Eight bytes from `left` on must be positions that exist. With last_.x = 60 and left = 56
    // just 5 columns do, so lanes 5 to 7 repeat column 4. Rows past `rows` keep old greys;
    // BestOfCell reads neither.
    const bool hasRoom = left + kCellSide - 1 <= last_.x;
    const GreyPlane window = search_.window;
    for (size_t i = 0; i < greys_.size(); ++i) {
      const uint8_t* from = &window(left + set_.points[i].x, top + set_.points[i].y);
      uint8_t* to = greys_[i].at;
      for (int row = 0; row < rows; ++row, from += window.step, to += kCellSide) {
        if (hasRoom) {
          std::memcpy(to, from, kCellSide);
        } else {
          for (int x = 0; x < kCellSide; ++x) to[x] = from[std::min(x, columns - 1)];
        }
      }
    }
  }

  // With all samples. The score is negative if no position will do.
  Candidate BestOfCell(const Candidate& coarse) {
    const int left = std::max(int(coarse.x) - grid_.width / 2, 0);
    const int top = std::max(int(coarse.y) - grid_.height / 2, 0);
    const int columns = std::min(grid_.width, last_.x + 1 - left);
    const int rows = std::min(grid_.height, last_.y + 1 - top);
    GatherCell(left, top, columns, rows);
    const CellSums sums = SumCell(greys_.data(), all_.values);
    const int count = int(greys_.size());
    Candidate best{.score = -1};
    for (int y = 0; y < rows; ++y) {
      for (int x = 0, i = y * kCellSide; x < columns; ++x, ++i) {
        if (sums.contrast[i] < leastContrast_) continue;
        // Truncation is no loss, as both corrections hold for any mean. Greys 10, 20 and 31 have
        // sum 61, mean 20 and squares 1461; 1461 + 20 * (60 - 122) = 221, which is 100 + 0 + 121.
        const int mean = sums.sum[i] / count;
        const double score =
            all_.ScoreOf(int32_t(sums.dot[i] - mean * valueSum_),
                         sums.squares[i] + mean * (count * mean - 2 * sums.sum[i]));
        if (score > best.score) best = {float(left + x), float(top + y), score};
      }
    }
    return best;
  }

  // A whole position stays if it is one of the last, or if the phase leads too far.
  PointDouble Refined(PointDouble at) const {
    constexpr double kFarthest = 3;
    if (at.x < 0 || at.y < 0 || at.x >= last_.x || at.y >= last_.y) return at;
    const PhaseTables& phase = set_.refinement;
    const PointDouble shift = phase.window.ShiftOf(
        search_.window.part(int(at.x), int(at.y), phase.window.width, phase.window.height),
        phase.frequency, phase.tables, phase.reference);
    // Written as a negation so that a shift that is not a number also leaves the position as it
    // is.
    if (!(std::abs(shift.x) <= kFarthest && std::abs(shift.y) <= kFarthest)) return at;
    return {std::min<double>(at.x + shift.x, last_.x), std::min<double>(at.y + shift.y, last_.y)};
  }

  PatternMatchRecord Report(const Candidate& found) const {
    const PointDouble rough = Refined({found.x, found.y});
    // The first phase step runs even without subpixel and can move the match by whole pixels; the
    // second starts afresh from the rounded position.
    const PointDouble whole{std::round(rough.x), std::round(rough.y)};
    const PointFloat at = ToFloat(search_.setup.subpixel ? Refined(whole) : whole);
    const auto [left, top] = search_.origin;
    const int width = search_.learnt.width, height = search_.learnt.height;
    return MatchAt({float(left + width / 2) + at.x, float(top + height / 2) + at.y},
                   ToFloat({left + (width - 1) * 0.5 + at.x, top + (height - 1) * 0.5 + at.y}), 0,
                   found.score, width, height);
  }

  const SampledSearch& search_;
  const ShiftSampleSet& set_;
  const SampleWindowRecord& grid_;
  Point_struct last_;  // position
  int leastContrast_;
  SampleValues all_;
  int64_t valueSum_;
  std::vector<CellGreys> greys_;
};

}  // namespace

Matches MatchShiftInvariant(const SampledSearch& search) {
  // Checked before the matcher exists, since its constructor already reads the learnt shift
  // samples.
  ThrowUnless(Learns(search.learnt.learnMode, kShiftBit), kShiftNotLearned);
  return ShiftMatcher(search).Run();
}

}  // namespace PatternMatching::First
