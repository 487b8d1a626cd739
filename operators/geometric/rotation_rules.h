// The bilinear blends of a rotation. Fractions are in 1/1024 pixel.
#pragma once

#include <cstdint>
#include <type_traits>

#include "operators/geometric/redraw.h"

inline constexpr int kRotationBits = 10;

// The blend of a cell, times 2^(2 kBits), from its first pixel and its differences.
template <int kBits, class Number>
KERNEL_INLINE Number ScaledBlend(Number first, Number across, Number down, Number twist, Number fx,
                                 Number fy) {
  constexpr Number kOne = 1 << kBits;
  return (first * kOne + across * fx) * kOne + down * fy * kOne + twist * fx * fy;
}

// To the nearest whole number with halves down, but negative values toward zero.
template <int kBits>
KERNEL_INLINE int Unscaled(int scaled) {
  constexpr int kOne = 1 << 2 * kBits;
  return (scaled + (scaled < 0 ? kOne - 1 : kOne / 2 - 1)) >> 2 * kBits;
}

// Unscaled(ScaledBlend(...)) of the upper pixels a, b and the lower ones c, d, with three products.
template <int kBits, bool kSigned = false>
KERNEL_INLINE int BlendIntegers(int a, int b, int c, int d, int fx, int fy) {
  const int upper = (a << kBits) + (b - a) * fx, lower = (c << kBits) + (d - c) * fx;
  const int scaled = (upper << kBits) + (lower - upper) * fy;
  return kSigned ? Unscaled<kBits>(scaled) : (scaled + (1 << (2 * kBits - 1)) - 1) >> 2 * kBits;
}

// The short way round a circle of 255 hues.
KERNEL_INLINE int HueStep(int from, int to) {
  const int step = to - from;
  return step > 127 ? step - 255 : step < -127 ? step + 255 : step;
}

KERNEL_INLINE int BlendHues(int a, int b, int c, int d, int fx, int fy) {
  const int twist = HueStep(b, d) + HueStep(c, a);
  return Unscaled<kRotationBits>(
      ScaledBlend<kRotationBits>(a, HueStep(a, b), HueStep(a, c), twist, fx, fy));
}

template <class P>
struct RotationBlend {
  using T = ValueOf<P>;
  static constexpr int kTaps = 2;

  KERNEL_INLINE T operator()(const WarpCell<T, 2>& cell, int fx, int fy) const {
    const auto [a, b, c, d] = CornersOf(cell);
    if constexpr (P::kType == OVRA_IMAGE_U8) {
      return T(BlendIntegers<kRotationBits>(a, b, c, d, fx, fy));
    } else if constexpr (sizeof(T) == 2) {  // only 6 bits of each fraction count
      return T(BlendIntegers<6, std::is_signed_v<T>>(a, b, c, d, fx >> 4, fy >> 4));
    } else if constexpr (P::kType == OVRA_IMAGE_FLOAT) {
      const double across = double{b} - a, down = double{c} - a, twist = double{d} - c - b + a;
      return T(ScaledBlend<kRotationBits, double>(a, across, down, twist, fx, fy) * 0x1p-20);
    } else {
      const auto channel = [&](int shift, bool isHue) {
        const int p = a >> shift & 255, q = b >> shift & 255;
        const int r = c >> shift & 255, s = d >> shift & 255;
        return (isHue ? BlendHues(p, q, r, s, fx, fy) & 255
                      : BlendIntegers<kRotationBits>(p, q, r, s, fx, fy))
               << shift;
      };
      return channel(0, false) | channel(8, false) | channel(16, P::kType == OVRA_IMAGE_HSL32);
    }
  }
};
