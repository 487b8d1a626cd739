// The value of an image at a real position, in which whole coordinates are pixel centres.
//
// An interpolator is a type without state. Its Sample computes in the precision of the position
// (PointFloat or PointDouble) and checks nothing; sampling.h has the guarded and the fast forms.
#pragma once

#include <cfloat>
#include <cmath>

#include "platform/services/images/pixel_types.h"

template <class Real>
using PointOf = std::conditional_t<std::is_same_v<Real, float>, PointFloat, PointDouble>;

// Grey values are limited to the range of an integer Out, and lose their fraction.
template <class Out, class T>
KERNEL_INLINE Out ConvertSample(T pixel) {
  if constexpr (std::is_same_v<Out, T>) {
    return pixel;
  } else {
    return Saturate<Out>(pixel);
  }
}

// The four pixels around a position, which lies fx to the right of the first and fy below it.
template <class T, class Real>
struct BilinearCell {
  T upperLeft, upperRight, lowerLeft, lowerRight;
  Real fx, fy;

  // Grey values are rounded for an integer Out, colour channels truncated.
  template <class Out = T>
  KERNEL_INLINE Out Blend() const {
    if constexpr (std::is_same_v<T, HSL_struct>) {
      return {Channel(&T::lightness), Channel(&T::saturation), Hue(), Channel(&T::alpha)};
    } else if constexpr (std::is_class_v<T>) {
      return {Channel(&T::blue), Channel(&T::green), Channel(&T::red), Channel(&T::alpha)};
    } else if constexpr (std::is_same_v<Out, double>) {
      return Grey<T>();
    } else if constexpr (std::is_same_v<Out, float>) {
      const Real value = Grey<T>();
      return float(value > FLT_MAX ? FLT_MAX : value < -FLT_MAX ? -FLT_MAX : value);
    } else {
      // On their way into an integer image, even a U16 one, floats become I16 before the blend.
      using Whole = std::conditional_t<std::is_same_v<T, float>, int16_t, T>;
      return Saturate<Out>(RoundHalfAway(Grey<Whole>()));
    }
  }

 private:
  template <class As>
  KERNEL_INLINE Real Grey() const {
    const Real a = ConvertSample<As>(upperLeft), b = ConvertSample<As>(upperRight);
    const Real c = ConvertSample<As>(lowerLeft), d = ConvertSample<As>(lowerRight);
    return Mix<As>(Mix<As>(a, b, fx), Mix<As>(c, d, fx), fy);
  }
  // An infinity or NaN of weight 0 must not count.
  template <class As>
  KERNEL_INLINE static Real Mix(Real a, Real b, Real t) {
    const Real mixed = a * (1 - t) + b * t;
    return std::is_floating_point_v<As> && t == 0 ? a : mixed;
  }

  template <class Value, class Pixel>
  KERNEL_INLINE Value Channel(Value Pixel::*channel) const {
    const Real upper =
        upperLeft.*channel * ((1 - fy) * (1 - fx)) + upperRight.*channel * ((1 - fy) * fx);
    return Value(
        int(upper + lowerRight.*channel * (fx * fy) + lowerLeft.*channel * ((1 - fx) * fy)));
  }

  KERNEL_INLINE uint8_t Hue() const {
    return uint8_t(int(MixHues(MixHues(upperLeft.hue, upperRight.hue, fx),
                               MixHues(lowerLeft.hue, lowerRight.hue, fx), fy)));
  }
  // Between two of the 256 hues, the short way round their circle. Hues that are mixed themselves
  // lie up to half a turn outside it, so their difference can be nearly two turns.
  KERNEL_INLINE static Real MixHues(Real a, Real b, Real t) {
    const Real way = b - a, size = std::abs(way);
    const Real turns = size > 256 + 127 ? 2 * 256 : size > 127 ? 256 : 0;
    return (way - std::copysign(turns, way)) * t + a;
  }
};

namespace LumenoPixelTypes {

// Sample gives a pixel of the image's type; Sample<Out> turns one grey type into another.
template <class Out, class T>
using SampleOf = std::conditional_t<std::is_void_v<Out>, T, Out>;

// The pixel at the truncated position.
struct ExactPointInterpolator {
  template <class Out = void, class T, class Point>
  KERNEL_INLINE static auto Sample(Plane<const T> image, Point at) {
    return ConvertSample<SampleOf<Out, T>>(image(int(at.x), int(at.y)));
  }
};

// The nearest pixel.
struct ZeroOrderInterpolator {
  template <class Out = void, class T, class Point>
  KERNEL_INLINE static auto Sample(Plane<const T> image, Point at) {
    return ConvertSample<SampleOf<Out, T>>(image(RoundHalfAway(at.x), RoundHalfAway(at.y)));
  }
};

// Pixels of weight 0 are not read, so the last column and the last row can be sampled.
struct BilinearInterpolator {
  template <class Out = void, class T, class Point>
  KERNEL_INLINE static auto Sample(Plane<const T> image, Point at) {
    using Real = decltype(at.x);
    const int x = int(at.x), y = int(at.y);
    const Real fx = at.x - Real(x), fy = at.y - Real(y);
    const int right = x + (fx != 0), below = y + (fy != 0);
    const BilinearCell<T, Real> cell{
        image(x, y), image(right, y), image(x, below), image(right, below), fx, fy};
    return cell.template Blend<SampleOf<Out, T>>();
  }
};

}  // namespace LumenoPixelTypes

inline constexpr uint32_t kZeroOrder = 0;
inline constexpr uint32_t kBilinear = 1;
inline constexpr uint32_t kBilinearFixedPoint = 4;  // where it is accepted, it stands for kBilinear

// kZeroOrder or kBilinear for one of these three codes; any other throws kBadInterpolation.
inline uint32_t CheckedInterpolation(uint32_t code) {
  ThrowUnless(code <= kBilinear || code == kBilinearFixedPoint, kBadInterpolation);
  return code == kZeroOrder ? kZeroOrder : kBilinear;
}
