// What all drawing sets pixels with. A brush has one value; bitmaps bring their own colours.
#pragma once

#include <span>
#include <vector>

#include "platform/services/images/images.h"
#include "platform/services/regions/raster.h"
#include "platform/services/runtime/large_lists.h"

class Sketch;
enum class StrokeKind : uint8_t { kSpan, kLine, kColours };

class Brush {
 public:
  enum Mode { kCover, kTranslucent, kInvert };
  static constexpr int kFullCoverage = 255;

  // For grey and colour images; throws kTypeNotSupported. The image must keep its size meanwhile.
  // A grey value is limited to the image's type.
  Brush(GRImage_struct* image, const PixelValue& value, Mode mode = kCover);
  // Leaves the image alone and adds to the sketch.
  Brush(const GRImage_struct* image, const PixelValue& value, Mode mode, Sketch& sketch);

  const RectBounds& clip() const { return clip_; }
  // Whether painting a pixel again, with full coverage, changes nothing.
  bool covers() const { return mode_ == kCover; }

  // The columns [first, end) of row y, which lie within the clip.
  void Span(int y, int first, int end, int coverage = kFullCoverage) const;
  // One pixel wide, from and to anywhere.
  void Line(const RasterLine& line) const;
  // Other colours than the brush's own, in row y of an RGB32 image, from column `first` on. A
  // sketch refers to them.
  void Colours(int y, int first, std::span<const uint32_t> colours) const;

 private:
  friend Sketch;

  void SetValue(const PixelValue& value);
  void AddToSketch(StrokeKind kind, const RasterLine& line, int coverage = kFullCoverage) const;
  template <class T>
  Plane<T> Pixels() const {
    return {static_cast<T*>(pixels_), image_->pixelsPerLine, clip_.right, clip_.bottom};
  }
  void Blend(int y, int first, int end, int coverage) const;

  const GRImage_struct* image_;
  void* pixels_ = nullptr;
  RectBounds clip_;
  Mode mode_;
  uint32_t bitDepth_;
  uint64_t bits_ = 0;  // one pixel
  Sketch* sketch_ = nullptr;
  uint32_t numberInSketch_ = 0;
};

// What brushes have drawn, and is still to be painted. To draw needs memory and to paint does not,
// so an image that is written only then keeps its old pixels if memory runs out.
class Sketch {
 public:
  Sketch() { strokes_.reserve(kUsualStrokes); }

  // The image has the type and size that the brushes were made for.
  void PaintOn(GRImage_struct* image);

 private:
  friend Brush;

  // Enough for a block that is kept from call to call; only speed depends on it.
  static constexpr size_t kUsualStrokes = 8192;

  struct Stroke {
    uint32_t brush;
    StrokeKind kind;
    uint8_t coverage;
    RasterLine line;  // or the first column and the end of a span, both in its row
  };

  std::vector<Brush> brushes_;
  LargeVector<Stroke> strokes_;
  std::vector<const uint32_t*> colours_;  // of the strokes of that kind, in their order
};
