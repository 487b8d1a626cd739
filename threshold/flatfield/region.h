#pragma once

#include <optional>

#include "frame/objects/image_holder.h"
#include "platform/services/regions/roi.h"

// The pixels of an image that a correction or a model writes. Failures are thrown.
class FlatFieldRegion {
 public:
  // `roi` is null or empty for all pixels, or else closed and begins with a rectangle.
  FlatFieldRegion(const ROI_struct* roi, const GRImage_struct* image);

  // Within the image; may be empty.
  const RectBounds& bounds() const { return bounds_; }
  // U8, of the image's size; null when the region fills its bounds.
  const GRImage_struct* shape() const { return shape_ ? shape_->get() : nullptr; }
  bool IsWholeImage() const { return isWholeImage_; }

 private:
  RectBounds bounds_;
  std::optional<AutoGRImage> shape_;
  bool isWholeImage_ = true;
};
