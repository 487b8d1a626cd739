// Bilinear samplers that go along the rows, then between them, and truncate: those of pattern
// matching and of rotations. Positions are not checked; `stride` is in pixels.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "ovra/types.h"

inline double Lerp(double a, double b, double t) { return (1 - t) * a + b * t; }

// Pixels of weight 0 are not read.
inline int64_t BilinearSampleU8(double x, double y, const uint8_t* pixels, ptrdiff_t stride) {
  const int column = int(x), row = int(y);
  const double fx = x - column, fy = y - row;
  const uint8_t* upper = pixels + row * stride + column;
  const uint8_t* lower = fy != 0 ? upper + stride : upper;
  const int right = fx != 0;
  return int64_t(Lerp(Lerp(upper[0], upper[right], fx), Lerp(lower[0], lower[right], fx), fy));
}

inline uint8_t LerpChannel(int a, int b, double weightB, double weightA) {
  return uint8_t(int(b * weightB + a * weightA));
}

// Alpha becomes 0 in both.
inline RGB_struct LerpRGB32Pixel(RGB_struct a, RGB_struct b, double weightB, double weightA) {
  const auto mix = [&](int from, int to) { return LerpChannel(from, to, weightB, weightA); };
  return {mix(a.blue, b.blue), mix(a.green, b.green), mix(a.red, b.red), 0};
}
inline HSL_struct LerpHSL32Pixel(HSL_struct a, HSL_struct b, double weightB, double weightA) {
  const auto mix = [&](int from, int to) { return LerpChannel(from, to, weightB, weightA); };
  // As signed bytes, hues blend across the seam at 0; those that meet around 128 stay unsigned.
  const bool acrossZero = std::abs(int8_t(a.hue) - int8_t(b.hue)) <= 128;
  const uint8_t hue = acrossZero ? mix(int8_t(a.hue), int8_t(b.hue)) : mix(a.hue, b.hue);
  return {mix(a.lightness, b.lightness), mix(a.saturation, b.saturation), hue, 0};
}

// Reads all four neighbours.
template <auto LerpPixel, class T>
T BilinearSampleColour(double x, double y, const T* pixels, ptrdiff_t stride) {
  const int column = int(x), row = int(y);
  const double fx = x - column, fy = y - row;
  const T* upper = pixels + row * stride + column;
  const T* lower = upper + stride;
  return LerpPixel(LerpPixel(upper[0], upper[1], fx, 1 - fx),
                   LerpPixel(lower[0], lower[1], fx, 1 - fx), fy, 1 - fy);
}
inline constexpr auto& BilinearSampleRGB32 = BilinearSampleColour<LerpRGB32Pixel, RGB_struct>;
inline constexpr auto& BilinearSampleHSL32 = BilinearSampleColour<LerpHSL32Pixel, HSL_struct>;
