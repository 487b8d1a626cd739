/*
 * Computes weighted sums of windows and divides them, choosing the narrowest arithmetic that still
 * gives the exact result. Convolve bounds the largest possible sum and picks lanes of 16 bits,
 * float, double or long double from it. Each route turns the weights into taps for the step of
 * `in` and hands FoldWindows a rule that turns a sum into a pixel. Images of floats skip the
 * choice and work in single precision.
 */
#include "platform/kernels/convolve.h"

#include <bit>
#include <cstdlib>
#include <limits>

#include "platform/kernels/numbers.h"
#include "platform/kernels/window.h"

namespace {

constexpr auto kMultiplyAdd = []<class Sum>(Sum sum, auto pixel, Sum weight) {
  return Sum(sum + Sum(pixel) * weight);
};

// No sum, whole or partial, lies further from 0.
template <class T>
double LargestSum(Plane<const int32_t> weights) {
  double sum = 0;
  for (int y = 0; y < weights.height; ++y) {
    for (const double weight : weights.line(y)) sum += std::abs(weight);
  }
  // The lowest value of a signed type lies furthest from 0: 32768 for int16_t. Nine weights of 1
  // over bytes give 2295.
  return sum *
         (std::is_signed_v<T> ? -std::numeric_limits<T>::min() : std::numeric_limits<T>::max());
}

KERNEL_INLINE uint16_t HighHalfOfProduct(uint16_t a, uint16_t b) { return uint32_t{a} * b >> 16; }

// Sums and divisor are below 2^15, and the divisor is positive. All stays in lanes of 16 bits.
void ConvolveIn16Bits(Plane<const uint8_t> in, Plane<uint8_t> out, Plane<const int32_t> weights,
                      uint16_t divisor, QuotientRounding rounding) {
  const auto taps = TapsOf<int16_t>(weights, in.step, ZeroWeights::kSkip);
  if (divisor == 1) {
    return FoldWindows(in, out, taps, int16_t{0}, kMultiplyAdd, [](int16_t sum) {
      return uint8_t(std::min<int16_t>(std::max<int16_t>(sum, 0), 255));
    });
  }
  // With the reciprocal rounded up, value * reciprocal >> (15 + bits) is the truncated quotient.
  const int bits = std::bit_width(divisor - 1u);
  // For divisor 9, bits is 4, the reciprocal 58255 and down 4096. A value of 100 gives 177 after
  // the first product and 11 after the second.
  const uint16_t reciprocal = ((1u << (15 + bits)) + divisor - 1) / divisor, down = 65536 >> bits;
  // No uint16_t exceeds UINT16_MAX, so that choice only truncates.
  const uint16_t roundsUpAbove = rounding == QuotientRounding::kNearestEven ? divisor : UINT16_MAX;
  FoldWindows(in, out, taps, int16_t{0}, kMultiplyAdd, [=](int16_t sum) {
    const uint16_t value = std::max<int16_t>(sum, 0);
    // Values are below 2^15, so doubling them still fits 16 bits and uses the full width of the
    // high half.
    const uint16_t quotient = HighHalfOfProduct(HighHalfOfProduct(2 * value, reciprocal), down);
    // With divisor 2, value 5 gives 2, not above 2, so 2.5 becomes 2; value 7 gives 3, so 3.5
    // becomes 4.
    const uint16_t twiceTheRest = 2 * (value - quotient * divisor) + (quotient & 1);  // odd: tie up
    return uint8_t(std::min<int16_t>(quotient + (twiceTheRest > roundsUpAbove), 255));
  });
}

// Below this, whole numbers add exactly in Real, and their quotient never crosses a half or a
// whole.
template <class Real>
constexpr Real kExactBelow = 1 / std::numeric_limits<Real>::epsilon();

template <class T, class Real>
auto QuotientRule(Real divisor, QuotientRounding rounding) {
  // Added to this, a number loses its fraction to the nearest even.
  const Real shift = rounding == QuotientRounding::kNearestEven ? kExactBelow<Real> * 3 / 2 : 0;
  return [=](Real sum) {
    // Limited before the conversion, so that the whole number fits int32_t.
    const Real quotient = Limited<Real>(sum / divisor, kLowest<T>, kHighest<T>);
    // In float the shift is 12582912, where neighbours lie 1 apart: 2.5 comes back as 2. The two
    // steps must not be reordered or cancelled.
    return T(int32_t(quotient + shift - shift));
  };
}

template <class Real, class T>
void ConvolveIn(Plane<const T> in, Plane<T> out, Plane<const int32_t> weights, Real divisor,
                QuotientRounding rounding) {
  FoldWindows(in, out, TapsOf<Real>(weights, in.step, ZeroWeights::kSkip), Real{0}, kMultiplyAdd,
              QuotientRule<T>(divisor, rounding));
}

// Sums that span less than 2^16 fit in lanes of 16 bits when they count from the lowest.
void ConvolveFromLowestSum(Plane<const uint8_t> in, Plane<uint8_t> out,
                           Plane<const int32_t> weights, float divisor, QuotientRounding rounding) {
  // Negative weights wrap, -1 to 65535, and the sums are right modulo 2^16.
  const auto taps = TapsOf<uint16_t>(weights, in.step, ZeroWeights::kSkip);
  int lowest = 0;
  // The cast brings the sign back. It fits, since a largest sum of 65535 allows no byte weight
  // beyond 257.
  for (const auto& tap : taps) lowest += std::min<int>(int16_t(tap.weight), 0) * UINT8_MAX;
  const auto quotient = QuotientRule<uint8_t>(divisor, rounding);
  // With a single weight of -1 the sum starts at 255, and a pixel of 255 brings it to 0, which
  // stands for -255.
  FoldWindows(in, out, taps, uint16_t(-lowest), kMultiplyAdd,
              [=](uint16_t sum) { return quotient(float(sum + lowest)); });
}

}  // namespace

template <class T>
void Convolve(Plane<const T> in, Plane<T> out, Plane<const int32_t> weights, int32_t divisor,
              QuotientRounding rounding) {
  // The divisor counts too, because it has to be exact in the chosen type as well.
  const double largest = std::max(LargestSum<T>(weights), std::abs(double(divisor)));
  if constexpr (sizeof(T) == 1) {
    if (largest <= INT16_MAX && divisor > 0) {
      return ConvolveIn16Bits(in, out, weights, uint16_t(divisor), rounding);
    }
    // Takes larger sums of bytes, and small ones whose divisor is negative.
    if (largest <= UINT16_MAX) return ConvolveFromLowestSum(in, out, weights, divisor, rounding);
  }
  if (largest < kExactBelow<float>) return ConvolveIn<float>(in, out, weights, divisor, rounding);
  if (largest < kExactBelow<double>) return ConvolveIn<double>(in, out, weights, divisor, rounding);
  ConvolveIn<long double>(in, out, weights, divisor, rounding);
}
template void Convolve(Plane<const uint8_t>, Plane<uint8_t>, Plane<const int32_t>, int32_t,
                       QuotientRounding);
template void Convolve(Plane<const int16_t>, Plane<int16_t>, Plane<const int32_t>, int32_t,
                       QuotientRounding);
template void Convolve(Plane<const uint16_t>, Plane<uint16_t>, Plane<const int32_t>, int32_t,
                       QuotientRounding);

void Convolve(Plane<const float> in, Plane<float> out, Plane<const float> weights, float divisor) {
  // Weights of 0 stay, since 0 times an infinite pixel is NaN and not nothing.
  auto taps = TapsOf<float>(weights, in.step, ZeroWeights::kKeep);
  for (WindowTap<float>& tap : taps) tap.weight /= divisor;
  FoldWindows(in, out, taps, 0.f, kMultiplyAdd, [](float sum) { return sum; });
}
