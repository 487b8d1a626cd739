/*
 * Turns grey images into local contrast, either a limited horizontal gradient or the difference
 * from the window's mean. Prefiltered chooses the filter and runs it on bands of rows in parallel.
 * Each band writes its own rows alone and reads its neighbours' rows from the source, so the bands
 * don't depend on each other. Without a filter, the source's pixels are passed on.
 */
#include "stereo/matching/prefilters.h"

#include "frame/parallel.h"
#include "stereo/matching/work_rows.h"

namespace Stereo {
namespace {

KERNEL void GradientRow(const uint8_t* above, const uint8_t* row, const uint8_t* below, int width,
                        int16_t cap, uint8_t* out) {
  LANES for (int x = 1; x < width - 1; ++x) {
    // The sum stays within 4 * 255 = 1020 either way, so 16 bits hold it.
    const int16_t gradient = int16_t(above[x + 1] - above[x - 1] + 2 * (row[x + 1] - row[x - 1]) +
                                     below[x + 1] - below[x - 1]);
    out[x] = uint8_t(Limited<int16_t>(gradient, int16_t(-cap), cap) + cap);
  }
}

// Rows are mirrored at the edges. They count in pairs, so an odd last one has no contrast.
void ApplyXSobelPrefilter(Plane<const uint8_t> in, int cap, Plane<uint8_t> out, int begin,
                          int end) {
  const int evenHeight = in.height / 2 * 2;
  for (int y = begin; y < end; ++y) {
    if (y < evenHeight) {
      // Row -1 becomes row 1, and the row after the last becomes the one before it. An image of
      // one row never gets here, as its evenHeight is 0.
      XSobelRow(in, std::abs(y - 1), y, y + 1 < in.height ? y + 1 : y - 1, cap, out.row(y));
    } else {
      std::fill_n(out.row(y), in.width, cap);
    }
  }
}

// Four times the difference between a pixel, smoothed with its four neighbours, and the mean of its
// window:
//        1
//   ( 1  4  1 ) / 8  -  sum of the window / pixels of the window
//        1
// The weights are whole numbers, in 10 bits of fixed point; results depend on how they round.
class NormalizedResponse {
 public:
  NormalizedResponse(Plane<const uint8_t> in, int window, int cap)
      : in_(in),
        window_(window),
        cap_(cap),
        rows_(in.width + window, kRowCount, 0),
        windowSums_(window, in.width) {}

  // Call this once per object: the column sums must start at zero and aren't cleared at the end.
  KERNEL void Apply(Plane<uint8_t> out, int begin, int end) const {
    const int reach = window_ / 2, width = in_.width, cap = cap_;
    const int eighth = window_ * window_ / 8;                      // of the window's pixels
    // Window 9 gives eighth = 10, sumWeight = 1034 / 20 = 51 and smoothWeight = 510. A window
    // below 3 would divide by zero.
    const int sumWeight = ((1 << kBits) + eighth) / (2 * eighth);  // of 4 / pixels, rounded
    const int smoothWeight = eighth * sumWeight;
    int32_t *const sums = rows_[kSums], *const row = rows_[kPadded];
    // Adds all rows of the first window but its last, which the loop below adds.
    for (int y = begin - reach; y < begin + reach; ++y) AddToColumns(y, 1);
    for (int y = begin; y < end; ++y) {
      AddToColumns(y + reach, 1);
      windowSums_(rows_[kColumns], sums, width);
      AddToColumns(y - reach, -1);
      // Uses the same work row as AddToColumns, so it has to follow both calls. With one pixel of
      // padding, row[x + 1] is pixel x.
      PadRow(Row(y), width, 1, 1, row);
      const uint8_t *above = Row(y - 1), *below = Row(y + 1);
      uint8_t* const result = out.row(y);
      LANES for (int x = 0; x < width; ++x) {
        const int smooth = row[x] + 4 * row[x + 1] + row[x + 2] + above[x] + below[x];
        result[x] = uint8_t(
            Limited((smooth * smoothWeight - sums[x] * sumWeight) >> kBits, -cap, cap) + cap);
      }
    }
  }

 private:
  static constexpr int kBits = 10;
  enum { kPadded, kColumns, kSums, kRowCount };

  // Repeats the first and last rows for windows that reach over the edge.
  const uint8_t* Row(int y) const { return in_.row(Limited(y, 0, in_.height - 1)); }
  KERNEL_INLINE void AddToColumns(int y, int sign) const {
    int32_t *const padded = rows_[kPadded], *const columns = rows_[kColumns];
    PadRow(Row(y), in_.width, window_ / 2, window_ / 2, padded);
    InBlocks(in_.width + window_ - 1, [=](ptrdiff_t x) { columns[x] += sign * padded[x]; });
  }

  Plane<const uint8_t> in_;
  int window_, cap_;
  WorkRows<int32_t> rows_;
  WindowSums<int32_t> windowSums_;
};

}  // namespace

void XSobelRow(Plane<const uint8_t> image, int above, int y, int below, int cap, uint8_t* out) {
  GradientRow(image.row(above), image.row(y), image.row(below), image.width, int16_t(cap), out);
  out[0] = out[image.width - 1] = uint8_t(cap);
}

Prefiltered::Prefiltered(const GRImage_struct* source, const PrefilterOptions_struct& options)
    : pixels_(PixelsOf<PixelU8>(source)) {
  if (options.prefilterType == OVRA_PREFILTER_NONE) return;
  ThrowIfError(ResizeImage(filtered_, source->width, source->height));
  const Plane<uint8_t> out = WritablePixelsOf<PixelU8>(filtered_);
  ParallelRows(out.height, 4 * size_t(out.width), [&](int begin, int end) {
    if (options.prefilterType == OVRA_PREFILTER_X_SOBEL)
      return ApplyXSobelPrefilter(pixels_, options.prefilterCap, out, begin, end);
    // Each band needs its own object, because the work rows and sums are changed as it goes.
    NormalizedResponse(pixels_, options.prefilterSize, options.prefilterCap).Apply(out, begin, end);
  });
  // Only now, since the bands read their input through pixels_.
  pixels_ = out;
}

}  // namespace Stereo
