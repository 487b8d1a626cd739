// Sums over the window's rows are kept for each column and slide down the image; their sum over the
// window's columns slides along each row. All of them are exact.
#include <cstring>
#include <vector>

#include "operators/similarity/ssim_windows.h"

namespace ssim {
namespace {

constexpr double kStructureConstant = 24.5225;
constexpr int kLargestWindowIn32Bits = 128;  // 128^2 x 2 x 255^2 < 2^31

template <class T>
struct BoxSums {
  T a, b;     // pixels
  T squares;  // of the gradients of both images
  T product;  // of the two gradients
};

// A row of both images with its gradient magnitudes.
struct GradientRows {
  const uint8_t *a, *b;
  uint8_t *gradientA, *gradientB;
};

KERNEL_INLINE uint8_t Distance(uint8_t a, uint8_t b) { return (a > b ? a : b) - (a > b ? b : a); }

// The larger plus a quarter of the smaller difference to the diagonal neighbours above, at most 255.
// The top row has none; the outer columns have none either and are not written.
KERNEL_INLINE void RobertsGradientRow(Plane<const uint8_t> image, int y, uint8_t* gradient) {
  if (y == 0) return void(std::memset(gradient, 0, image.width));
  const uint8_t *row = image.row(y), *above = image.row(y - 1);
  LANES for (int x = 1; x < image.width - 1; ++x) {
    const uint8_t rising = Distance(row[x], above[x + 1]), falling = Distance(row[x], above[x - 1]);
    const uint8_t larger = std::max(rising, falling), quarter = std::min(rising, falling) >> 2;
    gradient[x] = larger + std::min(quarter, uint8_t(~larger));
  }
}

// `scratch` holds two rows that were 0 at first.
KERNEL_INLINE GradientRows RowsAt(const Windows& windows, int y, uint8_t* scratch) {
  const GradientRows rows{windows.first.row(y), windows.second.row(y), scratch,
                          scratch + windows.first.width};
  RobertsGradientRow(windows.first, y, rows.gradientA);
  RobertsGradientRow(windows.second, y, rows.gradientB);
  return rows;
}

KERNEL_INLINE int Product(uint8_t a, uint8_t b) { return uint16_t(a * b); }

template <class T>
KERNEL_INLINE void SlideDown(BoxSums<T>* columns, int width, GradientRows in, GradientRows out) {
  LANES for (int x = 0; x < width; ++x) {
    const uint8_t inA = in.gradientA[x], inB = in.gradientB[x];
    const uint8_t outA = out.gradientA[x], outB = out.gradientB[x];
    columns[x].a += in.a[x] - out.a[x];
    columns[x].b += in.b[x] - out.b[x];
    columns[x].squares +=
        Product(inA, inA) + Product(inB, inB) - Product(outA, outA) - Product(outB, outB);
    columns[x].product += Product(inA, inB) - Product(outA, outB);
  }
}

// Rates row `y` of the windows from the sums of its columns.
template <class T>
KERNEL_INLINE void FastSSIMRow(const Windows& windows, int y, const BoxSums<T>* columns) {
  using Four [[gnu::vector_size(sizeof(BoxSums<T>)), gnu::aligned(alignof(T)), gnu::may_alias]] = T;
  const Four* const fours = reinterpret_cast<const Four*>(columns);
  const int n = windows.size;
  const double luminanceConstant = n * kLuminanceConstant * n * n * n;
  const double structureConstant = n * kStructureConstant * n;

  Four running{};  // over all columns of the next window but its last
  for (int x = 0; x < n - 1; ++x) running += fours[x];
  for (int left = 0; left < windows.columns; left += kStrip) {
    alignas(64) BoxSums<T> boxes[kStrip];
    for (int i = 0, count = std::min(kStrip, windows.columns - left); i < count; ++i) {
      const Four entering = fours[left + i + n - 1];
      reinterpret_cast<Four*>(boxes)[i] = running + entering;
      running += entering - fours[left + i];
    }
    RateStrip(windows, left, y, [&](int i) {
      const BoxSums<T>& box = boxes[i];
      return Factors{Luminance(box.a, box.b, luminanceConstant),
                     (2.0 * box.product + structureConstant) / (box.squares + structureConstant)};
    });
  }
}

// `columns` and the five rows of `scratch` are 0.
template <class T>
KERNEL void RateBand(const Windows& windows, int begin, int end, BoxSums<T>* columns,
                     Plane<uint8_t> scratch) {
  uint8_t* const zeros = scratch.row(4);
  for (int y = begin; y < end + windows.size - 1; ++y) {
    const int top = y - windows.size + 1;
    const GradientRows leaving = top > begin ? RowsAt(windows, top - 1, scratch.row(2))
                                             : GradientRows{zeros, zeros, zeros, zeros};
    SlideDown(columns, scratch.width, RowsAt(windows, y, scratch.row(0)), leaving);
    if (top >= begin) FastSSIMRow(windows, top, columns);
  }
}

template <class T>
void FastSSIMRows(const Windows& windows, int begin, int end) {
  const int width = windows.first.width;
  std::vector<BoxSums<T>> columns(width);
  std::vector<uint8_t> scratch(size_t{5} * width);
  RateBand(windows, begin, end, columns.data(), {scratch.data(), width, width, 5});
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
