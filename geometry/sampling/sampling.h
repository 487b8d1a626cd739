// Sampling at many positions: the fast and safe way to use the interpolators.
//
// Positions come from a rule, pointAt(k), that gives a PointFloat or a PointDouble and captures by
// value. The results are those of Interpolator::Sample, bit for bit, and no position, however wild,
// reads outside the image.
#pragma once

#include <algorithm>
#include <span>

#include "geometry/sampling/interpolators.h"

// The pixel centres of an image: 0 to width - 1 and 0 to height - 1, both ends inside.
template <class Real>
class SampleBounds {
 public:
  template <class T>
  explicit SampleBounds(Plane<T> image)
      : lastX_(NotAbove(image.width - 1)), lastY_(NotAbove(image.height - 1)) {}

  KERNEL_INLINE bool Contains(PointOf<Real> p) const {
    return (p.x >= 0) & (p.x <= lastX_) & (p.y >= 0) & (p.y <= lastY_);
  }
  // Also true for a point that rounding has put beside the outermost pixels.
  KERNEL_INLINE bool ContainsNearly(PointOf<Real> p) const {
    const Real slack = std::max(Real(1e-3), Real(0x1p-20) * std::max(lastX_, lastY_));
    return (p.x >= -slack) & (p.x <= lastX_ + slack) & (p.y >= -slack) & (p.y <= lastY_ + slack);
  }
  // NaN becomes 0. The image must have pixels.
  KERNEL_INLINE PointOf<Real> Nearest(PointOf<Real> p) const {
    return {std::min(std::max(Real{0}, p.x), lastX_), std::min(std::max(Real{0}, p.y), lastY_)};
  }

 private:
  static Real NotAbove(int value) {
    const Real rounded = Real(value);
    return double{rounded} > value ? std::nextafter(rounded, Real{0}) : rounded;
  }

  Real lastX_, lastY_;
};

// Few enough positions that all steps of sampling them stay in the first-level cache.
template <class Real>
struct PointBatch {
  static constexpr int kCapacity = 256;

  alignas(64) Real x[kCapacity], y[kCapacity];
  int count;

  template <class PointAt>
  KERNEL __attribute__((flatten)) void Load(PointAt pointAt, int first, int end) {
    const int size = count = std::min(kCapacity, end - first);
    LANES for (int i = 0; i < size; ++i) {
      const PointOf<Real> point = pointAt(first + i);
      x[i] = point.x;
      y[i] = point.y;
    }
  }
};

// A position outside takes the value of the nearest one inside; the image must have pixels.
// `interpolation` is kZeroOrder or kBilinear. Out is T or, for double positions among U8, I16 and
// float, any of these three; U8 also gives double.
template <class T, class Out, class Real>
void SampleBatch(Plane<const T> image, uint32_t interpolation, const PointBatch<Real>& points,
                 Out* out);

// out[k] is the image at pointAt(k), as for SampleBatch, for k in [first, end).
template <class T, class Out, class PointAt>
void SamplePoints(Plane<const T> image, uint32_t interpolation, PointAt pointAt, int first, int end,
                  Out* out) {
  PointBatch<decltype(pointAt(0).x)> points;
  for (int k = first; k < end; k += points.count) {
    points.Load(pointAt, k, end);
    SampleBatch(image, interpolation, points, out + k);
  }
}

// Sets the samples of the positions that lie outside when rounded to the precision of the bounds.
template <class Precision, class Real, class Out>
KERNEL void FillOutside(SampleBounds<Precision> bounds, const PointBatch<Real>& points, Out fill,
                        Out* out) {
  const int count = points.count;
  LANES for (int i = 0; i < count; ++i) {
    const Out sample = out[i];
    out[i] = bounds.Contains({Precision(points.x[i]), Precision(points.y[i])}) ? sample : fill;
  }
}

// SamplePoints, but a position outside gives `fill`, and the image may be empty. If `outside` is
// given, it takes 255 for each position outside and keeps the rest.
template <class Precision, class T, class Out, class PointAt>
void SamplePointsOrFill(Plane<const T> image, uint32_t interpolation, PointAt pointAt, int first,
                        int end, Out* out, Out fill, uint8_t* outside = nullptr) {
  constexpr uint8_t kOutside = 255;
  if (image.empty()) {
    std::fill(out + first, out + end, fill);
    if (outside) std::fill(outside + first, outside + end, kOutside);
    return;
  }
  PointBatch<decltype(pointAt(0).x)> points;
  for (int k = first; k < end; k += points.count) {
    points.Load(pointAt, k, end);
    SampleBatch(image, interpolation, points, out + k);
    const SampleBounds<Precision> bounds(image);
    FillOutside(bounds, points, fill, out + k);
    if (outside) FillOutside(bounds, points, kOutside, outside + k);
  }
}
