// The road of the filters that compute a pixel from a window around it. Everything here throws.
#pragma once

#include <algorithm>

#include "operators/access/borders.h"
#include "operators/pixelwise/masked_transform.h"

// Checks that the source is grey and has a border of `reach` pixels, and fills that.
void PrepareWindowSource(GRImage_struct* source, int reach,
                         BorderMethod method = BorderMethod::kMirror);

// TransformUnderMask for a filter that cannot work in place: the record's destination is apart from
// its source. `filter` may write the whole record; where the mask is 0 the source is put back.
// A failure leaves a destination that is the source or the mask as it was.
void FilterUnderMask(const GRImage_struct* source, const GRImage_struct* mask,
                     GRImage_struct* destination,
                     FunctionRef<void(const PixelOperationRecord&)> filter);

// Calls filter(in, out) for bands of the record's grey pixels, on all cores. `cost` is the time
// that a pixel takes, counted in copies of it.
template <class Filter>
void FilterBands(const PixelOperationRecord& record, size_t cost, Filter filter) {
  ForGreyType(
      record.firstType, [&]<class P, class T = ValueOf<P>>(P) {
        ParallelRowsApart(record.height, 2 * sizeof(T) * cost * record.width,
                          [&](int begin, int end) {
                            filter(FirstOf<T>(record).rows(begin, end),
                                   DestinationOf<T>(record).rows(begin, end));
                          });
      });
}

// What a filter does whose window is the pixel alone.
void CopyRecord(const PixelOperationRecord& record);

// A rectangle around a pixel; an even side reaches further right or down.
struct Window {
  Window(int columns, int rows) : width(std::max(columns, 1)), height(std::max(rows, 1)) {}

  int64_t area() const { return int64_t{width} * height; }
  int reach() const { return std::max(width, height) / 2; }
  // All windows of the pixels of `in`.
  template <class T>
  Plane<T> Covered(Plane<T> in) const {
    return in.part(-(width - 1) / 2, -(height - 1) / 2, in.width + width - 1,
                   in.height + height - 1);
  }

  int width, height;
};
