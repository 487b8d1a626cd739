#include "ocr/segmentation/pixel_strength.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "ocr/segmentation/automatic_threshold.h"
#include "platform/kernels/numbers.h"

namespace Ocr {
namespace {

// The ink of whole columns, counted a strip at a time so that memory is read along its rows.
class ColumnStrengths {
 public:
  explicit ColumnStrengths(const Ink& ink) : ink_(ink) {}

  int At(int x) {
    if (x < left_ || x >= left_ + count_ || ink_.RangeAt(0) != range_) {
      left_ = x;
      count_ = std::min(kStrip, ink_.pixels().width - x);
      range_ = ink_.RangeAt(0);
      ink_.CountColumns(left_, std::span(counts_).first(count_));
    }
    return counts_[x - left_];
  }

  // The width when there is none.
  int FirstInkedFrom(int64_t column) {
    int x = int(std::min<int64_t>(column, ink_.pixels().width));
    while (x < ink_.pixels().width && At(x) == 0) ++x;
    return x;
  }

 private:
  static constexpr int kStrip = 128;

  const Ink& ink_;
  GreyRange range_{};  // the counts change only with it
  int left_ = 0, count_ = 0;
  std::array<int32_t, kStrip> counts_;
};

class CharacterFinder {
 public:
  CharacterFinder(const Ink& ink, const SpacingSettings& spacing)
      : ink_(ink), spacing_(spacing), columns_(ink) {}

  int FirstInkedFrom(int64_t column) { return columns_.FirstInkedFrom(column); }

  // The box of the character that starts in this inked column.
  Box CharacterAt(int left) {
    Box box = WholeOf(ink_.pixels()).WithColumns(left, RightEdge(left));
    if (spacing_.cutAtWeakestColumn && box.width() >= spacing_.maxWidth)
      box.right = WeakestColumn(box);
    while (!HasInk(box, box.top)) ++box.top;
    while (!HasInk(box, box.bottom)) --box.bottom;
    return spacing_.maxVerticalGap > 0 ? CentralElements(box) : box;
  }

  // Whether every character that starts within the box would be a part of it.
  bool HoldsAllItsStarts(const Box& box) const {
    return spacing_.maxVerticalGap == 0 && !spacing_.cutAtWeakestColumn &&
           int64_t{box.width()} + spacing_.maxHorizontalGap < spacing_.maxWidth;
  }

 private:
  bool HasInk(const Box& box, int y) const { return ink_.CountIn(box.WithRows(y, y)) > 0; }

  int RightEdge(int left) {
    const int edge = ink_.pixels().width - 1;
    int last = left;
    for (int x = left; x <= edge; ++x) {
      if (spacing_.maxVerticalGap == 0 && x - left >= spacing_.maxWidth) return last;
      if (columns_.At(x) > 0) last = x;
      if (x - last > spacing_.maxHorizontalGap) return last;
    }
    return last;
  }

  int WeakestColumn(const Box& box) {
    const int window = std::max(2, spacing_.maxWidth / 8 + 1);
    int weakest = box.right, least = INT32_MAX;
    for (int x = std::max(box.left, box.right - window + 1); x <= box.right; ++x) {
      if (columns_.At(x) >= least) continue;
      least = columns_.At(x);
      weakest = x;
    }
    return weakest;
  }

  std::optional<int> CentreRow(const Box& box) const {
    int64_t count = 0, sum = 0;
    for (int y = box.top; y <= box.bottom; ++y) {
      const int64_t inRow =
          CountPixelsInRange(Within(ink_.pixels(), box.WithRows(y, y)), ink_.RangeAt(box.left));
      count += inRow;
      sum += inRow * y;
    }
    return count > 0 ? std::optional(int(DivideRoundingUp(sum, count))) : std::nullopt;
  }

  // The last inked row on the way from `start` before the gap grows too large.
  std::optional<int> LastRow(const Box& box, int start, int step) const {
    std::optional<int> last;
    for (int y = start; y >= box.top && y <= box.bottom; y += step) {
      if (HasInk(box, y)) last = y;
      if (std::abs(y - last.value_or(start)) > spacing_.maxVerticalGap) break;
    }
    return last;
  }

  // Leaves out what lies beyond a vertical gap from the box's centre of gravity.
  Box CentralElements(const Box& box) const {
    constexpr int kMostRestarts = 32;  // two centres may lead to each other
    std::optional<int> centre = CentreRow(box);
    for (int restart = 0; centre && restart < kMostRestarts; ++restart) {
      if (const auto bottom = LastRow(box, *centre, 1)) {
        int top = LastRow(box, *centre, -1).value_or(*centre);
        while (!HasInk(box, top)) ++top;
        return Narrowed(box.WithRows(top, *bottom));
      }
      const Box above = box.WithRows(box.top, *centre), below = box.WithRows(*centre, box.bottom);
      const auto next = CentreRow(ink_.CountIn(above) > ink_.CountIn(below) ? above : below);
      if (next == centre) break;
      centre = next;
    }
    return box;
  }

  // Ends the box at the first gap or at the greatest width.
  Box Narrowed(const Box& box) const {
    int last = box.left;
    for (int x = box.left; x <= box.right && x - box.left < spacing_.maxWidth; ++x) {
      if (ink_.CountIn(box.WithColumns(x, x)) > 0) last = x;
      if (x - last > spacing_.maxHorizontalGap) break;
    }
    return box.WithColumns(box.left, last);
  }

  const Ink& ink_;
  const SpacingSettings& spacing_;
  ColumnStrengths columns_;
};

// The rows between which the tall boxes are expected.
std::pair<int, int> TypicalRows(std::span<const Segment> segments, const SpacingSettings& spacing) {
  const int tallest = spacing.maxHeight,
            lowest = std::max(spacing.minHeight, tallest - (tallest >> 2));
  int64_t tall = 0, centres = 0, typical = 0, tops = 0, bottoms = 0;
  for (const auto& [box, pixelCount] : segments) {
    if (box.height() > tallest) {
      ++tall;
      centres += std::midpoint(box.top, box.bottom);
    } else if (box.height() >= lowest) {
      ++typical;
      tops += box.top;
      bottoms += box.bottom;
    }
  }
  if (typical > 0) return {tops / typical, bottoms / typical};
  const int centre = tall > 0 ? int(centres / tall) : 0;
  return {centre, centre};
}

// The edge that strays farther from the typical rows gives way first.
void TrimTallCharacters(std::span<Segment> segments, const SpacingSettings& spacing) {
  const auto [top, bottom] = TypicalRows(segments, spacing);
  for (auto& [box, pixelCount] : segments) {
    const int excess = box.height() - spacing.maxHeight;
    if (excess <= 0) continue;
    const int lead =
        std::clamp(std::abs(box.bottom - bottom) - std::abs(box.top - top), -excess, excess);
    const int fromBottom = std::max(lead, 0) + (excess - std::abs(lead)) / 2;
    box.bottom -= fromBottom;
    box.top += excess - fromBottom;
  }
}

}  // namespace

std::vector<Segment> SegmentByPixelStrength(Ink& ink, const SpacingSettings& spacing,
                                            size_t limit) {
  std::vector<Segment> segments;
  SpacingSettings cutting = spacing;
  if (spacing.boundingRectangle) cutting.maxWidth = INT32_MAX;
  CharacterFinder finder(ink, cutting);
  const int edge = ink.pixels().width - 1;
  const int64_t advance = int64_t{spacing.minSpacing} + 1;  // no less than the gap
  for (int64_t position = 0; position < edge && segments.size() < limit;) {
    const int left = finder.FirstInkedFrom(position);
    if (left > edge) break;
    const Box box = finder.CharacterAt(left);
    const bool tooSmall = box.width() < spacing.minWidth || box.height() < spacing.minHeight;
    const bool tooLarge = box.width() > spacing.maxWidth || box.height() > spacing.maxHeight;
    if (tooSmall || (tooLarge && spacing.boundingRectangle)) {
      // A part of what is too small is too small as well.
      const int hopeless = tooSmall && finder.HoldsAllItsStarts(box) ? box.right : -1;
      do {
        position = finder.FirstInkedFrom(position + advance);
      } while (position <= hopeless);
      continue;
    }
    const int64_t pixelCount = ink.CountIn(box);
    ink.AdaptTo(box);
    if (pixelCount >= spacing.minSize && pixelCount <= spacing.maxSize)
      segments.push_back({box, pixelCount});
    position = box.right + advance;
  }
  TrimTallCharacters(segments, spacing);
  return segments;
}

}  // namespace Ocr
