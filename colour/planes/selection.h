// Which pixels count: by the values of their planes, and by a mask.
#pragma once

#include <array>

#include "platform/services/images/colour_rows.h"

// Three ranges of plane values, ends included. A reversed one is empty, but a reversed hue range
// runs through 0 and excludes both ends.
class PlaneSelection {
 public:
  // `plane` counts from 0; `low` is 0 to 255 and `high` at most 255.
  void Restrict(int plane, int low, int high, int32_t mode) {
    const bool wraps = plane == 0 && mode != kColourRGB && low > high && high >= 0;
    const int count = wraps ? 255 - low + high : high - low + 1;
    const int shift = PlaneShift(plane);
    restricts_ |= count < 256;
    if (count <= 0) chosen_ = 0;
    first_[plane] = uint32_t(wraps ? low + 1 : low) << shift;
    span_[plane] = uint32_t(uint8_t(count - 1)) << shift;
  }
  bool restricts() const { return restricts_; }

  KERNEL_INLINE bool Holds(uint32_t planes) const {
    const auto inside = [&](int p) {
      return int((planes - first_[p]) & 255u << PlaneShift(p)) <= int(span_[p]);
    };
    return chosen_ & inside(0) & inside(1) & inside(2);
  }

 private:
  // A range is an arc of the 256 values, kept at its plane's place in the word.
  std::array<uint32_t, 3> first_{}, span_{0xFF0000, 0xFF00, 0xFF};
  uint32_t chosen_ = 1;
  bool restricts_ = false;
};

// The part of a colour image that a mask covers; all of it if that is null.
struct CoveredPixels {
  CoveredPixels(const GRImage_struct* image, const GRImage_struct* maskImage)
      : pixels(ColourWords(image)) {
    if (!maskImage) return;
    ThrowUnless(maskImage->type == OVRA_IMAGE_U8, kTypeNotSupported);
    const MaskPart part = CalcMaskPart(*image, *maskImage);
    left = part.imageX;
    top = part.imageY;
    pixels = pixels.part(left, top, part.width, part.height);
    mask = PixelsOf<PixelU8>(maskImage).part(part.maskX, part.maskY, part.width, part.height);
  }
  // Null without a mask.
  const uint8_t* MaskAt(int x, int y) const { return mask.first ? &mask(x, y) : nullptr; }

  int left = 0, top = 0;
  Plane<const uint32_t> pixels;
  Plane<const uint8_t> mask{};
};
