/*
 * Samples an image at one batch of positions. SampleBatch picks a kernel by interpolation, width
 * and pixel type, and each position is moved to the nearest one inside before it becomes an
 * offset, which keeps the reads within the image. Integers are blended from four pixels packed in
 * one word, floats and colours from separate corners. The templates are defined here and not in
 * the header, so a new combination of types needs its own line at the end in order to link.
 */
#include "geometry/sampling/sampling.h"

#include <cstring>

// Each kernel locates all its pixels, then fetches them, and blends them last, if at all: only the
// fetch is scalar.
namespace {

// The capacity does not depend on the precision, so buffers of this size hold a batch of doubles
// as well.
constexpr int kBatch = PointBatch<float>::kCapacity;

template <class T, class Out, class Real>
KERNEL void SampleNearest(Plane<const T> image, SampleBounds<Real> bounds,
                          const PointBatch<Real>& points, Out* out) {
  const int count = points.count;
  alignas(64) ptrdiff_t offsets[kBatch];
  LANES for (int i = 0; i < count; ++i) {
    const auto [x, y] = bounds.Nearest({points.x[i], points.y[i]});
    // The row is multiplied in ptrdiff_t: row 50000 at a step of 50000 is beyond the range of int.
    offsets[i] = RoundHalfAway(y) * ptrdiff_t{int(image.step)} + RoundHalfAway(x);
  }
  for (int i = 0; i < count; ++i) out[i] = ConvertSample<Out>(image.first[offsets[i]]);
}

// Both fetch two neighbours with one read, so the image must be two pixels wide.
//
// Integers have no value that counts in spite of a weight of 0. So a position in the last column or
// row belongs to the cell before it, and the pixels below one that lies on a row may be read.
template <std::integral T, class Out, class Real>
KERNEL void SampleBilinear(Plane<const T> image, SampleBounds<Real> bounds,
                           const PointBatch<Real>& points, Out* out) {
  constexpr int kBits = 8 * sizeof(T);
  using Pair = std::conditional_t<kBits == 8, uint16_t, uint32_t>;
  using WideCell = std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>;
  using Cell = std::conditional_t<kBits == 8, uint32_t, WideCell>;  // signed if its pixels are
  // The last column at which a read of two pixels still ends inside the row.
  const int count = points.count, lastPair = image.width - 2;
  const int lastRow = std::max(image.height - 2, 0);
  const ptrdiff_t step = int(image.step);
  alignas(64) ptrdiff_t offsets[kBatch];
  alignas(64) Real fx[kBatch], fy[kBatch];
  LANES for (int i = 0; i < count; ++i) {
    const auto [x, y] = bounds.Nearest({points.x[i], points.y[i]});
    const int column = int(x), row = int(y);
    // In the last column the cell moves one to the left and the weight grows by 1. With a width of
    // 10, x = 9 gives the pair 8 and 9 with fx = 1, so pixel 9 counts alone.
    fx[i] = x - Real(column) + Real(column > lastPair);
    fy[i] = y - Real(row) + Real(row > lastRow);
    offsets[i] = std::min(row, lastRow) * step + std::min(column, lastPair);
  }

  alignas(64) Cell cells[kBatch];
  const T* const upper = image.first;
  // A single row has none below it. Reading the same row twice is harmless, as fy is 0 there.
  const T* const lower = image.height > 1 ? upper + step : upper;
#pragma GCC unroll 4
  for (int i = 0; i < count; ++i) {
    Pair above, below;
    std::memcpy(&above, upper + offsets[i], sizeof above);
    std::memcpy(&below, lower + offsets[i], sizeof below);
    // Bytes 10, 11 above and 20, 21 below become 0x15140B0A. The lower pair is widened first,
    // since a 32-bit value cannot be shifted by 32.
    cells[i] = Cell(above | uint64_t{below} << 2 * kBits);
  }

  LANES for (int i = 0; i < count; ++i) {
    const Cell all = cells[i];
    // The left shift drops the pixels above pixel k, and the right shift drops those below it and
    // extends the sign of signed cells. In 0x15140B0A, k = 1 gives 0x0B0A0000 and then 11.
    const auto pixel = [all](int k) { return int(Cell(all << (3 - k) * kBits) >> 3 * kBits); };
    const BilinearCell<int, Real> cell{pixel(0), pixel(1), pixel(2), pixel(3), fx[i], fy[i]};
    out[i] = cell.template Blend<Out>();
  }
}

template <class T, class Out, class Real>
KERNEL void SampleBilinear(Plane<const T> image, SampleBounds<Real> bounds,
                           const PointBatch<Real>& points, Out* out) {
  const int count = points.count, step = int(image.step), lastPair = image.width - 2;
  alignas(64) ptrdiff_t offsets[kBatch];
  alignas(64) int toLower[kBatch], inLastColumn[kBatch];
  alignas(64) Real fx[kBatch], fy[kBatch];
  int touchesLastColumn = 0;
  LANES for (int i = 0; i < count; ++i) {
    const auto [x, y] = bounds.Nearest({points.x[i], points.y[i]});
    const int column = int(x), row = int(y);
    fx[i] = x - Real(column);
    fy[i] = y - Real(row);
    offsets[i] = row * ptrdiff_t{step} + std::min(column, lastPair);
    // On a whole row the lower pair is read from the upper one. That keeps the last row from
    // reading beyond the image, and a NaN below from spoiling the blend.
    toLower[i] = fy[i] != 0 ? step : 0;
    inLastColumn[i] = column > lastPair;
    touchesLastColumn |= inLastColumn[i];
  }

  alignas(64) T upper[kBatch][2], lower[kBatch][2];
  for (int i = 0; i < count; ++i) {
    std::memcpy(upper[i], image.first + offsets[i], 2 * sizeof(T));
    std::memcpy(lower[i], image.first + offsets[i] + toLower[i], 2 * sizeof(T));
  }
  if (touchesLastColumn) {
    for (int i = 0; i < count; ++i) {
      // The pair was read one column early, so its second pixel is the wanted one. Copied to the
      // front, it fills both places, and the neighbour to the left has no influence.
      upper[i][0] = upper[i][inLastColumn[i]];
      lower[i][0] = lower[i][inLastColumn[i]];
    }
  }

  LANES for (int i = 0; i < count; ++i) {
    const BilinearCell<T, Real> cell{upper[i][0], upper[i][1], lower[i][0],
                                     lower[i][1], fx[i],       fy[i]};
    out[i] = cell.template Blend<Out>();
  }
}

}  // namespace

template <class T, class Out, class Real>
void SampleBatch(Plane<const T> image, uint32_t interpolation, const PointBatch<Real>& points,
                 Out* out) {
  const SampleBounds<Real> bounds(image);
  if (interpolation == kZeroOrder) return SampleNearest(image, bounds, points, out);
  // The bilinear kernels read pairs, which a single column does not have.
  if (image.width > 1) return SampleBilinear(image, bounds, points, out);
  for (int i = 0; i < points.count; ++i) {
    out[i] = BilinearInterpolator::Sample<Out>(image, bounds.Nearest({points.x[i], points.y[i]}));
  }
}

#define INSTANTIATE(T, Out, Real) \
  template void SampleBatch(Plane<const T>, uint32_t, const PointBatch<Real>&, Out*)
#define INSTANTIATE_FOR(T)  \
  INSTANTIATE(T, T, float); \
  INSTANTIATE(T, T, double)
// Conversions between types exist for double positions only, in both directions.
#define INSTANTIATE_BETWEEN(A, B) \
  INSTANTIATE(A, B, double);      \
  INSTANTIATE(B, A, double)

INSTANTIATE_FOR(uint8_t);
INSTANTIATE_FOR(int16_t);
INSTANTIATE_FOR(uint16_t);
INSTANTIATE_FOR(float);
INSTANTIATE_FOR(RGB_struct);
INSTANTIATE_FOR(HSL_struct);
INSTANTIATE_FOR(RGBU64_struct);
INSTANTIATE_BETWEEN(uint8_t, int16_t);
INSTANTIATE_BETWEEN(uint8_t, float);
INSTANTIATE_BETWEEN(int16_t, float);
INSTANTIATE(uint8_t, double, double);
