/*
 * Scores rows of template values at grid positions and keeps the best. The window is first
 * rearranged so that neighbouring grid positions lie in neighbouring bytes; then bands of lines
 * are worked through in parallel, in strips of kStrip positions. For a strip the pixel pairs,
 * mean, squares and contrast are gathered, the best row is found for each position, and the
 * caller's score runs just for those that pass a cheap bound. The bands' results are merged in the
 * order of the lines, whichever thread ends first.
 */
#include "patternmatching/samples/grid_scan.h"

#include <cmath>
#include <cstring>
#include <memory>

#include "frame/parallel.h"
#include "patternmatching/candidates/pair_products.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching {
namespace {

constexpr int kStrip = 64;  // positions that are scored together

// The window with the columns of each row sorted by their remainder, so that what a point sees
// along a grid line lies side by side.
class SplitWindow {
 public:
  // With a step of 3, a row of 8 pixels becomes 0 3 6, 1 4 7, 2 5 and a gap, so partWidth_ is 3
  // and rowLength_ 9. The extra kStrip bytes let a strip that begins near the end of the last row
  // stay inside the buffer.
  SplitWindow(GreyPlane window, int step)
      : step_(step),
        partWidth_(DivideRoundingUp(window.width, step)),
        rowLength_(std::ptrdiff_t{partWidth_} * step),
        pixels_(rowLength_ * window.height + kStrip) {
    const auto split = [&](int begin, int end) {
      for (int y = begin; y < end; ++y) SplitRow(window.line(y), &pixels_[y * rowLength_]);
    };
    ParallelRows(window.height, 8 * size_t(window.width), split, WorkClass::kMatching);
  }

  // A whole strip can be read from there.
  const uint8_t* At(int x, int y) const {
    return &pixels_[y * rowLength_ + x % step_ * partWidth_ + x / step_];
  }

 private:
  void SplitRow(std::span<const uint8_t> row, uint8_t* parts) const {
    const size_t step = step_;
    if (step == 1) return void(std::ranges::copy(row, parts));
    for (size_t remainder = 0; remainder < step; ++remainder) {
      uint8_t* part = parts + remainder * partWidth_;
      _Pragma("GCC unroll 8") for (size_t x = remainder; x < row.size(); x += step)* part++ =
          row[x];
    }
  }

  int step_, partWidth_;
  std::ptrdiff_t rowLength_;
  std::vector<uint8_t> pixels_;
};

// A row's values two by two; the last of an odd number is paired with 0.
struct PairedRow {
  explicit PairedRow(const GridRow& row) : pairs((row.values.size() + 1) / 2), weight(row.weight) {
    // On a little-endian machine the first value of a pair lands in the low half, as the first
    // pixel does in GatherStrip; the halves must agree.
    std::memcpy(pairs.data(), row.values.data(), row.values.size_bytes());
    for (const int16_t value : row.values) sum += uint32_t(value);
  }

  std::vector<uint32_t> pairs;
  float weight;
  uint32_t sum = 0;
};

struct alignas(64) StripPairs {
  uint32_t of[kStrip];
};

struct alignas(64) Strip {
  uint32_t mean[kStrip], squares[kStrip];
  int32_t contrast[kStrip], dot[kStrip], row[kStrip];
  float weighted[kStrip];
};

// Returns the highest contrast of the strip.
KERNEL int GatherStrip(std::span<const uint8_t* const> sources, int start, StripPairs* pairs,
                       Strip& strip) {
  uint32_t sums[kStrip] = {}, squares[kStrip] = {};
  uint8_t least[kStrip], greatest[kStrip] = {};
  std::fill_n(least, kStrip, 255);
  for (size_t i = 0; i < sources.size(); i += 2, ++pairs) {
    const bool hasSecond = i + 1 < sources.size();
    // Without a second source, b repeats a: the extremes stay true, and `keep` takes the repeated
    // pixel out of the sums.
    const uint8_t *a = sources[i] + start, *b = sources[i + hasSecond] + start;
    const uint8_t keep = hasSecond ? 255 : 0;
    LANES_ROLLED for (int x = 0; x < kStrip; ++x) {
      least[x] = std::min(least[x], std::min(a[x], b[x]));
      greatest[x] = std::max(greatest[x], std::max(a[x], b[x]));
      const uint32_t first = a[x], second = b[x] & keep;
      sums[x] += first + second;
      squares[x] += first * first + second * second;
      pairs->of[x] = first | second << 16;
    }
  }
  const auto count = uint32_t(sources.size());
  const double share = 1.0 / count;
  int highest = 0;
  LANES_ROLLED for (int x = 0; x < kStrip; ++x) {
    // The half makes up for the rounding of 1 / count, which could turn 49 * (1 / 49) into 0. It
    // can't reach the next whole number, for which the sum lacks at least 1.
    const auto mean = uint32_t(int32_t((int32_t(sums[x]) + 0.5) * share));
    strip.mean[x] = mean;
    // The bracket may be negative and wrap, but the total comes out right: greys 10 and 13 have
    // mean 11 and squares 269, and 269 + 11 * (22 - 46) = 5. The lower limit of 1 lets a score
    // divide by the root even on a plain ground.
    strip.squares[x] = std::max(squares[x] + mean * (count * mean - 2 * sums[x]), 1u);
    strip.contrast[x] = greatest[x] - least[x];
    highest = std::max(highest, strip.contrast[x]);
  }
  return highest;
}

// For kVectors vectors of positions from `first` on.
template <int kLanes, int kVectors>
void FitRowsAt(int first, const StripPairs* pairs, std::span<const PairedRow> rows, Strip& strip) {
  using Words = Vector<uint32_t, kLanes>;
  for (int index = 0; index < std::ssize(rows); ++index) {
    const PairedRow& row = rows[index];
    Words sums[kVectors] = {};
    for (size_t i = 0; i < row.pairs.size(); ++i) {
      for (int v = 0; v < kVectors; ++v) {
        Words cells;
        std::memcpy(&cells, pairs[i].of + first + v * kLanes, sizeof cells);
        MultiplyPairs(cells, row.pairs[i]);
        sums[v] += cells;
      }
    }
    uint32_t products[kVectors * kLanes];
    std::memcpy(products, sums, sizeof products);
    const uint32_t rowSum = row.sum;
    const float weight = row.weight;
    LANES_ROLLED for (int lane = 0; lane < kVectors * kLanes; ++lane) {
      const int x = first + lane;
      // The pixels went in uncentred; taking off mean * rowSum afterwards gives the product of the
      // centred ones, modulo 2^32.
      const auto dot = int32_t(products[lane] - strip.mean[x] * rowSum);
      const float weighted = float(dot) * weight;
      // A mask of all ones or none chooses without a branch. Since the test is strict, the earlier
      // of two equal rows stays.
      const int32_t better = weighted > strip.weighted[x] ? -1 : 0;
      strip.weighted[x] = std::max(strip.weighted[x], weighted);
      strip.dot[x] = (dot & better) | (strip.dot[x] & ~better);
      strip.row[x] = (index & better) | (strip.row[x] & ~better);
    }
  }
}

void FitRows(int count, const StripPairs* pairs, std::span<const PairedRow> rows, Strip& strip) {
  std::fill_n(strip.weighted, kStrip, kBottom<float>);
  const auto fit = [&]<int kLanes>() {
    if (count <= kLanes) return FitRowsAt<kLanes, 1>(0, pairs, rows, strip);
    // The last block may run past `count`, yet not past the strip, as long as 4 * kLanes divides
    // kStrip.
    for (int first = 0; first < count; first += 4 * kLanes)
      FitRowsAt<kLanes, 4>(first, pairs, rows, strip);
  };
  WithWidestPairProducts(fit, count);
}

// Marks the positions that have the contrast and may score `cut` or more; false if there are none.
KERNEL bool MarkPromising(const Strip& strip, int leastContrast, double cut, int32_t* marks) {
  constexpr float kSlack = 0.999f;  // for the rounding of floats; scores decide in the end
  const float bound = cut < 0 ? kBottom<float> : float(cut * cut) * kSlack;
  int32_t any = 0;
  LANES_ROLLED for (int x = 0; x < kStrip; ++x) {
    const float weighted = strip.weighted[x];
    // Cutting off at INT32_MAX lowers the bound, so it can let a position through but not lose
    // one.
    const auto squares = float(int32_t(std::min<uint32_t>(strip.squares[x], INT32_MAX)));
    // Compares squares to spare the root and the division, and keeps the sign of `weighted`. With
    // cut = 0.5 and squares = 100, a weighted value of 5 passes: 25 >= 24.975.
    marks[x] =
        (strip.contrast[x] >= leastContrast) & (weighted * std::abs(weighted) >= bound * squares);
    any |= marks[x];
  }
  return any;
}

// For one thread.
class LineScanner {
 public:
  LineScanner(const GridScan& scan, const SplitWindow& window, std::span<const PairedRow> rows)
      : scan_(scan),
        window_(window),
        rows_(rows),
        sources_(scan.points.size()),
        pairs_(rows[0].pairs.size()) {}

  void Scan(const GridLine& line, BestCandidates& best) {
    if (line.first > line.last) return;
    // Each source starts at the pixel its point sees from line.first; one byte further is one grid
    // step further.
    std::ranges::transform(scan_.points, sources_.begin(), [&](Point_struct point) {
      return window_.At(line.first + point.x, line.y + point.y);
    });
    const int count = (line.last - line.first) / scan_.step + 1;
    for (int start = 0; start < count; start += kStrip) {
      const int contrast = GatherStrip(sources_, start, pairs_.data(), strip_);
      if (contrast < scan_.leastContrast) continue;
      const int length = std::min(kStrip, count - start);
      // All rows fit a plain ground alike, so the first one stands.
      FitRows(length, pairs_.data(), contrast > 0 ? rows_ : rows_.first(1), strip_);
      Offer(line.first + start * scan_.step, line.y, length, best);
    }
  }

 private:
  void Offer(int left, int y, int length, BestCandidates& best) const {
    int32_t marks[kStrip];
    if (!MarkPromising(strip_, scan_.leastContrast, best.cut(), marks)) return;
    // Marks past `length` belong to positions beyond the line's end.
    for (int i = 0; i < length; ++i) {
      if (!marks[i]) continue;
      const GridFit fit{scan_.rows[strip_.row[i]], strip_.dot[i], strip_.squares[i]};
      best.Insert({float(left + i * scan_.step), float(y), scan_.score(fit), fit.row.angle});
    }
  }

  const GridScan& scan_;
  const SplitWindow& window_;
  std::span<const PairedRow> rows_;
  std::vector<const uint8_t*> sources_;
  std::vector<StripPairs> pairs_;
  Strip strip_{};
};

bool NeedsLast(int first, int last, int step) {
  // With a step of 5, a rest of 3 or 4 asks for the last position; with a step of 1 there is no
  // rest.
  return first <= last && (last - first) % step >= step - step / 2;
}

}  // namespace

std::vector<int> GridSteps(int first, int last, int step) {
  std::vector<int> steps;
  for (int at = first; at <= last; at += step) steps.push_back(at);
  if (NeedsLast(first, last, step)) steps.push_back(last);
  return steps;
}

std::vector<GridLine> GridLines(Point_struct last, Point_struct step,
                                FunctionRef<GridLine(GridLine)> narrowed) {
  std::vector<GridLine> lines;
  for (const int y : GridSteps(0, last.y, step.y)) {
    const GridLine line = narrowed({y, 0, last.x});
    lines.push_back(line);
    // The last column is off the step, so it needs a line of its own with a single position.
    if (NeedsLast(line.first, line.last, step.x)) lines.push_back({y, line.last, line.last});
  }
  return lines;
}

Candidates ScanGrid(const GridScan& scan, std::span<const GridLine> lines, size_t capacity) {
  // LineScanner reads rows[0] and GatherStrip divides by the number of points, so neither may be
  // empty.
  if (lines.empty() || scan.rows.empty() || scan.points.empty()) return {};
  const SplitWindow window(scan.window, scan.step);
  const std::vector<PairedRow> rows(scan.rows.begin(), scan.rows.end());
  std::vector<Candidates> bands(lines.size());
  const auto scanBand = [&](int begin, int end) {
    LineScanner scanner(scan, window, rows);
    // A band keeps a full `capacity`, as all of the best may lie in it.
    BestCandidates best(capacity, scan.ties);
    for (int i = begin; i < end; ++i) scanner.Scan(lines[i], best);
    // Bands begin at different lines, so threads write to different slots.
    bands[begin] = std::move(best).Take();
  };
  const size_t work = scan.points.size() * (rows.size() / 4 + 2) * scan.window.width / scan.step;
  ParallelRows(int(lines.size()), work, scanBand, WorkClass::kMatching);
  BestCandidates best(capacity, scan.ties);
  for (const Candidates& band : bands) best.Insert(band);
  return std::move(best).Take();
}

}  // namespace PatternMatching
