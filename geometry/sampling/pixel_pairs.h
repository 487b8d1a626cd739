// Sums of bilinear samples for searches that sample one 8-bit image very often.
#pragma once

#include <algorithm>
#include <span>

#include "platform/services/images/pixel_types.h"
#include "platform/services/runtime/large_lists.h"

// Each pixel with the one below it, so that one read fetches the four around a position. Any number
// of threads may share it. It takes two bytes a pixel beside the image.
class PixelPairs {
 public:
  // Whether the image has at least 2 x 2 pixels, but fewer than 2^31.
  static bool Fit(Plane<const uint8_t> image) {
    return std::min(image.width, image.height) > 1 &&
           int64_t{image.width} * image.height <= INT32_MAX;
  }
  explicit PixelPairs(Plane<const uint8_t> image);

  // ResampleQuadrilateralProfile with kBilinear, without a calibration: the sum of each column of a
  // grid with these corners.
  void SumQuadrilateral(const PointFloat* corners, int height, std::span<int32_t> sums) const;

 private:
  int width_, height_;
  LargeArray<uint16_t> pairs_;
};
