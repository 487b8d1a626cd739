/*
 * Moves a picture by whole pixels and fills what it uncovers. ShiftImpl checks the type, has the
 * destination redrawn at the source's size, and within that redraw moves the overlays first and
 * the pixels second. Rows are written in parallel, so source and target pixels must not share
 * memory.
 */
#include "operators/geometric/shift.h"

#include <algorithm>
#include <cstdlib>

#include "operators/geometric/redraw.h"
#include "platform/services/attachments/overlays.h"

namespace {

// Every pixel is written once.
template <class T>
void ShiftPixels(Plane<const T> in, Plane<T> out, int dx, int dy, T fill) {
  if (out.empty()) return;
  // Clamping first keeps std::abs away from INT32_MIN and kept from going negative.
  dx = std::clamp(dx, -out.width, out.width);
  // Width 3 and dx -1 give left 0, right 1 and kept 2: the copy starts at source column 1 and one
  // pixel is filled after it.
  const int left = std::max(dx, 0), right = std::max(-dx, 0), kept = out.width - std::abs(dx);
  ParallelRows(out.height, 2 * sizeof(T) * out.width, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      // In 64 bits, as y minus a dy of INT32_MIN does not fit an int.
      const int64_t from = int64_t{y} - dy;
      T* next = out.row(y);
      if (from >= 0 && from < in.height) {
        next = std::fill_n(next, left, fill);
        next = std::copy_n(in.row(int(from)) + right, kept, next);
      }
      // For a row that comes from outside the source, next is still at the start, so this fills
      // the whole row.
      std::fill(next, out.row(y) + out.width, fill);
    }
  });
}

}  // namespace

Status ShiftImpl(const GRImage_struct* source, GRImage_struct* destination, int32_t dx, int32_t dy,
                 float greyFill, uint32_t colourFill) {
  return StatusOf([&] {
    RequireGreyOrPacked(source);
    RedrawSameType(source, destination, source->width, source->height, [&](auto* target) {
      ThrowIfError(ShiftAndDuplicateImOverlays(source, target, {dx, dy}));
      ForGreyOrPackedType(source->type, [&]<class P>(P) {
        ShiftPixels(PixelsOf<P>(source), WritablePixelsOf<P>(target), dx, dy,
                    FillPixel<P>(greyFill, colourFill));
      });
    });
  });
}
