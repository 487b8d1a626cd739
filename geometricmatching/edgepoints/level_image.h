// A U8 image at a level of the pyramid, as learning and matching both see it.
#pragma once

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "geometricmatching/curves/curve_extraction.h"
#include "platform/kernels/halve.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching::GHT {

class LevelImage {
 public:
  // `factor` is a power of two; the size is rounded up. At 1 it is the source itself.
  LevelImage(const GRImage_struct* source, uint32_t factor) : image_(source) {
    for (int turn = 0; factor > 1; factor /= 2, turn ^= 1) {
      GRImage_struct* half = spares_[turn];
      ThrowIfError(ResizeImage(half, (image_->width + 1) / 2, (image_->height + 1) / 2));
      const auto out = WritablePixelsOf<PixelU8>(half);
      ParallelRows(out.height, 5 * size_t(out.width),
                   [&](int begin, int end) { HalveRows(pixels(), out, begin, end); });
      image_ = half;
    }
  }

  const GRImage_struct* get() const { return image_; }
  Plane<const uint8_t> pixels() const { return PixelsOf<PixelU8>(image_); }

 private:
  const GRImage_struct* image_;
  AutoImage spares_[2] = {AutoImage(OVRA_IMAGE_U8), AutoImage(OVRA_IMAGE_U8)};
};

inline CurveOptions OptionsAtFactor(CurveOptions options, uint32_t factor) {
  options.minimumLength = int32_t(std::max(2u, options.minimumLength / factor));
  return options;
}

}  // namespace GeometricMatching::GHT
