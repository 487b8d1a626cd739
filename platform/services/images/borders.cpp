/*
 * Fills the border around an image's pixels by copying the edge, mirroring the inside or repeating
 * one value. The public functions go through ForBorder, which turns the pixel type into a plane of
 * values of that size; negative positions in it reach the border. Copying and mirroring share
 * ExtendIntoBorder and differ only in how they choose the source position.
 */
#include <algorithm>
#include <cstring>

#include "platform/services/images/image_object.h"

namespace {

// Calls fill(pixels, border) unless there is nothing to fill. The pixels do not count as changed.
template <class Fill>
Status ForBorder(GRImage_struct* image, const Fill& fill) {
  return StatusOf([&] {
    // Noted before the early return, so it also happens when there is no border to fill.
    AttachmentsOf(image).NoteInfoWritten();
    if (image->border == 0 || !HasPixels(image)) return;
    ForPixelSize(
        image->type, [&]<class P, class T = ValueOf<P>>(P) {
          fill(Plane<T>{static_cast<T*>(image->pixels), image->pixelsPerLine, image->width,
                        image->height},
               image->border);
        });
  });
}

// Every border column and row repeats the one inside that sourceOf(position, size) names.
template <class SourceOf>
Status ExtendIntoBorder(GRImage_struct* image, SourceOf sourceOf) {
  return ForBorder(image, [&](auto pixels, int border) {
    const int width = pixels.width, height = pixels.height;
    // Columns come first, for the image's own rows only. The loop after this copies whole rows
    // with their side borders, which must be filled by then to give the corners the right values.
    for (int y = 0; y < height; ++y) {
      auto* const row = pixels.row(y);
      for (int i = 0; i < border; ++i) {
        for (int x : {-1 - i, width + i}) row[x] = row[sourceOf(x, width)];
      }
    }
    for (int i = 0; i < border; ++i) {
      for (int y : {-1 - i, height + i}) {
        std::copy_n(&pixels(-border, sourceOf(y, height)), width + 2 * border, &pixels(-border, y));
      }
    }
  });
}

}  // namespace

Status CopyBorder(GRImage_struct* image) {
  return ExtendIntoBorder(image,
                          [](int position, int size) { return position < 0 ? 0 : size - 1; });
}

Status MirrorBorder(GRImage_struct* image) {
  return ExtendIntoBorder(image, [](int64_t position, int64_t size) {
    // The edge itself is repeated: for size 3, positions -1, -2 and -3 give 0, 1 and 2, while 3
    // gives 2 and 4 gives 1. The pattern recurs every 2 * size, so a border wider than the image
    // still finds a source inside.
    if (position < 0) position = -1 - position;
    if (position >= 2 * size) position %= 2 * size;
    return int(position < size ? position : 2 * size - 1 - position);
  });
}

Status FillBorder(GRImage_struct* image, const void* pixel) {
  if (image && !pixel) return kNullPointer;
  return ForBorder(image, [&]<class T>(Plane<T> pixels, int border) {
    T value;
    std::memcpy(&value, pixel, sizeof value);
    for (int y = -border; y < pixels.height + border; ++y) {
      const bool besidePixels = y >= 0 && y < pixels.height;
      // Above and below the image one run covers the left border and the width: with border 2 and
      // width 5, that is 7 values, then 2 more on the right.
      std::fill_n(&pixels(-border, y), besidePixels ? border : border + pixels.width, value);
      std::fill_n(&pixels(pixels.width, y), border, value);
    }
  });
}

Status ClearBorder(GRImage_struct* image) {
  // FillBorder reads as many bytes as a pixel has, so this must be no smaller than the largest
  // pixel.
  const uint64_t zero = 0;
  return FillBorder(image, &zero);
}
