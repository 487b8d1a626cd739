#include "threshold/magic_wand.h"

#include <algorithm>
#include <vector>

#include "frame/objects/image_holder.h"
#include "platform/kernels/runs.h"
#include "platform/services/regions/rectangles.h"

namespace {

// Columns of a row that touch marked pixels; `end` lies outside.
struct FillSpan {
  int y, begin, end;
};

// Marks whole runs, so one marked pixel stands for all of its run. `marks` starts as 0.
template <class T>
void SeedFill(Plane<const T> pixels, Plane<uint8_t> marks, Point_struct seed, float tolerance,
              uint8_t mark, bool connectivity8) {
  const float value = pixels(seed.x, seed.y);
  const T low = Saturate<T>(value - tolerance), high = Saturate<T>(value + tolerance);
  const auto passes = [=](T pixel) { return pixel >= low && pixel <= high; };
  const int reach = connectivity8;

  std::vector<FillSpan> waiting{{seed.y, seed.x, seed.x + 1}};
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
        const int from = std::max(left - reach, 0), to = std::min(x + reach, pixels.width);
        if (y > 0) waiting.push_back({y - 1, from, to});
        if (y + 1 < pixels.height) waiting.push_back({y + 1, from, to});
      }
    }
  }
}

}  // namespace

Status MagicWandImpl(const GRImage_struct* source, GRImage_struct* destination, Point_struct seed,
                     float tolerance, uint8_t mark, bool connectivity8) {
  return StatusOf([&] {
    ThrowUnless(IsGrey(source->type) && destination->type == OVRA_IMAGE_U8, kTypeNotSupported);
    WriteApart(source, destination, [&](GRImage_struct* marks) {
      PrepareDestination(source, marks);
      ThrowIfError(ClearImage(marks));
      if (mark == 0 || !(tolerance >= 0) || !IsInside(source, seed)) return;
      ForGreyType(source->type, [&]<class P>(P) {
        SeedFill(PixelsOf<P>(source), WritablePixelsOf<PixelU8>(marks), seed, tolerance, mark,
                 connectivity8);
      });
    });
  });
}
