// Limiting, rounding and dividing single numbers, inside kernels too.
#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "platform/kernels/kernel.h"

// The finite ends of a type's range.
template <class T>
constexpr T kLowest = std::numeric_limits<T>::lowest();
template <class T>
constexpr T kHighest = std::numeric_limits<T>::max();

// The same with the infinities: where the search for a maximum and for a minimum starts.
template <class T>
constexpr T kBottom = std::is_integral_v<T> ? kLowest<T> : -std::numeric_limits<T>::infinity();
template <class T>
constexpr T kTop = std::is_integral_v<T> ? kHighest<T> : std::numeric_limits<T>::infinity();

// Unlike std::clamp, it gives `low` for NaN, and `high` for a reversed range.
template <class T>
KERNEL_INLINE constexpr T Limited(T value, T low, T high) {
  return std::min(high, std::max(low, value));
}

// The ends of T's range, out of the compiler's sight: it would limit a floating-point value to
// known numbers with many comparisons, instead of two instructions.
template <std::integral T, std::floating_point From>
struct HiddenRange {
  static const From lowest, highest;
};

// `value` limited to the range of T, with its fraction; NaN gives the lowest.
template <std::integral T, std::floating_point From>
KERNEL_INLINE From LimitedTo(From value) {
  return Limited(value, HiddenRange<T, From>::lowest, HiddenRange<T, From>::highest);
}

// `value` limited to the range of an integer T and truncated toward zero; NaN gives 0. To a
// floating-point T it is only converted.
template <class T, class From>
KERNEL_INLINE constexpr T Saturate(From value) {
  using Limits = std::numeric_limits<T>;
  if constexpr (std::is_floating_point_v<T>) {
    return T(value);
  } else if constexpr (std::is_floating_point_v<From> && sizeof(T) <= 2) {
    const From limited = LimitedTo<T>(value);  // within the condition it would take twice as long
    return T(int32_t(std::is_unsigned_v<T> || value == value ? limited : 0));
  } else if constexpr (std::is_floating_point_v<From>) {
    if (value >= From(Limits::max())) return Limits::max();
    return value > From(Limits::min()) ? T(value) : value == value ? Limits::min() : 0;
  } else {
    using Source = std::numeric_limits<From>;
    constexpr From kHigh = Source::digits > Limits::digits ? From(Limits::max()) : Source::max();
    constexpr From kLow = From(std::max<int64_t>(Limits::min(), Source::min()));
    return T(std::min(kHigh, std::max(kLow, value)));
  }
}

// The low bits of the truncated value as a 32-bit (signed T) or 64-bit integer; 0 if the value does
// not fit that integer, or is its lowest.
template <std::integral T, std::floating_point From>
KERNEL_INLINE T Wrapped(From value) {
  using Whole = std::conditional_t<std::is_signed_v<T>, int32_t, int64_t>;
  return T(Whole(std::abs(value) < -From(kLowest<Whole>) ? value : 0));
}

// The class, 0 to `last`, that holds a position counted in classes. NaN gives 0.
KERNEL_INLINE int IndexAt(float position, int last) {
  constexpr float kLargestInt = 0x1p31f - 128;
  return std::min(int(Limited(position, 0.f, kLargestInt)), last);
}

// The value must fit.
KERNEL_INLINE int RoundHalfAway(double value) { return int(value + std::copysign(0.5, value)); }
// Adding the float just below a half gives what adding a half gives in double precision.
KERNEL_INLINE int RoundHalfAway(float value) {
  return int(value + std::copysign(0.49999997f, value));
}

// For magnitudes below 2^22: the sum has no bits left for a fraction.
KERNEL_INLINE float RoundHalfEven(float value) {
  constexpr float kNoFraction = 0x1.8p23f;
  return (value + kNoFraction) - kNoFraction;
}

// Exact, in the width of T.
template <std::integral T>
KERNEL_INLINE std::make_unsigned_t<T> AbsoluteDifference(T a, T b) {
  using Bits = std::make_unsigned_t<T>;
  return Bits(a > b ? a : b) - Bits(a > b ? b : a);
}

// For a count that is not negative and a positive divisor; it cannot overflow.
template <std::integral T>
constexpr T DivideRoundingUp(T count, std::type_identity_t<T> divisor) {
  return count > 0 ? (count - 1) / divisor + 1 : 0;
}

// In [0, period), also for a negative value.
constexpr int64_t PositiveRemainder(int64_t value, int64_t period) {
  const int64_t rest = value % period;
  return rest < 0 ? rest + period : rest;
}
