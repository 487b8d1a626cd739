// Single pixels of any type, as the interface passes them.
#pragma once

#include <cmath>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "platform/services/images.h"

inline bool IsInside(const ImageInfo* image, Point_struct point) {
  return point.x >= 0 && point.x < image->width && point.y >= 0 && point.y < image->height;
}

// The low bits of the value as a 32-bit (signed T) or 64-bit integer; 0 where that has none.
template <class T>
T WrappedGrey(float value) {
  constexpr float kLimit = std::is_signed_v<T> ? 0x1p31f : 0x1p63f;
  return std::abs(value) < kLimit ? T(int64_t(value)) : T{0};
}

// What an image with pixels of type T holds for `value`.
template <class T>
T StoredPixel(const PixelValue& value) {
  if constexpr (std::is_integral_v<T>) {
    return WrappedGrey<T>(value.grey);
  } else {
    T pixel;
    std::memcpy(&pixel, &value, sizeof pixel);
    return pixel;
  }
}

// A point outside the image is kOutsideImage. Pixels are written as StoredPixel gives them.

// Writes only as many bytes of `value` as the member for the image's type has.
Status GetPixelImpl(const GRImage_struct* image, Point_struct point, PixelValue* value);
Status SetPixelImpl(GRImage_struct* image, Point_struct point, const PixelValue& value);
// `mask` is U8, or null for the whole image.
Status FillImageImpl(GRImage_struct* image, const PixelValue& value, const GRImage_struct* mask);
