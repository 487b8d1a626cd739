#include "ocr/segmentation/ink.h"

#include <algorithm>

#include "ocr/segmentation/automatic_threshold.h"
#include "platform/kernels/numbers.h"

namespace Ocr {
namespace {

constexpr int kFewestBlockPixels = 10;
constexpr double kCharacterFactor = 1.03;  // a character's own threshold gives it a little more ink
constexpr GreyRange kNoGreys{1, 0};
// Far enough from the paper for its noise, and near enough for print that reaches into a block.
constexpr int kPaperMargin = kFaintestPrint / 2;

KERNEL void AddColumnCounts(GreyPlane pixels, GreyRange range, int32_t* counts) {
  for (int y = 0; y < pixels.height; ++y) {
    const uint8_t* row = pixels.row(y);
    LANES for (int x = 0; x < pixels.width; ++x) counts[x] += range.Holds(row[x]);
  }
}

// Without the few pixels that are extreme by noise.
int ContrastOf(GreyPlane pixels) {
  const SampledHistogram histogram(pixels);
  return histogram.Quantile(255 / 256.0) - histogram.Quantile(1 / 256.0);
}

// Around its middle level the paper reaches as far towards the ink as away from it. Where most is
// ink, the middle lies in that, and the paper far from it.
bool LiesInPaper(int threshold, const SampledHistogram& histogram, bool dark) {
  const int middle = histogram.Quantile(0.5);
  const int below = middle - histogram.Quantile(1 / 32.0),
            above = histogram.Quantile(31 / 32.0) - middle;
  const auto [towardsInk, away] = dark ? std::pair(below, above) : std::pair(above, below);
  if (away > 2 * towardsInk + 2) return false;
  return dark ? threshold >= middle - away - 1 : threshold <= middle + away + 1;
}

// The share of the ink's outline along which the levels hardly change: little round strokes, which
// have edges, and 1 where all is ink, or nothing. Every other row tells enough.
KERNEL double FlatShareOfOutline(GreyPlane pixels, GreyRange ink) {
  constexpr int kLeastEdge = 5;  // grey levels from one pixel to the next
  const uint8_t first = uint8_t(ink.lower), span = uint8_t(ink.upper - ink.lower);
  int64_t length = 0, flat = 0;
  for (int y = 0; y + 1 < pixels.height; y += 2) {
    const uint8_t *row = pixels.row(y), *next = pixels.row(y + 1);
    int inRow = 0, flatInRow = 0;
    for (int x = 0; x + 1 < pixels.width; ++x) {
      const bool isInk = uint8_t(row[x] - first) <= span;
      const bool toRight = isInk != (uint8_t(row[x + 1] - first) <= span),
                 down = isInk != (uint8_t(next[x] - first) <= span);
      inRow += toRight + down;
      flatInRow += (toRight & (AbsoluteDifference(row[x], row[x + 1]) < kLeastEdge)) +
                   (down & (AbsoluteDifference(row[x], next[x]) < kLeastEdge));
    }
    length += inRow;
    flat += flatInRow;
  }
  return length > 0 ? double(flat) / double(length) : 1;
}

}  // namespace

Ink::Ink(GreyPlane pixels, const ThresholdSettings& settings, int faintestPrint)
    : pixels_(pixels),
      settings_(settings),
      faintestPrint_(faintestPrint),
      mode_(settings.thresholdMode),
      dark_(settings.darkCharacters),
      range_(mode_ == OVRA_OCR_FIXED ? settings.fixedRange : settings.autoLimits),
      tailBound_(dark_ ? range_.lower : range_.upper) {
  if (mode_ == OVRA_OCR_FIXED) return;
  const int64_t blockArea = int64_t{pixels.width / settings.blockCount} * pixels.height;
  hasThresholds_ = mode_ == OVRA_OCR_UNIFORM || blockArea >= kFewestBlockPixels;
  blank_ = !hasThresholds_ || BarePaper(pixels, dark_, faintestPrint_);
  if (blank_) {
    mode_ = OVRA_OCR_FIXED;
    range_ = kNoGreys;
  } else {
    ComputeBlocks(mode_ == OVRA_OCR_UNIFORM ? 1 : settings.blockCount);
    range_ = RangeUpTo(blocks_[0].threshold);
  }
}

// Neighbouring blocks share a column.
void Ink::ComputeBlocks(int count) {
  if (count > 1) faintestInBlock_ = std::max(faintestPrint_, ContrastOf(pixels_) / 8);
  const Box all = WholeOf(pixels_);
  const int width = all.width() / count;
  const auto boundsFrom = [&](int left) {
    return ComputeBounds(all.WithColumns(left, std::min(left + width, all.right)),
                         /*mayBeSolid=*/false);
  };
  InkBounds first = boundsFrom(0);
  std::optional<int> tail = first.tail;
  int step = 0;
  if (mode_ == OVRA_OCR_LINEAR) {
    const InkBounds last = boundsFrom(all.right - width);
    step = (last.threshold - first.threshold) / (count - 1);
    // Bare ends tell how the light falls, but not how far from the paper the print lies.
    if (first.isPaper && last.isPaper) {
      const Box inner = all.WithColumns(width, all.right - width);
      const int toPrint = ComputeBounds(inner, /*mayBeSolid=*/false).threshold -
                          (first.threshold + last.threshold) / 2;
      fromBareEnds_ = dark_ ? std::min(toPrint, 0) : std::max(toPrint, 0);
      first.threshold += fromBareEnds_;
    }
    // Under uneven light, what is extreme at one end may be ink at the other, or between bare ends.
    if (tail && (!last.tail || (dark_ ? last.tail < tail : last.tail > tail))) tail = last.tail;
  }
  tailBound_ = tail.value_or(tailBound_);
  for (int i = 0; i < count; ++i) {
    const bool ownThreshold = mode_ == OVRA_OCR_NONLINEAR && i > 0;
    blocks_.push_back({(i + 1) * width, ownThreshold ? boundsFrom(i * width).threshold
                                                     : first.threshold + i * step});
  }
  blocks_.back().right = INT32_MAX;
}

Ink::InkBounds Ink::ComputeBounds(const Box& box, bool mayBeSolid) const {
  const GreyPlane part = Within(pixels_, box);
  const SampledHistogram histogram(part);
  const GreyRange limits = settings_.autoLimits;
  std::optional<GreyRange> paper;
  if (!mayBeSolid) {
    paper = BarePaper(histogram, dark_, faintestPrint_);
    // A single block is the whole region, which is known to hold print.
    if (!paper && mode_ != OVRA_OCR_UNIFORM)
      paper = BarePaperInUnevenLight(part, dark_, faintestInBlock_);
  }
  if (paper) {
    return {dark_ ? std::min(paper->lower - kPaperMargin, limits.upper)
                  : std::max(paper->upper + kPaperMargin, limits.lower),
            std::nullopt, /*isPaper=*/true};
  }
  InkBounds bounds{AutomaticThreshold(part, histogram, settings_), std::nullopt};
  if (settings_.thresholdMethod != kByHistogramTails) return bounds;
  if (!mayBeSolid) {
    ThresholdSettings byShare = settings_;
    byShare.thresholdMethod = kByShare;
    const int share = AutomaticThreshold(part, histogram, byShare);
    const auto inkUpTo = [&](int threshold) {
      return CountPixelsInRange(part, RangeUpTo(threshold));
    };
    // Where the light falls, or where the tails take a little ink for outliers, their threshold
    // lies among the paper's levels.
    const bool liesInPaper = LiesInPaper(bounds.threshold, histogram, dark_);
    // A table whose level lies between ink and paper is ink for the tails, which does no harm if
    // what touches the edge is removed. Bold print in a tight region is also more than the share,
    // but not three times as much, and its threshold lies far from the paper. Embossed strokes may
    // be as much as a table, as the share can be their dark sides alone, but do not reach the top
    // or the bottom.
    const int mostPrint = liesInPaper ? 2 : 3;
    const auto isInkInRow = [&](int y) {
      return CountPixelsInRange(part.rows(y, y + 1), RangeUpTo(bounds.threshold)) > 0;
    };
    const bool takesTable = !settings_.rejectBorder &&
                            inkUpTo(bounds.threshold) > mostPrint * inkUpTo(share) &&
                            (isInkInRow(0) || isInkInRow(part.height - 1));
    // If more of the outline runs where the levels hardly change than by the share, the threshold
    // parts the paper's own levels.
    const auto flatShare = [&](int threshold) {
      return FlatShareOfOutline(part, RangeUpTo(threshold));
    };
    constexpr double kNoise = 0.01;
    if (takesTable || (liesInPaper && flatShare(bounds.threshold) > flatShare(share) + kNoise)) {
      bounds.threshold =
          dark_ ? std::min(bounds.threshold, share) : std::max(bounds.threshold, share);
    }
    if (takesTable || liesInPaper) return bounds;  // no tail: its levels may be ink elsewhere
  }
  if (settings_.dualThreshold) bounds.tail = TailBound(histogram, limits, dark_);
  return bounds;
}

Ink Ink::WithBroadStrokes() const {
  Ink other = *this;
  for (Block& block : other.blocks_) block.threshold -= fromBareEnds_;
  return other;
}

Ink Ink::Over(GreyPlane pixels, int left) const {
  Ink other = *this;
  other.pixels_ = pixels;
  for (size_t i = 0; i + 1 < blocks_.size(); ++i) other.blocks_[i].right -= left;
  return other;
}

GreyRange Ink::RangeUpTo(int threshold) const {
  return dark_ ? GreyRange{range_.lower, threshold} : GreyRange{threshold, range_.upper};
}

GreyRange Ink::RangeAt(int column) const {
  if (blocks_.empty()) return range_;
  return RangeUpTo(std::ranges::lower_bound(blocks_, column, {}, &Block::right)->threshold);
}

GreyRange Ink::AdaptTo(const Box& character) {
  if (mode_ == OVRA_OCR_NONLINEAR) {
    const InkBounds bounds = ComputeBounds(character, /*mayBeSolid=*/true);
    const int threshold = bounds.threshold;
    tailBound_ = bounds.tail.value_or(tailBound_);
    const double widened =
        dark_ ? threshold * kCharacterFactor * 0.99 : (2 - kCharacterFactor) * threshold;
    range_ = RangeUpTo(settings_.thresholdMethod == kByShare ? int(widened) : threshold);
  } else {
    range_ = RangeAt(character.left + 1);  // a shared column counts to the later block
  }
  if (settings_.dualThreshold && mode_ != OVRA_OCR_FIXED)
    (dark_ ? range_.lower : range_.upper) = tailBound_;
  return range_;
}

// Calls visit(part of the box, its range).
void Ink::ForEachBlock(const Box& box, auto visit) const {
  if (blocks_.empty()) return visit(box, range_);
  int left = box.left;
  for (auto block = blocks_.begin(); left <= box.right; ++block) {
    const int right = std::min(block->right, box.right);
    if (right < left) continue;
    visit(box.WithColumns(left, right), RangeUpTo(block->threshold));
    left = right + 1;
  }
}

int64_t Ink::CountIn(const Box& box) const {
  int64_t count = 0;
  ForEachBlock(box, [&](const Box& part, GreyRange range) {
    count += CountPixelsInRange(Within(pixels_, part), range);
  });
  return count;
}

void Ink::CountColumns(int left, std::span<int32_t> counts) const {
  std::ranges::fill(counts, 0);
  ForEachBlock(WholeOf(pixels_).WithColumns(left, left + int(counts.size()) - 1),
               [&](const Box& part, GreyRange range) {
                 AddColumnCounts(Within(pixels_, part), range, &counts[part.left - left]);
               });
}

void Ink::Paint(Plane<uint8_t> mask) const {
  ForEachBlock(WholeOf(pixels_), [&](const Box& part, GreyRange range) {
    PaintRange(Within(pixels_, part), range, Within(mask, part));
  });
}

void PaintRange(GreyPlane pixels, GreyRange range, Plane<uint8_t> mask) {
  MapPixels(
      mask, [range](uint8_t pixel) -> uint8_t { return range.Holds(pixel); }, pixels);
}

uint8_t PaperOf(const ThresholdSettings& settings) {
  const bool fixed = settings.thresholdMode == OVRA_OCR_FIXED;
  const bool darkInk = fixed ? settings.fixedRange.upper != 255 : settings.darkCharacters;
  return darkInk ? 255 : 0;
}

}  // namespace Ocr
