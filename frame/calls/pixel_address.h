#pragma once

#include <cstddef>

#include "platform/services/images/pixel_types.h"

// The address of a pixel of the image or of its border. Unlike GetImagePixel it serves a copy of
// an image's record too, notes no write, and throws: kNoPixels or kOutsideImageAndBorder.
inline void* GetImageInfoPixelAddress(const ImageInfo& image, int x, int y) {
  const int64_t border = image.border;
  ThrowUnless(image.pixels, kNoPixels);
  ThrowUnless(x >= -border && x < image.width + border && y >= -border && y < image.height + border,
              kOutsideImageAndBorder);
  const int64_t index = int64_t{y} * image.pixelsPerLine + x;
  return static_cast<std::byte*>(image.pixels) + index * BytesPerPixel(image.type);
}
