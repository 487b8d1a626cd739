// Which pixels a trace may enter.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "ovra/types.h"

namespace GeometricMatching {

enum class Mark : uint8_t {
  kFree,
  kTaken,     // by a finished chain; or outside the corridor
  kForward,   // the first half of the chain being traced
  kBackward,  // its second half
  kBlocked    // outside the region, or too near the edge of the image
};

// A mark for each pixel of an area of the image, and for a margin of blocked ones around it.
class TraceMap {
 public:
  static constexpr int kMargin = 2;

  // All blocked.
  explicit TraceMap(const RectBounds& area)
      : step_(area.right - area.left + 2 * kMargin),
        origin_((kMargin - area.top) * step_ + kMargin - area.left),
        marks_(step_ * (area.bottom - area.top + 2 * kMargin), Mark::kBlocked) {}

  Mark& operator[](Point_struct at) { return marks_[origin_ + at.y * step_ + at.x]; }
  Mark operator[](Point_struct at) const { return marks_[origin_ + at.y * step_ + at.x]; }

  void Replace(Mark from, Mark to) { std::ranges::replace(marks_, from, to); }

  void MarkPixels(std::span<const Point_struct> pixels, Mark mark) {
    for (const Point_struct pixel : pixels) (*this)[pixel] = mark;
  }
  // All within kMargin of the pixels that is not blocked.
  void MarkBlocks(std::span<const Point_struct> pixels, Mark mark) {
    for (const auto [x, y] : pixels) {
      for (int dy = -kMargin; dy <= kMargin; ++dy) {
        for (Mark& old : std::span(&(*this)[{x - kMargin, y + dy}], 2 * kMargin + 1))
          old = old == Mark::kBlocked ? old : mark;
      }
    }
  }

 private:
  ptrdiff_t step_, origin_;
  std::vector<Mark> marks_;
};

}  // namespace GeometricMatching
