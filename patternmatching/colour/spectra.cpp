/*
 * Pixels are turned into colour bins once and then counted by windows, and the counts become
 * spectra of shares that can be smoothed and compared. BinnedRegion works out bins in runs when
 * Row first needs them, and Count tallies them on a grid of rows and columns. SlidingWindow refers
 * to such a region, which must outlive it, and brings its last counts up to date after a small
 * move. ColorSpectrum::Of divides counts by their total. The index sort stands apart and shares no
 * state with the rest.
 */
#include "patternmatching/colour/spectra.h"

#include <numeric>

#include "geometry/sampling/projective_warp.h"
#include "platform/services/regions/rectangles.h"

namespace PatternMatching::Colour {
namespace {

constexpr int kRun = 128;  // pixels that are binned together

// Writes the x of an edge that leads down, on the rows from `firstRow` that it crosses. One that
// crosses a single row gives it `single`.
void ScanEdge(PointDouble from, PointDouble to, double single, int firstRow, double top,
              std::span<double> sides) {
  // A row on the upper end is left to the edge that ends there, unless it is the polygon's top: an
  // edge from y 2 to 5.5 writes rows 3 to 5, or 2 to 5 at the top. The caller skips level edges,
  // so the slope never divides by 0.
  const int start = from.y == top ? firstRow : int(from.y) + 1, end = int(to.y);
  const double slope = (to.x - from.x) / (to.y - from.y);
  for (int y = std::max(start, firstRow); y <= end && y - firstRow < std::ssize(sides); ++y)
    sides[y - firstRow] = start == end ? single : from.x + (y - from.y) * slope;
}

// For a closed convex polygon that runs clockwise on the screen, at no negative coordinates.
PolygonRows ScanConvert(std::span<const PointDouble> polygon) {
  if (polygon.empty()) return {};
  const auto [top, bottom] = std::ranges::minmax(polygon, {}, &PointDouble::y);
  PolygonRows rows{int(std::ceil(top.y)), {}};
  std::vector<double> left(std::max(int(bottom.y) + 1 - rows.firstRow, 0)), right(left);
  for (size_t i = 1; i < polygon.size(); ++i) {
    const PointDouble a = polygon[i - 1], b = polygon[i];
    // With y growing downward, a clockwise outline goes down on its right and up on its left.
    // ScanEdge needs the upper end first, hence the swapped ends for the left.
    if (b.y > a.y) ScanEdge(a, b, b.x, rows.firstRow, top.y, right);
    if (b.y < a.y) ScanEdge(b, a, b.x, rows.firstRow, top.y, left);
  }
  // Half-open: sides at 2.7 and 5.2 give {2, 6}, the pixels 2 to 5.
  for (size_t i = 0; i < left.size(); ++i) rows.spans.push_back({int(left[i]), int(right[i]) + 1});
  return rows;
}

// Both ends lie inside.
void QuickSort(std::span<const float> keys, std::span<int> order, int low, int high) {
  // Eight or more places are partitioned; fewer go to the exchanges at the end. This limit and the
  // choice of pivot both affect the order of equal keys.
  constexpr int kShortest = 7;
  const auto key = [&](int place) { return keys[order[place]]; };
  const auto arrange = [&](int first, int second) {
    if (key(first) > key(second)) std::swap(order[first], order[second]);
  };
  while (high - low >= kShortest) {
    std::swap(order[(low + high) / 2], order[low + 1]);
    arrange(low + 1, high);
    arrange(low, high);
    // Now the median of three lies at `low` as the pivot, with a key no greater at `low + 1` and
    // one no smaller at `high`. Those two stop the scans below, which check no bounds.
    arrange(low + 1, low);
    int i = low + 1, j = high;
    for (;; std::swap(order[i], order[j])) {
      while (key(++i) < key(low)) continue;
      while (key(--j) > key(low)) continue;
      if (j < i) break;
    }
    std::swap(order[low], order[j]);
    // Recursing into the smaller part and looping on the larger keeps the depth logarithmic.
    if (high - i + 1 < j - low) {
      QuickSort(keys, order, i, high);
      high = j - 1;
    } else {
      QuickSort(keys, order, low, j - 1);
      low = i;
    }
  }
  for (int next = low + 1; next <= high; ++next) {
    for (int i = next; i > low; --i) arrange(i - 1, i);
  }
}

}  // namespace

ColorSpectrum ColorSpectrum::Of(const BinCounts& counts) const {
  // The copy brings over settings such as `step` and `smoothing`. Counts of 30 and 10 give shares
  // of 0.75 and 0.25; without pixels the divisor 1 leaves shares of 0.
  ColorSpectrum spectrum = *this;
  spectrum.pixelCount = std::reduce(counts.begin(), counts.end());
  const double total = std::max(spectrum.pixelCount, 1);
  for (int bin = 0; bin < binCount; ++bin) spectrum.shares[bin] = counts[bin] / total;
  return spectrum;
}

void ColorSpectrum::RemoveFlagged(const BinFlags& flags, double share) {
  // With 100 pixels, a flagged share of 0.3 and another of 0.7, a `share` of 1 leaves 70 pixels,
  // and 0.7 * 100 / 70 becomes 1. If it throws, the flagged shares have already been lowered.
  int32_t left = 0;
  for (int bin = 0; bin < binCount; ++bin) {
    if (flags[bin]) shares[bin] = std::max(shares[bin] - share, 0.0);
    left += int32_t(shares[bin] * pixelCount + 0.5);
  }
  ThrowUnless(left > 0, kColorLearnNoColors);
  // The pixels that are left were rounded, which could bring a share above 1.
  for (double& kept : shares) kept = std::min(kept * (double(pixelCount) / left), 1.0);
  pixelCount = left;
}

void ColorSpectrum::Smooth() {
  if (smoothing)
    std::ranges::copy(SmoothSpectrumBins(std::span(shares).first(binCount)), shares.begin());
}

double ColorSpectrum::DistanceTo(const ColorSpectrum& other) const {
  double distance = 0;
  for (int bin = 0; bin < binCount; ++bin) distance += std::abs(shares[bin] - other.shares[bin]);
  return distance;
}

BinnedRegion::BinnedRegion(const GRImage_struct* image, const RectBounds& region, int binCount,
                           int saturationThreshold)
    : converter_(image, kColourHSL),
      binOf_(binCount, saturationThreshold),
      pixels_(PartOf(ColourWords(image), region)),
      runsPerRow_(DivideRoundingUp(pixels_.width, kRun)),
      bins_(new uint8_t[size_t(pixels_.width) * pixels_.height]),
      isBinned_(size_t(runsPerRow_) * pixels_.height) {}

// Only the runs that touch [left, right) are sure to hold bins, as `bins_` starts uninitialised.
// In a row of 300 pixels, 100 to 300 touches runs 0 to 2, the last of 44 pixels.
const uint8_t* BinnedRegion::Row(int y, int left, int right) {
  uint8_t* const row = &bins_[size_t(y) * pixels_.width];
  for (int run = left / kRun; run * kRun < right; ++run) {
    if (std::exchange(isBinned_[size_t(y) * runsPerRow_ + run], true)) continue;
    const int x = run * kRun, count = std::min(kRun, pixels_.width - x);
    uint32_t buffer[kRun];
    const uint32_t* colours = converter_.ToPlanes(&pixels_(x, y), count, buffer);
    std::transform(colours, colours + count, row + x, std::cref(binOf_));
  }
  return row;
}

void BinnedRegion::Count(const RectBounds& bounds, int step, BinCounts& counts, int weight) {
  if (IsEmpty(bounds)) return;
  constexpr int kWays = 4;  // neighbours often share a bin, and would wait for each other
  BinCounts ways[kWays] = {};
  const auto [left, top, right, bottom] = bounds;
  for (int y = top; y < bottom; y += step) {
    const uint8_t* row = Row(y, left, right);
    int x = left;
    // Four columns at a time while all lie inside: of 0 to 9 with step 2 these are 0, 2, 4 and 6,
    // and 8 is left for the first table.
    while (x + (kWays - 1) * step < right) {
      for (BinCounts& way : ways) ++way[row[x]], x += step;
    }
    for (; x < right; x += step) ++ways[0][row[x]];
  }
  for (const BinCounts& way : ways) {
    for (int bin = 0; bin < kMostBins; ++bin) counts[bin] += weight * way[bin];
  }
}

BinCounts BinnedRegion::CountsOf(const RectBounds& bounds, int step) {
  BinCounts counts{};
  Count(bounds, step, counts);
  return counts;
}

BinCounts BinnedRegion::CountsOf(const RotatedOutline& outline) {
  const float right = float(pixels_.width - 1), bottom = float(pixels_.height - 1);
  // Clipping also gives ScanConvert the non-negative coordinates that it needs.
  const PolygonRows rows = ScanConvert(ClipPolygonToConvexPolygonD(
      MakeClosedQuadrilateral(outline[0], outline[1], outline[2], outline[3]),
      MakeClosedQuadrilateral({0, 0}, {right, 0}, {right, bottom}, {0, bottom})));
  BinCounts counts{};
  int y = rows.firstRow;
  for (const auto [first, end] : rows.spans) {
    Count(Intersection({first, y, end, y + 1}, {0, 0, pixels_.width, pixels_.height}), 1, counts);
    ++y;
  }
  return counts;
}

const BinCounts& SlidingWindow::MoveTo(Point_struct corner) {
  // Ends a side just after its last counted pixel: 10 with step 4 counts 0, 4 and 8 and becomes 9.
  // The strips below rely on this.
  const auto onGrid = [&](int side) { return (side - 1) / step_ * step_ + 1; };
  const RectBounds next{corner.x, corner.y, corner.x + onGrid(width_), corner.y + onGrid(height_)};
  const RectBounds both = Intersection(next, bounds_);
  const int dx = next.left - bounds_.left, dy = next.top - bounds_.top;
  const bool isSmall = 4 * std::abs(dx) < width_ && 4 * std::abs(dy) < height_;
  // The first call counts afresh, as `bounds_` is still empty. So does a move that is no multiple
  // of the step, since its grid shares no pixels with the old one.
  if (!isSmall || IsEmpty(both) || dx % step_ != 0 || dy % step_ != 0) {
    counts_ = region_.CountsOf(next, step_);
  } else {
    // Adds the pixels of `next` that the earlier window lacks, and takes away those that it alone
    // has. Around what both have in common, that is four strips of either:
    //
    //   +---------------------+
    //   |         top         |
    //   +------+------+-------+
    //   | left | both | right |
    //   +------+------+-------+
    //   |        bottom       |
    //   +---------------------+
    const int beyondX = both.right - 1 + step_, beyondY = both.bottom - 1 + step_;
    // With width 40, step 4 and a move of 4 to the right, 0 to 37 becomes 4 to 41: `beyondX` is
    // 40, so column 40 is added and column 0 taken away.
    for (const auto& [all, weight] : {std::pair(next, 1), std::pair(bounds_, -1)}) {
      for (const RectBounds& strip : {RectBounds{all.left, all.top, all.right, both.top},
                                      RectBounds{all.left, beyondY, all.right, all.bottom},
                                      RectBounds{all.left, both.top, both.left, both.bottom},
                                      RectBounds{beyondX, both.top, all.right, both.bottom}})
        region_.Count(strip, step_, counts_, weight);
    }
  }
  bounds_ = next;
  return counts_;
}

std::vector<int> IndexSortAscending(std::span<const float> keys) {
  std::vector<int> order(keys.size());
  std::iota(order.begin(), order.end(), 0);
  QuickSort(keys, order, 0, int(keys.size()) - 1);
  return order;
}

}  // namespace PatternMatching::Colour
