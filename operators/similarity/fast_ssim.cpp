// Sums over the window's rows are kept for each column and slide down the image; each row of
// windows adds them up over the window's columns. All of them are exact.
#include <bit>
#include <cstring>
#include <vector>

#include "operators/similarity/ssim_windows.h"
#include "platform/kernels/numbers.h"

namespace ssim {
namespace {

constexpr double kStructureConstant = 24.5225;  // not the normal index's 58.5225
constexpr int kLargestWindowIn32Bits = 128;     // 128^2 x 2 x 255^2 < 2^31

// What is summed: the pixels, the squares of both gradients, and the product of the gradients.
enum Term { kA, kB, kSquares, kProduct, kTerms };

// Rows of zeros that begin on cache lines. A spare line keeps wide rows out of one cache set.
template <class T>
class ScratchRows {
 public:
  ScratchRows(int width, int height)
      : width_(width),
        height_(height),
        step_((width / kLine + 1) * ptrdiff_t{kLine}),
        lines_(step_ / kLine * height) {}

  Plane<T> plane() { return {reinterpret_cast<T*>(lines_.data()), step_, width_, height_}; }

 private:
  static constexpr int kLine = 64 / sizeof(T);
  struct alignas(64) Line {
    T values[kLine];
  };

  int width_, height_;
  ptrdiff_t step_;
  std::vector<Line> lines_;
};

// A row of both images with its gradient magnitudes.
struct GradientRows {
  const uint8_t *a, *b;
  uint8_t *gradientA, *gradientB;
};

// The larger plus a quarter of the smaller difference to the diagonal neighbours above, at most
// 255. The top row has none; the outer columns have none either and are not written.
KERNEL_INLINE void RobertsGradientRow(Plane<const uint8_t> image, int y, uint8_t* gradient) {
  if (y == 0) {
    std::memset(gradient, 0, image.width);
    return;
  }
  const uint8_t *row = image.row(y), *above = image.row(y - 1);
  const auto fill = [=](int begin, int count) __attribute__((always_inline)) {
    LANES for (int x = begin; x < begin + count; ++x) {
      const uint8_t rising = AbsoluteDifference(row[x], above[x + 1]);
      const uint8_t falling = AbsoluteDifference(row[x], above[x - 1]);
      const uint8_t larger = std::max(rising, falling), quarter = std::min(rising, falling) >> 2;
      gradient[x] = larger + std::min(quarter, uint8_t(~larger));
    }
  };
  constexpr int kBlock = 64;
  const int inner = image.width - 2;
  if (inner < kBlock) return fill(1, inner);
  fill(1, inner / kBlock * kBlock);
  fill(1 + inner - kBlock, kBlock);  // overlapping is cheaper than single pixels
}

// `scratch` holds two rows that were 0 at first.
KERNEL_INLINE GradientRows RowsAt(const Windows& windows, int y, Plane<uint8_t> scratch) {
  const GradientRows rows{windows.first.row(y), windows.second.row(y), scratch.row(0),
                          scratch.row(1)};
  RobertsGradientRow(windows.first, y, rows.gradientA);
  RobertsGradientRow(windows.second, y, rows.gradientB);
  return rows;
}

// Says that 16-bit lanes suffice.
KERNEL_INLINE int Product(uint8_t a, uint8_t b) { return uint16_t(a * b); }

template <class T>
KERNEL_INLINE void SlideDown(Plane<T> columns, GradientRows in, GradientRows out) {
  LANES for (int x = 0; x < columns.width; ++x) {
    const uint8_t inA = in.gradientA[x], inB = in.gradientB[x];
    const uint8_t outA = out.gradientA[x], outB = out.gradientB[x];
    columns(x, kA) += in.a[x] - out.a[x];
    columns(x, kB) += in.b[x] - out.b[x];
    columns(x, kSquares) +=
        Product(inA, inA) + Product(inB, inB) - Product(outA, outA) - Product(outB, outB);
    columns(x, kProduct) += Product(inA, inB) - Product(outA, outB);
  }
}

// sums[x] becomes the sum of the n values from values[x] on. Each bit of n doubles the length of
// the sums so far, which unlike a running sum is done for many columns at once.
template <class T>
KERNEL_INLINE void SumAlong(const T* values, int width, int n, T* sums, T* spare) {
  if (n == 1) std::copy_n(values, width, sums);
  const T* halves = values;
  for (int bit = std::bit_width(unsigned(n)) - 2; bit >= 0; --bit) {
    const int length = n >> bit, half = length / 2, count = width - length + 1;
    T* const out = bit % 2 ? spare : sums;
    if (length % 2) {
      const T* const last = values + length - 1;
      LANES for (int x = 0; x < count; ++x) out[x] = halves[x] + halves[x + half] + last[x];
    } else {
      LANES for (int x = 0; x < count; ++x) out[x] = halves[x] + halves[x + half];
    }
    halves = out;
  }
}

// Rates row `y` of the windows from the sums of its columns.
template <class T>
KERNEL_INLINE void FastSSIMRow(const Windows& windows, int y, Plane<T> columns, Plane<T> boxes) {
  const int n = windows.size;
  const double k1 = n * kLuminanceConstant * n * n * n, k2 = n * kStructureConstant * n;
  for (int term = 0; term < kTerms; ++term)
    SumAlong(columns.row(term), columns.width, n, boxes.row(term), boxes.row(kTerms));
  for (int left = 0; left < windows.columns; left += kStrip) {
    RateStrip(windows, left, y, [&](int i) {
      const int x = left + i;
      return Factors{Luminance(boxes(x, kA), boxes(x, kB), k1),
                     (2.0 * boxes(x, kProduct) + k2) / (boxes(x, kSquares) + k2)};
    });
  }
}

// `columns` has a row for each term, `boxes` one more and `scratch` five; all are 0.
template <class T>
KERNEL void RateBand(const Windows& windows, int begin, int end, Plane<T> columns, Plane<T> boxes,
                     Plane<uint8_t> scratch) {
  uint8_t* const zeros = scratch.row(4);
  for (int y = begin; y < end + windows.size - 1; ++y) {
    const int top = y - windows.size + 1;
    const GradientRows leaving = top > begin ? RowsAt(windows, top - 1, scratch.rows(2, 4))
                                             : GradientRows{zeros, zeros, zeros, zeros};
    SlideDown(columns, RowsAt(windows, y, scratch.rows(0, 2)), leaving);
    if (top >= begin) FastSSIMRow(windows, top, columns, boxes);
  }
}

template <class T>
void FastSSIMRows(const Windows& windows, int begin, int end) {
  const int width = windows.first.width;
  ScratchRows<T> columns(width, kTerms), boxes(width, kTerms + 1);
  ScratchRows<uint8_t> scratch(width, 5);
  RateBand(windows, begin, end, columns.plane(), boxes.plane(), scratch.plane());
}

}  // namespace
}  // namespace ssim

Status FastSSIMImpl(const GRImage_struct* first, const GRImage_struct* second, GRImage_struct* map,
                    int32_t windowSize, double& score, SSIMComponents& components) {
  using namespace ssim;
  const Method fast{
      /*needsOddSize=*/false, /*costOfWindow=*/32,
      windowSize <= kLargestWindowIn32Bits ? FastSSIMRows<int32_t> : FastSSIMRows<double>};
  return MeanIndex(fast, first, second, map, windowSize, score, components);
}
