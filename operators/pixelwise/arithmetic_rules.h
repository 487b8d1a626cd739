// The arithmetic of one pair of pixels or colour channels. Integer results saturate. Sums and
// differences stay in the width of the pixel, so that a vector holds as many as it can.
#pragma once

#include <cmath>
#include <concepts>

#include "platform/services/images/pixel_types.h"

namespace rules {

// `wrapped`, or the end of the range on the side of `a` when the sign bit of `overflow` is set.
KERNEL_INLINE int16_t Unwrapped(int16_t wrapped, int16_t overflow, int16_t a) {
  return overflow < 0 ? int16_t((a >> 15) ^ 0x7FFF) : wrapped;
}

KERNEL_INLINE float Sum(float a, float b) { return a + b; }
KERNEL_INLINE int16_t Sum(int16_t a, int16_t b) {
  const auto sum = int16_t(a + b);
  return Unwrapped(sum, (sum ^ a) & (sum ^ b), a);
}
template <std::unsigned_integral T>
KERNEL_INLINE T Sum(T a, T b) {
  const auto sum = T(a + b);
  return sum < a ? kHighest<T> : sum;
}

KERNEL_INLINE float Difference(float a, float b) { return a - b; }
KERNEL_INLINE int16_t Difference(int16_t a, int16_t b) {
  const auto difference = int16_t(a - b);
  return Unwrapped(difference, (difference ^ a) & (a ^ b), a);
}
template <std::unsigned_integral T>
KERNEL_INLINE T Difference(T a, T b) {
  return std::max(a, b) - b;
}

KERNEL_INLINE float Distance(float a, float b) { return std::abs(a - b); }
template <class T>
KERNEL_INLINE T Distance(T a, T b) {
  return std::min<std::make_unsigned_t<T>>(AbsoluteDifference(a, b), kHighest<T>);
}

KERNEL_INLINE float Product(float a, float b) { return a * b; }
KERNEL_INLINE uint8_t Product(uint8_t a, uint8_t b) { return std::min<uint16_t>(a * b, 255); }
KERNEL_INLINE int16_t Product(int16_t a, int16_t b) { return Saturate<int16_t>(a * b); }
KERNEL_INLINE uint16_t Product(uint16_t a, uint16_t b) {
  return Saturate<uint16_t>(uint32_t{a} * b);
}

// Dividing by 0 gives NaN, or an infinity of the dividend's sign: adding 0 turns -0 into +0.
KERNEL_INLINE float Quotient(float a, float b) { return a / (b + 0.f); }
KERNEL_INLINE float Remainder(float a, float b) { return a - (b == 0 ? 0 : std::trunc(a / b) * b); }

template <class T>
KERNEL_INLINE T OneForZero(T divisor) {
  return divisor == 0 ? 1 : divisor;
}

// Single precision decides every quotient of 16-bit integers exactly, ties included.
template <std::integral T>
KERNEL_INLINE float Ratio(T a, T b) {
  return float(a) / float(OneForZero(b));
}

// Truncates, or with kNearest rounds. Over 0 it is the end of the range on the side of `a`, or 0.
template <bool kNearest = false, std::integral T>
KERNEL_INLINE T Quotient(T a, T b) {
  const auto whole = int32_t(kNearest ? RoundHalfEven(Ratio(a, b)) : Ratio(a, b));
  const T quotient = std::is_signed_v<T> ? std::min<int32_t>(whole, kHighest<T>) : whole;
  const T overZero = a > 0 ? kHighest<T> : a == 0 ? T(0) : kLowest<T>;
  return b == 0 ? overZero : quotient;
}

template <std::integral T>
KERNEL_INLINE T Remainder(T a, T b) {
  return T(a - T(int32_t(Ratio(a, b))) * b);
}

// A larger factor takes no further pixel to the end of its range.
template <class T>
constexpr float kLargestFactor = kHighest<T> + 1.f;

// Saturate<T> for a pixel times a factor of at most kLargestFactor; a byte's factor must not be
// negative. Only the product of a uint16_t may exceed int32_t; the others are limited faster there.
template <class T>
KERNEL_INLINE T Scaled(float product) {
  if constexpr (sizeof(T) == 1) return std::min<uint16_t>(int32_t(product), 255);
  return std::is_signed_v<T> ? Saturate<T>(int32_t(product)) : Saturate<T>(product);
}

// a x factor / b in the precision of Real. Over a `b` of 0 only the factor's sign counts, and some
// image types ignore that: `signAtZero` is the sign to use.
template <class T, class Real>
KERNEL_INLINE T MulDiv(T a, T b, Real factor, Real signAtZero) {
  return Saturate<T>(a * (b == 0 ? signAtZero : factor) / (b + Real(0)));
}

}  // namespace rules
