/*
 * Turns an image into Sobel gradients, either as directions scaled to one length or as plain
 * magnitudes. Both entry points pick the pixel type at run time and hand MapGradients a small
 * rule, which it applies to gx, gy and the magnitude of a pixel. An empty output plane ends either
 * of them before the image is read.
 */
#include "patternmatching/pyramidal/template/gradients.h"

#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

// Holds the squares of the gradients exactly.
template <class T>
using RealFor = std::conditional_t<sizeof(T) == 1, float, double>;

// out = rule(gx, gy, magnitude) for the part of `in` from `corner` on.
template <class T, class Out, class Rule>
KERNEL __attribute__((flatten)) void MapGradients(Plane<const T> in, Point_struct corner,
                                                  Plane<Out> out, Rule rule) {
  using Real = RealFor<T>;
  using Whole = std::conditional_t<sizeof(T) == 1, int16_t, int32_t>;
  constexpr std::ptrdiff_t kBlock = 32;
  const std::ptrdiff_t last = in.width - 1, left = corner.x, right = left + out.width;
  const std::ptrdiff_t begin = std::max<std::ptrdiff_t>(left, 1), end = std::min(right, last);
  for (int row = 0; row < out.height; ++row) {
    const int y = corner.y + row;
    const T *a = in.row(std::max(y - 1, 0)), *b = in.row(y),
            *c = in.row(std::min(y + 1, in.height - 1));
    Out* results = out.row(row);
    const auto put = [=](std::ptrdiff_t before, std::ptrdiff_t x, std::ptrdiff_t after) {
      // The sum of the two diagonals gives the right corners minus the left ones, their difference
      // the lower corners minus the upper ones. With U8 pixels gx and gy stay within 1020 either
      // way, so 16 bits hold them.
      const Whole falling = Whole(c[after] - a[before]), rising = Whole(a[after] - c[before]);
      const Real gx = Whole(falling + rising + 2 * (b[after] - b[before]));
      const Real gy = Whole(falling - rising + 2 * (c[x] - a[x]));
      results[x - left] = rule(gx, gy, std::sqrt(gx * gx + gy * gy));
    };
    // In an image one pixel wide the pixel is its own neighbour on both sides, so gx is 0.
    if (left == 0) put(0, 0, std::min<std::ptrdiff_t>(1, last));
    if (right > last && last > 0) put(last - 1, last, last);
    if (end - begin < kBlock) {
      LANES for (std::ptrdiff_t x = begin; x < end; ++x) put(x - 1, x, x + 1);
      continue;
    }
    // The last block overlaps the one before it, so no remainder is left to scalar code.
    for (std::ptrdiff_t next = begin; next < end; next += kBlock) {
      // With begin 3 and end 43 the blocks start at 3 and 11; columns 11 to 34 are written twice
      // with equal results.
      const std::ptrdiff_t x = std::min(next, end - kBlock);
      LANES_ROLLED for (std::ptrdiff_t i = 0; i < kBlock; ++i) put(x + i - 1, x + i, x + i + 1);
    }
  }
}

}  // namespace

void ComputeGradientPairs(const GRImage_struct* image, Point_struct corner,
                          Plane<GradientPair> pairs, float threshold) {
  if (pairs.empty()) return;
  const float weakest = std::max(threshold, 0.5f);  // a gradient has the magnitude 0 or at least 1
  const auto direction = [=]<class Real>(Real gx, Real gy, Real magnitude) {
    // A zero gradient always falls below `weakest`, which keeps the division by 0 out of the
    // result.
    const Real scale = float(magnitude) < weakest ? 0 : kUnitLength / magnitude;
    // The cast cuts towards zero: gx 3 and gy -4 give 19660.7 and -26213.1, stored as 19660 and
    // -26213.
    return GradientPair{int16_t(int(gy * scale + Real(0.5))), int16_t(int(gx * scale + Real(0.5)))};
  };
  ForIntegerType(image->type,
                 [&]<class P>(P) { MapGradients(PixelsOf<P>(image), corner, pairs, direction); });
}

void ComputeGradientMagnitudes(const GRImage_struct* image, Plane<float> magnitudes) {
  if (magnitudes.empty()) return;
  const auto length = [](auto, auto, auto magnitude) { return float(magnitude); };
  ForIntegerType(image->type, [&]<class P>(P) {
    MapGradients(PixelsOf<P>(image), {0, 0}, magnitudes, length);
  });
}

}  // namespace PatternMatching
