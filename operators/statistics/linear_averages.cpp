/*
 * Averages a rectangle along its columns, rows and both diagonals in one pass over the pixels. The
 * lists of the wanted families are zeroed first, because sums build up in them directly; a family
 * not wanted is an empty span, which the pass skips. The sums become means only after the pass,
 * when each is divided by the number of pixels that went into it.
 */
#include "operators/statistics/linear_averages.h"

#include "platform/services/regions/rectangles.h"

namespace {

// Empty for a family that is not wanted.
struct Sums {
  std::span<float> columns, rows, rising, falling;
};

// `first` is the entry that takes the row's first pixel; shifting it by one per row turns column
// sums into diagonal sums.
template <class T>
KERNEL_INLINE void AddRow(std::span<const T> row, std::span<float> sums, int first) {
  if (sums.empty()) return;
  const size_t width = row.size();
  LANES for (size_t x = 0; x < width; ++x) sums[first + x] += row[x];
}

constexpr int kRowsAtOnce = 8;

// Up to kRowsAtOnce rows. Each addition waits for the one before it, so the rows advance together;
// only integers that single precision sums exactly may take any order.
template <class T>
KERNEL_INLINE void SumRows(Plane<const T> pixels, float* sums) {
  // Within these widths a row's sum stays below 2^24, up to which a float holds each integer:
  // 65536 * 255 = 16711680 and 256 * 65535 = 16776960.
  if (std::is_integral_v<T> && pixels.width <= (sizeof(T) == 1 ? 1 << 16 : 1 << 8)) {
    for (int y = 0; y < pixels.height; ++y) {
      int32_t sum = 0;
      for (int x = 0; x < pixels.width; ++x) sum += int32_t(pixels(x, y));
      sums[y] = float(sum);
    }
    return;
  }
  const T* rows[kRowsAtOnce];
  // A short last batch repeats its bottom row to keep the inner loop at a fixed length; the
  // surplus sums are not copied out.
  for (int y = 0; y < kRowsAtOnce; ++y) rows[y] = pixels.row(std::min(y, pixels.height - 1));
  float running[kRowsAtOnce] = {};
  for (int x = 0; x < pixels.width; ++x) {
    for (int y = 0; y < kRowsAtOnce; ++y) running[y] += rows[y][x];
  }
  std::copy_n(running, pixels.height, sums);
}

template <class T>
KERNEL void Accumulate(Plane<const T> pixels, Sums sums) {
  for (int y = 0; y < pixels.height; ++y) {
    // Ten rows make two batches: eight rows at y = 0 and two at y = 8.
    if (!sums.rows.empty() && y % kRowsAtOnce == 0)
      SumRows(pixels.rows(y, y + std::min(kRowsAtOnce, pixels.height - y)), &sums.rows[y]);
    AddRow(pixels.line(y), sums.columns, 0);
    // Pixel (x, y) goes to entry x + y here and to x + height - 1 - y for the falling family. Both
    // end at width + height - 2, which sets the size of those lists.
    AddRow(pixels.line(y), sums.rising, y);
    AddRow(pixels.line(y), sums.falling, pixels.height - 1 - y);
  }
}

std::span<float> Zeroed(TypedArray1D<float>& list, bool wanted, size_t size) {
  list.Resize(wanted ? size : 0);
  std::ranges::fill(list, 0.f);
  return list;
}

// A diagonal grows from one corner, stays at the shorter side's length and shrinks again. A 3 by 2
// rectangle has four, with 1, 2, 2 and 1 pixels.
void DivideDiagonals(std::span<float> sums, size_t longest) {
  for (size_t k = 0; k < sums.size(); ++k)
    sums[k] /= float(std::min({k + 1, longest, sums.size() - k}));
}

}  // namespace

Status LinearAveragesImpl(const GRImage_struct* image, const RectBounds& bounds, int32_t mode,
                          TypedArray1D<float>& columns, TypedArray1D<float>& rows,
                          TypedArray1D<float>& rising, TypedArray1D<float>& falling) {
  const Status status = StatusOf([&] {
    ThrowUnless(mode >= 1 && mode <= OVRA_ALL_AVERAGES, kBadLinearAveragesMode);
    const RectBounds part = Intersection(bounds, BoundsOf(image));
    // Must come before the lists are resized, since an empty part leaves them untouched.
    if (IsEmpty(part)) return;
    const size_t width = part.right - part.left, height = part.bottom - part.top;
    const Sums sums{Zeroed(columns, mode & OVRA_COLUMN_AVERAGES, width),
                    Zeroed(rows, mode & OVRA_ROW_AVERAGES, height),
                    Zeroed(rising, mode & OVRA_RISING_AVERAGES, width + height - 1),
                    Zeroed(falling, mode & OVRA_FALLING_AVERAGES, width + height - 1)};
    ForGreyType(image->type,
                [&]<class P>(P) { Accumulate(PartOf(PixelsOf<P>(image), part), sums); });
    for (float& sum : sums.columns) sum /= float(height);
    for (float& sum : sums.rows) sum /= float(width);
    DivideDiagonals(sums.rising, std::min(width, height));
    DivideDiagonals(sums.falling, std::min(width, height));
  });
  if (status != kSuccess) {
    // The lists may already be resized and zeroed when a failure comes, so they are emptied rather
    // than left looking like results.
    for (auto* list : {&columns, &rows, &rising, &falling}) list->Reset();
  }
  return status;
}
