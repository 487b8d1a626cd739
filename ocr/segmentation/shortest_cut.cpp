/*
 * Splits blobs wider than one character, by dynamic programming over a cost image of the whole
 * ink. A width limit decides which blobs are wide: the given one, else one derived from the
 * trained ratio, else one from the blobs' own spread. For a wide blob, the cheapest way through
 * its middle row is found per column, and the valleys of that profile become candidate cuts.
 * BlobCutter then picks among them by width and, with trained characters, by classification score.
 * The pieces of every blob go into one shared list, from which the segments are counted at the
 * end.
 */
#include "ocr/segmentation/shortest_cut.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "filters/binary/particle_selection.h"
#include "filters/morphology/morphology.h"
#include "gauging/profiles/extremes.h"
#include "ocr/session/characters.h"
#include "ovra/morphology.h"
#include "platform/kernels/numbers.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"

namespace Ocr {
namespace {

// Compared with the edge distances, so a blob must have at least 7 columns and 7 rows to be cut.
constexpr int kSmallestCutSide = 6;
constexpr int kValleyWidth = 3;
// A joined piece must lead by more than this to replace two in OpenWindow; in MergeLastPieces the
// last piece must lead by at least this to stay apart.
constexpr int kScoreMargin = 400;

// What it costs to cross each pixel: the cores of characters, holes included, are as dear as can
// be, and if there are greys, other ink is bright.
void PrepareCutImage(const Ink& ink, const ShortestCutOptions& options, GRImage_struct* image) {
  ThrowIfError(ResizeImage(image, ink.pixels().width, ink.pixels().height));
  ink.Paint(WritablePixelsOf<PixelU8>(image));
  ThrowIfError(FillHolesImpl(image, image, /*eightConnected=*/true));
  ThrowIfError(MorphologyImpl(image, image, {}, MorphErosion, /*count=*/2));
  if (options.greys.empty()) return;
  const uint8_t flip = options.dark ? 255 : 0;
  // For dark ink a grey of 30 costs 225 and a paper grey of 240 costs 15; a core pixel costs 255
  // whatever its grey.
  const auto cost = [flip](uint8_t core, uint8_t grey) -> uint8_t {
    return core ? 255 : grey ^ flip;
  };
  MapPixels(WritablePixelsOf<PixelU8>(image), cost, PixelsOf<PixelU8>(image), options.greys);
}

// For each column, the cheapest way that ends there after `rows` rows from `first` on.
std::vector<double> CheapestWays(GreyPlane costs, int first, int step, int rows) {
  std::vector<double> ways(costs.width), before(costs.width);
  for (int y = first; rows > 0; y += step, --rows) {
    // After the swap `before` holds the previous row's sums, so `ways` can be overwritten. A way
    // moves at most one column a row, and the outer columns stand in for their missing neighbours.
    ways.swap(before);
    for (int x = 0; x < costs.width; ++x) {
      ways[x] = costs(x, y) + std::min({before[std::max(x - 1, 0)], before[x],
                                        before[std::min(x + 1, costs.width - 1)]});
    }
  }
  return ways;
}

// The columns at which the ways through the blob's middle row are cheaper than beside them. Its
// first row, last row and last column do not count.
std::optional<std::vector<int>> CutColumns(GreyPlane costImage, const Box& blob) {
  const GreyPlane costs = costImage.part(blob.left, blob.top, blob.width() - 1, blob.height() - 1);
  // The two halves meet without sharing a row, so no cost counts twice: with 20 rows, the way down
  // covers 1 to 9 and the way up 19 to 10. Both end in the same column, so their sum is the price
  // of a whole way through it.
  const int middle = costs.height / 2;
  std::vector<double> profile = CheapestWays(costs, 1, 1, middle - 1);
  std::ranges::transform(profile, CheapestWays(costs, costs.height - 1, -1, costs.height - middle),
                         profile.begin(), std::plus());
  TypedArray1D<ExtremeReport> valleys;
  ThrowIfError(DetectExtremesImpl(profile, INT32_MAX, kValleyWidth, /*valleys=*/true, valleys));
  if (valleys.empty()) return std::nullopt;
  std::vector<int> columns;
  for (const ExtremeReport& valley : valleys) {
    // Rounds to a column that has neighbours in the profile, then moves one to the left if that
    // column costs no more.
    const int x = int(valley.location + 0.5);
    if (x >= 1 && x <= costs.width - 2)
      columns.push_back(blob.left + x - (profile[x - 1] <= profile[x]));
  }
  return columns;
}

// Here a width is the distance of two edges, one less than the number of columns.
int Span(const Box& box) { return box.right - box.left; }

// Chooses among the cuts of one blob, and may revise the piece before it.
class BlobCutter {
 public:
  BlobCutter(const Box& blob, int width, int lastColumn, const ShortestCutOptions& options,
             std::vector<Box>& pieces)
      : blob_(blob),
        width_(width),
        lastColumn_(lastColumn),
        start_(blob.left),
        options_(options),
        pieces_(pieces) {}

  void CutEvenly() {
    AddFullWidths(blob_.right);
    pieces_.push_back(Piece(start_, blob_.right));
  }

  // Each window of one expected width ends at its last cut.
  void CutAt(std::span<const int> columns) {
    // With a width of 20, a blob from 0 to 50, no training and cuts at 8, 17 and 30, the first
    // window widens from 0-8 to 0-17, because 30 lies too far from 0. The next piece is 17-30, and
    // CutEvenly adds 30-50.
    bool opensWindow = true;
    for (size_t i = 0; i < columns.size(); ++i) {
      const int cut = columns[i];
      AddFullWidths(cut);
      if (opensWindow) {
        OpenWindow(cut);
      } else {
        WidenPiece(cut);
      }
      opensWindow = i + 1 == columns.size() || columns[i + 1] - start_ > width_;
      if (!opensWindow) continue;
      start_ = cut;
      // Less than one width is left, so further cuts are ignored and the rest becomes the last
      // piece.
      if (blob_.right - start_ < width_) break;
    }
    CutEvenly();
    MergeLastPieces();
  }

 private:
  bool IsTrained() const { return options_.widthRatio > 0; }
  // A quarter more than the expected width is allowed, rounded down: 25 for a width of 20, 12 for
  // 10.
  bool FitsOneCharacter(int span) const { return span <= int64_t(1.25 * width_); }
  Box Piece(int left, int64_t right) const {
    return blob_.WithColumns(left, int(std::clamp<int64_t>(right, left, lastColumn_)));
  }
  // Without training the classification is not asked and every score is 0, so no two pieces are
  // joined on their score.
  int Score(const Box& box) const { return IsTrained() ? options_.score(box) : 0; }

  // Ends only because the width is at least 1, which the caller ensures. From 10 to 55 with a
  // width of 20 it adds 10-30 and 30-50 and leaves the start at 50.
  void AddFullWidths(int end) {
    for (; end - start_ > width_; start_ += width_)
      pieces_.push_back(Piece(start_, start_ + width_));
  }

  void OpenWindow(int cut) {
    const Box piece = Piece(start_, cut);
    bestScore_ = Score(piece);
    hasRemainder_ = false;
    if (!pieces_.empty() && FitsOneCharacter(Span(pieces_.back()) + cut - start_)) {
      Box& last = pieces_.back();
      // The previous piece is taken back only if together with this one it scores clearly better
      // than the better of the two alone.
      const int apart = std::max(bestScore_, Score(Piece(last.left, last.right)));
      if (Score(Piece(last.left, cut)) - apart > kScoreMargin) {
        last = Piece(last.left, int64_t{last.left} + width_);
        return;
      }
    }
    pieces_.push_back(piece);
  }

  // What does not improve the window's piece becomes a remainder behind it.
  void WidenPiece(int cut) {
    if (cut - start_ <= Span(pieces_.back())) return;
    const Box piece = Piece(start_, cut);
    // Trained, with a start at 0 and cuts at 8, 14 and 18 scoring 700, 500 and 800: 0-8 stays and
    // 8-14 becomes its remainder, then 0-18 replaces both.
    if (const int score = Score(piece); !IsTrained() || score > bestScore_) {
      bestScore_ = score;
      if (std::exchange(hasRemainder_, false)) pieces_.pop_back();
      pieces_.back() = piece;
    } else if (std::exchange(hasRemainder_, true)) {
      pieces_.back() = Piece(pieces_.back().left, cut);
    } else {
      pieces_.push_back(Piece(pieces_.back().right, cut));
    }
  }

  void MergeLastPieces() {
    if (pieces_.size() < 2) return;
    const Box last = pieces_.back();
    Box merged = pieces_.end()[-2];
    merged.right = last.right;
    if (!FitsOneCharacter(Span(merged))) return;
    const int score = Score(merged);
    // A score of 0 says nothing for the joined piece, so the two stay apart.
    if (score == 0 || Score(last) - score >= kScoreMargin) return;
    merged.right = merged.left + std::min(Span(merged), width_);
    pieces_.pop_back();
    pieces_.back() = merged;
  }

  Box blob_;
  int width_, lastColumn_, start_;
  int bestScore_ = 0;
  bool hasRemainder_ = false;
  const ShortestCutOptions& options_;
  std::vector<Box>& pieces_;
};

// The median, and the deviation from it on top.
double UsualWidth(std::span<const Segment> blobs) {
  std::vector<double> widths;
  for (const Segment& blob : blobs) widths.push_back(Span(blob.box));
  std::ranges::sort(widths);
  // The lower median of an even count. Widths of 10, 10 and 40 give 10 + 17.3, so just the 40 is
  // too wide; a single blob is never wider than its own width. The list must not be empty.
  const double median = widths[(widths.size() - 1) / 2];
  double squares = 0;
  for (const double width : widths) squares += (width - median) * (width - median);
  return std::sqrt(squares / double(widths.size())) + median;
}

}  // namespace

std::vector<Segment> SegmentByShortestCut(const Ink& ink, std::span<const Segment> blobs,
                                          const ShortestCutOptions& options) {
  if (blobs.empty()) return {};
  const int lastColumn = ink.pixels().width - 1;
  // A maximum width beyond the last column limits nothing and counts as not given.
  const bool widthGiven = options.maxWidth <= lastColumn;
  const double usual = widthGiven ? options.maxWidth : UsualWidth(blobs);
  const bool widthTrained = !widthGiven && options.widthRatio > 0;
  const AutoGRImage costs(OVRA_IMAGE_U8, 0, 0, /*border=*/2);
  int tallest = 0;
  for (const Segment& blob : blobs) tallest = std::max(tallest, blob.box.height());
  std::vector<Box> pieces;
  for (const auto& [blob, pixelCount] : blobs) {
    const double ratio = options.widthRatio;
    const double width = widthTrained ? (blob.height() - 1) * ratio : usual;
    bool isWide = Span(blob) > width;
    if (widthTrained) {
      constexpr int kSlack = 2;  // the threshold may move each edge by a pixel
      // For a height of 31 and a ratio of 0.5, the expected width is 15, but a blob counts as wide
      // only above 16.5.
      const double widest = blob.height() * ratio - 1;
      isWide = Span(blob) > widest + kSlack && !IsFlat(blob.width(), blob.height(), tallest);
    }
    if (!isWide || std::min(Span(blob), blob.height() - 1) < kSmallestCutSide) {
      pieces.push_back(blob);
      continue;
    }
    // Prepared once, when the first blob needs cutting. It covers all the ink, so blob coordinates
    // apply to it unchanged.
    if (!HasPixels(costs)) PrepareCutImage(ink, options, costs);
    BlobCutter cutter(blob, std::max(1, int(width + 0.5)), lastColumn, options, pieces);
    if (const auto columns = CutColumns(PixelsOf<PixelU8>(costs), blob)) {
      cutter.CutAt(*columns);
    } else {
      cutter.CutEvenly();
    }
  }
  std::vector<Segment> segments;
  for (const Box& piece : pieces) {
    // Counted afresh for each piece; the ink of a column that two pieces share counts in both.
    if (piece.width() >= options.minWidth) segments.push_back({piece, ink.CountIn(piece)});
  }
  return segments;
}

}  // namespace Ocr
