/*
 * Moves the real part, imaginary part, magnitude or phase of complex images into other images and
 * arrays, and writes real and imaginary parts back. ExtractPlane and ReplacePlane turn the plane
 * number into a rule for one pixel and run it over the image in parallel; ForPlaneType first turns
 * the run-time type of the other image into a template argument. The array functions share this
 * core, but size the image after the array or the array after the clipped rectangle. Errors are
 * thrown and become a Status at the entry points.
 */
#include "frequency/complex_planes.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "frame/parallel.h"
#include "frequency/complex_image.h"
#include "platform/services/images/rows.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"

namespace {

using Complex = Complex_struct;

KERNEL_INLINE float SquaredMagnitude(const Complex& pixel) {
  return pixel.imaginary * pixel.imaginary + pixel.real * pixel.real;
}

// std::atan2 for x other than 0, to a few units in the last place, in a form that vectorises.
KERNEL_INLINE double ArcTangent(double y, double x) {
  // The tangent of 22.5 degrees, halfway between an axis and a diagonal, is the square root of 2
  // minus 1.
  constexpr double kPi = std::numbers::pi, kTangentOfEighth = std::numbers::sqrt2 - 1;
  constexpr double kInfinite = 1e100;  // far beyond any float, yet fit for arithmetic
  // Without the limit, two infinite parts would give infinity / infinity, which is NaN; with it
  // they give a diagonal.
  const double across = std::min(std::abs(x), kInfinite), up = std::min(std::abs(y), kInfinite);
  // Swapping the sides above 45 degrees keeps their ratio between 0 and 1.
  const bool steep = up > across;
  const double shorter = steep ? across : up, longer = steep ? up : across;

  // Measured from the nearest axis or diagonal, the angle is small enough for the power series.
  const bool diagonal = shorter > kTangentOfEighth * longer;
  // Uses tan(a - 45°) = (t - 1) / (t + 1). For sides 1 and 2, 1 > 0.83 selects the diagonal, the
  // tangent is -1/3, and -18.43° + 45° gives 26.57°. Either way the tangent stays within 0.415 of
  // zero.
  const double tangent =
      (diagonal ? shorter - longer : shorter) / (diagonal ? shorter + longer : longer);
  double series = 0;
#pragma GCC unroll 20
  // Evaluates 1 - t²/3 + t⁴/5 - ... from the highest power down, in 20 steps. The first term left
  // out is below 2e-17 at the largest tangent, less than a double can resolve beside 1.
  for (int power = 39; power > 0; power -= 2) series = 1.0 / power - series * (tangent * tangent);

  double angle = tangent * series + (diagonal ? kPi / 4 : 0);
  // The reductions are undone in reverse: first the diagonal, then the swap of sides, then the
  // signs of x and y.
  angle = steep ? kPi / 2 - angle : angle;
  return std::copysign(x < 0 ? kPi - angle : angle, y);
}

// In degrees. `Radians` is the precision in which the angle is held before it is scaled.
template <class Radians>
KERNEL_INLINE float Phase(const Complex& pixel) {
  const double x = pixel.real, y = pixel.imaginary;
  const double degrees = Radians(ArcTangent(y, x)) * kDecimalDegreesPerRadian;
  // A pixel this close to the vertical axis counts as lying on it, however small y is, so a zero
  // pixel has the phase 90. This also discards the NaN that ArcTangent yields for 0 / 0.
  return float(std::abs(x) < 1e-10 ? (y >= 0 ? 90 : -90) : degrees);
}

// I16 wraps around, with 0 for NaN and for what 32 bits cannot hold. The other types are limited.
template <class T, class From>
KERNEL_INLINE T Narrowed(From value) {
  if constexpr (std::is_same_v<T, int16_t>) {
    return Wrapped<T>(value);
  } else {
    return Saturate<T>(value);
  }
}

// The I16 branch takes the root in double precision, the others in float, though the sum of
// squares is a float for both.
template <class T>
KERNEL_INLINE T Magnitude(const Complex& pixel) {
  if constexpr (std::is_same_v<T, int16_t>) {
    return Narrowed<T>(std::sqrt(double{SquaredMagnitude(pixel)}));
  } else {
    const float magnitude = std::sqrt(SquaredMagnitude(pixel));
    // A NaN magnitude becomes 255 in an integer image and stays NaN in a float one.
    return Narrowed<T>(std::is_integral_v<T> && std::isnan(magnitude) ? 255 : magnitude);
  }
}

template <class Radians = double, class T>
void ExtractPlane(ConstComplexPixels in, Plane<T> out, uint32_t plane) {
  // The plane is chosen once, outside the pixel loop, so each rule gets a loop of its own.
  const auto extract = [&](auto rule) { ParallelMapPixels(out, rule, in); };
  switch (plane) {
    case OVRA_COMPLEX_REAL:
      return extract([](const Complex& pixel) { return Narrowed<T>(pixel.real); });
    case OVRA_COMPLEX_IMAGINARY:
      return extract([](const Complex& pixel) { return Narrowed<T>(pixel.imaginary); });
    case OVRA_COMPLEX_MAGNITUDE:
      return extract([](const Complex& pixel) { return Magnitude<T>(pixel); });
    case OVRA_COMPLEX_PHASE:
      return extract([](const Complex& pixel) {
        const float phase = Phase<Radians>(pixel);
        // Unsigned types cannot hold the negative half of -180 to 180, so -90 is stored as 90.
        return Narrowed<T>(std::is_unsigned_v<T> ? std::abs(phase) : phase);
      });
  }
  throw kComplexPlaneNotSupported;
}

// Preferred over the template when the destination is complex. The chosen part keeps its place and
// the other becomes 0; magnitude and phase have no place in such an image and are refused.
void ExtractPlane(ConstComplexPixels in, ComplexPixels out, uint32_t plane) {
  const auto extract = [&](auto rule) { ParallelMapPixels(out, rule, in); };
  switch (plane) {
    case OVRA_COMPLEX_REAL:
      return extract([](const Complex& pixel) { return Complex{pixel.real, 0}; });
    case OVRA_COMPLEX_IMAGINARY:
      return extract([](const Complex& pixel) { return Complex{0, pixel.imaginary}; });
  }
  throw kComplexPlaneNotSupported;
}

// Lets one rule serve grey and complex values: a grey 7 becomes (7, 7), so whichever part is asked
// for is 7, while a complex value supplies its own part.
KERNEL_INLINE Complex InBothParts(float value) { return {value, value}; }
KERNEL_INLINE Complex InBothParts(const Complex& value) { return value; }

template <class T>
void ReplacePlane(Plane<const T> values, ComplexPixels pixels, uint32_t plane) {
  const auto replace = [&](auto rule) {
    // The pixels are both input and output, because the part that is not replaced must be carried
    // over.
    ParallelMapPixels(pixels, rule, ConstComplexPixels(pixels), values);
  };
  switch (plane) {
    case OVRA_COMPLEX_REAL:
      return replace([](const Complex& old, const T& value) {
        return Complex{InBothParts(value).real, old.imaginary};
      });
    case OVRA_COMPLEX_IMAGINARY:
      return replace([](const Complex& old, const T& value) {
        return Complex{old.real, InBothParts(value).imaginary};
      });
  }
  throw kComplexPlaneNotSupported;
}

template <class Body>
void ForPlaneType(uint32_t type, const Body& body) {
  // Checked before the dispatch, so that other types, such as U16, are reported as kTypesDiffer.
  ThrowUnless(IsOneOf<PixelU8, PixelI16, PixelFloat32, PixelComplex>(type), kTypesDiffer);
  ForPixelType<PixelU8, PixelI16, PixelFloat32, PixelComplex>(type, body);
}

ComplexPixels SizedPixels(GRImage_struct* image, int width, int height) {
  // Comes before the resize, so that an image of the wrong type is refused unchanged.
  RequireComplex(image);
  ThrowIfError(ResizeImage(image, width, height));
  return WritablePixelsOf<PixelComplex>(image);
}

// Gives `array` the size of the part.
template <class T>
ConstComplexPixels PartForArray(const GRImage_struct* image, const RectBounds& corners,
                                TypedArray2D<T>& array) {
  RequireComplex(image);
  // The corners may come in either order: left 9 and right 2 become 2 and 9.
  const auto [left, right] = std::minmax(corners.left, corners.right);
  const auto [top, bottom] = std::minmax(corners.top, corners.bottom);
  const auto part = PartOf(PixelsOf<PixelComplex>(image),
                           Intersection({left, top, right, bottom}, BoundsOf(image)));
  // The size is that of the clipped part, so an array can end up smaller than the rectangle asked
  // for.
  array.Resize(part.height, part.width);
  return part;
}

}  // namespace

Status ExtractComplexPlaneImpl(const GRImage_struct* source, GRImage_struct* destination,
                               uint32_t plane) {
  return StatusOf([&] {
    RequireComplex(source);
    PrepareDestination(source, destination);
    // The type of the destination, not of the source, decides how the values are narrowed.
    ForPlaneType(destination->type, [&]<class P>(P) {
      ExtractPlane(PixelsOf<PixelComplex>(source), WritablePixelsOf<P>(destination), plane);
    });
  });
}

Status ReplaceComplexPlaneImpl(const GRImage_struct* values, GRImage_struct* destination,
                               uint32_t plane) {
  return StatusOf([&] {
    // Runs first, so an unsuitable destination is reported before an unsupported type of `values`.
    const ComplexPixels pixels = PrepareComplexDestination(values, destination);
    ForPlaneType(values->type,
                 [&]<class P>(P) { ReplacePlane(PixelsOf<P>(values), pixels, plane); });
  });
}

Status ArrayToComplexImageImpl(GRImage_struct* image, Plane<const Complex_struct> array) {
  return StatusOf([&] { CopyRows(array, SizedPixels(image, array.width, array.height)); });
}

Status ArrayToComplexPlaneImpl(GRImage_struct* image, Plane<const float> array, uint32_t plane) {
  // Writes the named part only; the other keeps what SizedPixels left there.
  return StatusOf(
      [&] { ReplacePlane(array, SizedPixels(image, array.width, array.height), plane); });
}

Status ComplexImageToArrayImpl(const GRImage_struct* image, const RectBounds& bounds,
                               TypedArray2D<Complex_struct>& array) {
  return StatusOf([&] {
    const ConstComplexPixels part = PartForArray(image, bounds, array);
    // The plane of the array is taken only now, since PartForArray has just resized it.
    CopyRows(part, array.plane());
  });
}

Status ComplexPlaneToArrayImpl(const GRImage_struct* image, const RectBounds& bounds,
                               uint32_t plane, TypedArray2D<float>& array) {
  return StatusOf([&] {
    const ConstComplexPixels part = PartForArray(image, bounds, array);
    // An empty part leaves an empty array and succeeds without the plane number being looked at.
    // The phase is held as a float before scaling here, unlike in ExtractComplexPlaneImpl, so last
    // digits may differ.
    if (!part.empty()) ExtractPlane</*Radians=*/float>(part, array.plane(), plane);
  });
}
