#include "threshold/magic_wand.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "frame/objects/image_holder.h"
#include "platform/kernels/runs.h"
#include "platform/services/regions/rectangles.h"

namespace {

// Columns of a row that hold the seed or touch marked pixels; `end` lies outside.
struct FillSpan {
  int y, begin, end;
};

// Marks whole runs, so one marked pixel stands for all of its run. `marks` starts as 0, and
// `waiting` has room for some spans.
template <class T>
void SeedFill(Plane<const T> pixels, Plane<uint8_t> marks, Point_struct seed, float tolerance,
              uint8_t mark, bool connectivity8, std::vector<FillSpan>& waiting) {
  const float value = pixels(seed.x, seed.y);
  const T low = Saturate<T>(value - tolerance), high = Saturate<T>(value + tolerance);
  const auto passes = [=](T pixel) { return pixel >= low && pixel <= high; };
  const int reach = connectivity8;

  bool isComplete = true;
  const auto reachFrom = [&](int y, int left, int right) {
    const int from = std::max(left - reach, 0), to = std::min(right + reach, pixels.width);
    const Status status = StatusOf([&] {
      if (y > 0) waiting.push_back({y - 1, from, to});
      if (y + 1 < pixels.height) waiting.push_back({y + 1, from, to});
    });
    isComplete &= status == kSuccess;
  };
  const auto markAllWaiting = [&] {
    while (!waiting.empty()) {
      const auto [y, begin, end] = waiting.back();
      waiting.pop_back();
      const T* const row = pixels.row(y);
      const std::span<uint8_t> marked = marks.line(y);
      for (int x = begin; x < end; ++x) {
        if (marked[x]) {
          x = EndOfRun<uint8_t>(marked.first(end), x, mark);
        } else if (passes(row[x])) {
          int left = x;
          while (left > 0 && passes(row[left - 1])) --left;
          x = int(std::find_if_not(row + x, row + pixels.width, passes) - row);
          std::fill(marked.begin() + left, marked.begin() + x, mark);
          reachFrom(y, left, x);
        }
      }
    }
  };

  waiting.push_back({seed.y, seed.x, seed.x + 1});
  markAllWaiting();
  // Spans that found no memory are found again beside what is marked.
  while (!std::exchange(isComplete, true)) {
    for (int y = 0; y < marks.height; ++y) {
      for (int x = 0, end; x < marks.width; x = end) {
        end = EndOfRun<uint8_t>(marks.line(y), x, marks(x, y));
        if (marks(x, y)) reachFrom(y, x, end), markAllWaiting();
      }
    }
  }
}

}  // namespace

Status MagicWandImpl(const GRImage_struct* source, GRImage_struct* destination, Point_struct seed,
                     float tolerance, uint8_t mark, bool connectivity8) {
  return StatusOf([&] {
    ThrowUnless(IsGrey(source->type) && destination->type == OVRA_IMAGE_U8, kTypeNotSupported);
    std::vector<FillSpan> waiting;
    waiting.reserve(64);  // the first of them, before the old pixels go
    WriteApart(source, destination, [&](GRImage_struct* marks) {
      PrepareDestination(source, marks);
      ThrowIfError(ClearImage(marks));
      if (mark == 0 || !(tolerance >= 0) || !IsInside(source, seed)) return;
      ForGreyType(source->type, [&]<class P>(P) {
        SeedFill(PixelsOf<P>(source), WritablePixelsOf<PixelU8>(marks), seed, tolerance, mark,
                 connectivity8, waiting);
      });
    });
  });
}
