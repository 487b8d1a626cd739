// Puts one value onto the pixels of an image: all that is drawn, except bitmaps and symbols.
#pragma once

#include "platform/services/images/images.h"
#include "platform/services/regions/raster.h"

class Brush {
 public:
  enum Mode { kCover, kTranslucent, kInvert };
  static constexpr int kFullCoverage = 255;

  // For grey and colour images; throws kTypeNotSupported. The image must keep its size meanwhile.
  // A grey value is limited to the image's type.
  Brush(GRImage_struct* image, const PixelValue& value, Mode mode = kCover);

  GRImage_struct* image() const { return image_; }
  const RectBounds& clip() const { return clip_; }
  // Whether painting a pixel again, with full coverage, changes nothing.
  bool covers() const { return mode_ == kCover; }

  // The columns [first, end) of row y, which lie within the clip.
  void Span(int y, int first, int end, int coverage = kFullCoverage) const;
  // One pixel wide, from and to anywhere.
  void Line(const RasterLine& line) const;

 private:
  template <class T>
  Plane<T> Pixels() const {
    return {static_cast<T*>(pixels_), image_->pixelsPerLine, clip_.right, clip_.bottom};
  }
  void Blend(int y, int first, int end, int coverage) const;

  GRImage_struct* image_;
  void* pixels_;
  RectBounds clip_;
  Mode mode_;
  uint32_t bitDepth_;
  uint64_t bits_ = 0;  // one pixel
};
