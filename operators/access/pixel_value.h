// Single pixels of any type, as the interface passes them.
#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

#include "platform/services/images/images.h"
#include "platform/services/regions/rectangles.h"

// What an image with pixels of type T holds for `value`.
template <class T>
T StoredPixel(const PixelValue& value) {
  if constexpr (std::is_integral_v<T>) {
    return Wrapped<T>(value.grey);
  } else {
    T pixel;
    std::memcpy(&pixel, &value, sizeof pixel);
    return pixel;
  }
}

// A point outside the image is kOutsideImage. Pixels are written as StoredPixel gives them.

// Getting a pixel writes only as many bytes of `value` as the member for the image's type has.
Status GetPixelImpl(const GRImage_struct* image, Point_struct point, PixelValue* value);
Status SetPixelImpl(GRImage_struct* image, Point_struct point, const PixelValue& value);
// `mask` is U8, or null for the whole image.
Status FillImageImpl(GRImage_struct* image, const PixelValue& value, const GRImage_struct* mask);
