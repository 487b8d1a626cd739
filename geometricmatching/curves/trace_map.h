// Which pixels a trace may enter.
#pragma once

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "frame/parallel.h"
#include "ovra/types.h"
#include "platform/services/runtime/large_lists.h"

namespace GeometricMatching {

enum class Mark : uint8_t {
  kFree,
  kTaken,     // by a finished chain
  kCorridor,  // where a second trace may go
  kForward,   // the first half of the chain being traced
  kBackward,  // its second half
  kBlocked    // outside the region, or too near the edge of the image
};

// A mark for each pixel of an area of the image, and for a margin of blocked ones around it.
class TraceMap {
 public:
  static constexpr int kMargin = 2;

  // The area starts with `mark`.
  TraceMap(const RectBounds& area, Mark mark)
      : step_(area.right - area.left + 2 * kMargin),
        origin_((kMargin - area.top) * step_ + kMargin - area.left),
        marks_(NewLargeArray<Mark>(step_ * (area.bottom - area.top + 2 * kMargin))) {
    const int rows = area.bottom - area.top + 2 * kMargin;
    ParallelRows(rows, step_, [&](int begin, int end) {
      for (int y = begin; y < end; ++y) {
        Mark* const row = marks_.get() + y * step_;
        const bool inside = y >= kMargin && y < rows - kMargin;
        std::fill_n(row, kMargin, Mark::kBlocked);
        std::fill_n(row + kMargin, step_ - 2 * kMargin, inside ? mark : Mark::kBlocked);
        std::fill_n(row + step_ - kMargin, kMargin, Mark::kBlocked);
      }
    });
  }

  Mark& operator[](Point_struct at) { return marks_[origin_ + at.y * step_ + at.x]; }
  Mark operator[](Point_struct at) const { return marks_[origin_ + at.y * step_ + at.x]; }

  void MarkPixels(std::span<const Point_struct> pixels, Mark mark) {
    for (const Point_struct pixel : pixels) (*this)[pixel] = mark;
  }
  // All that is not blocked within kMargin of a chain of neighbouring pixels.
  void MarkBlocks(std::span<const Point_struct> pixels, Mark mark) {
    ForEachAround(pixels, [mark](Mark& old) { old = old == Mark::kBlocked ? old : mark; });
  }

  // The same with kCorridor, until closing brings back what was there.
  void OpenCorridor(std::span<const Point_struct> pixels) {
    ForEachAround(pixels, [this](Mark& old) {
      if (old <= Mark::kTaken) covered_.emplace_back(&old, std::exchange(old, Mark::kCorridor));
    });
  }
  void CloseCorridor() {
    for (const auto& [place, old] : covered_) *place = old;
    covered_.clear();
  }

 private:
  // A step to the next pixel brings at most two new sides of its block.
  void ForEachAround(std::span<const Point_struct> pixels, auto visit) {
    const auto line = [&](Point_struct first, ptrdiff_t stride) {
      Mark* mark = &(*this)[first];
      for (int i = 0; i <= 2 * kMargin; ++i) visit(mark[i * stride]);
    };
    if (pixels.empty()) return;
    Point_struct last = pixels.front();
    for (int dy = -kMargin; dy <= kMargin; ++dy) line({last.x - kMargin, last.y + dy}, 1);
    for (const Point_struct at : pixels) {
      line({at.x > last.x ? at.x + kMargin : at.x - kMargin, at.y - kMargin}, step_);
      line({at.x - kMargin, at.y > last.y ? at.y + kMargin : at.y - kMargin}, 1);
      last = at;
    }
  }

  ptrdiff_t step_, origin_;
  LargeArray<Mark> marks_;
  std::vector<std::pair<Mark*, Mark>> covered_;  // by the corridor
};

}  // namespace GeometricMatching
