// Sampling that follows a calibration with perspective or distortion point by point.
#pragma once

#include <algorithm>

#include "calibration/view/view.h"
#include "geometry/points.h"
#include "geometry/sampling/sampling.h"

// Whether positions are pixels of the corrected image, to be converted one by one. Under a linear
// calibration they are the image's own, as without any.
inline bool ConvertsEachPoint(const ImageCalibrationView& view) {
  return view.IsCalibrated() && !view.IsLinear();
}

// From the corrected image to the image's own pixels. Clears `*valid`, if given, where the
// calibration does not hold.
inline PointDouble CorrectedToPixel(PointDouble point, const ImageCalibrationView& view,
                                    bool* valid) {
  const bool holds =
      TransformPointByCalibration(point, view, Towards::kPixels, WorldUnits::kCorrectedPixels);
  if (valid && !holds) *valid = false;
  return point;
}

// An image as the edge tools and code readers sample it, for the time of one call.
template <class T>
class CalibratedSampler {
 public:
  // `interpolation` is kZeroOrder or kBilinear. `valid` may be null; it is cleared by a sample that
  // the calibration does not hold for, and never set. A converted position beyond the image gives
  // the zero pixel with `boundsTest`, and otherwise the nearest value inside.
  CalibratedSampler(Plane<const T> image, uint32_t interpolation, const ImageCalibrationView& view,
                    bool* valid, bool boundsTest)
      : image_(image),
        bounds_(image),
        interpolation_(interpolation),
        view_(view),
        valid_(valid),
        converts_(ConvertsEachPoint(view)),
        boundsTest_(boundsTest) {}

  Plane<const T> image() const { return image_; }
  uint32_t interpolation() const { return interpolation_; }
  bool converts() const { return converts_; }

  bool IsPointInImage(PointFloat point) const {
    if (!converts_) return bounds_.ContainsNearly(point);
    return SampleBounds<double>(image_).Contains(CorrectedToPixel(ToDouble(point), view_, nullptr));
  }

  // The image must have pixels, here and below.
  T Sample(PointFloat point) const { return converts_ ? SampleChecked(point) : SamplePlain(point); }

  // out[k] = Sample(pointAt(k)) for k in [first, end).
  template <class PointAt>
  void Sample(PointAt pointAt, int first, int end, T* out) const {
    if (!converts_) return SamplePoints(image_, interpolation_, pointAt, first, end, out);
    if (BlendsConvertedCorners()) {
      for (int k = first; k < end; ++k) out[k] = SampleChecked(pointAt(k));
      return;
    }
    // To convert many points at once takes a fifth of the time of one after the other.
    constexpr int kMostAtOnce = 64;
    PointDouble pixels[kMostAtOnce];
    for (int begin = first; begin < end; begin += kMostAtOnce) {
      const int count = std::min(end - begin, kMostAtOnce);
      for (int i = 0; i < count; ++i) pixels[i] = ToDouble(pointAt(begin + i));
      const bool holds =
          view_.Convert({pixels, size_t(count)}, Towards::kPixels, WorldUnits::kCorrectedPixels);
      if (valid_ && !holds) *valid_ = false;
      for (int i = 0; i < count; ++i) out[begin + i] = SampleAtPixel(pixels[i]);
    }
  }

 private:
  KERNEL_INLINE T SamplePlain(PointFloat point) const {
    const PointFloat inside = bounds_.Nearest(point);
    return interpolation_ == kZeroOrder ? ZeroOrderInterpolator::Sample(image_, inside)
                                        : BilinearInterpolator::Sample(image_, inside);
  }

  bool BlendsConvertedCorners() const { return std::is_class_v<T> && interpolation_ != kZeroOrder; }

  T SampleChecked(PointFloat point) const {
    if constexpr (std::is_class_v<T>) {
      if (BlendsConvertedCorners()) return BlendConvertedCorners(point);
    }
    return SampleAtPixel(CorrectedToPixel(ToDouble(point), view_, valid_));
  }

  T SampleAtPixel(PointDouble pixel) const {
    if (IsRefused(pixel)) return T{};
    if (interpolation_ != kZeroOrder) return SamplePlain(ToFloat(pixel));
    return ZeroOrderInterpolator::Sample(image_, SampleBounds<double>(image_).Nearest(pixel));
  }

  // Colours are blended between the four pixels of the corrected image around the point.
  T BlendConvertedCorners(PointFloat point) const {
    if (!IsFinitePoint(point)) return T{};
    const float x = std::floor(point.x), y = std::floor(point.y);
    const float fx = point.x - x, fy = point.y - y;
    T corners[2][2] = {};
    for (int down = 0; down <= (fy != 0); ++down) {
      for (int right = 0; right <= (fx != 0); ++right) {
        const PointFloat pixel = ToFloat(CorrectedToPixel({x + right, y + down}, view_, valid_));
        if (IsRefused(ToDouble(pixel))) return T{};
        corners[down][right] = SamplePlain(pixel);
      }
    }
    return BilinearCell<T, float>{
        corners[0][0], corners[0][1], corners[1][0], corners[1][1], fx, fy}
        .Blend();
  }

  bool IsRefused(PointDouble p) const {
    return boundsTest_ && !(p.x >= 0 && p.y >= 0 && p.x < image_.width && p.y < image_.height);
  }

  Plane<const T> image_;
  SampleBounds<float> bounds_;
  uint32_t interpolation_;
  ImageCalibrationView view_;
  bool* valid_;
  bool converts_, boundsTest_;
};
