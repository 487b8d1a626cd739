// Single pixels of any type, as the interface passes them.
#pragma once

#include <cstdint>

#include "platform/services/images.h"

inline bool IsInside(const ImageInfo* image, Point_struct point) {
  return point.x >= 0 && point.x < image->width && point.y >= 0 && point.y < image->height;
}

// In all three, a grey value that goes into an integer image loses its fraction and wraps around.
// A point outside the image is kOutsideImage.

// Writes only as many bytes of `value` as the member for the image's type has.
Status GetPixelImpl(const GRImage_struct* image, Point_struct point, PixelValue* value);
Status SetPixelImpl(GRImage_struct* image, Point_struct point, const PixelValue& value);
// `mask` is U8, or null for the whole image.
Status FillImageImpl(GRImage_struct* image, const PixelValue& value, const GRImage_struct* mask);
