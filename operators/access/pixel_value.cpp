/*
 * Single pixels are read and written, and whole images filled, through one PixelValue for all
 * types. ForAnyType supplies the pixel type, and StoredPixel converts the value for both kinds of
 * writing.
 */
#include "operators/access/pixel_value.h"

#include <cstring>

#include "platform/services/images/pixel_types.h"

Status GetPixelImpl(const GRImage_struct* image, Point_struct point, PixelValue* value) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(IsInside(image, point), kOutsideImage);
    ForAnyType(image->type, [&]<class P>(P) {
      const ValueOf<P> pixel = PixelsOf<P>(image)(point.x, point.y);
      if constexpr (IsGrey(P::kType)) {
        // Grey pixels of every type go out as a number, so a U8 pixel of 200 reads as 200.0. Other
        // types are copied byte for byte.
        value->grey = pixel;
      } else {
        std::memcpy(value, &pixel, sizeof pixel);
      }
    });
  });
}

Status SetPixelImpl(GRImage_struct* image, Point_struct point, const PixelValue& value) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(IsInside(image, point), kOutsideImage);
    ForAnyType(image->type, [&]<class P>(P) {
      WritablePixelsOf<P>(image)(point.x, point.y) = StoredPixel<ValueOf<P>>(value);
    });
  });
}

Status FillImageImpl(GRImage_struct* image, const PixelValue& value, const GRImage_struct* mask) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ForAnyType(image->type, [&]<class P>(P) {
      // The value is converted once, before any pixel is filled.
      const auto pixel = StoredPixel<ValueOf<P>>(value);
      ThrowIfError(FillMaskedImage(image, mask, &pixel));
    });
  });
}
