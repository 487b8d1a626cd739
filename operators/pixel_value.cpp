/*
 * Reads, writes and fills pixels of any type through a PixelValue. Stored converts on the way in:
 * integer pixels come from the float `grey`, while float and colour pixels take the leading bytes
 * of the value as they are.
 */
#include "operators/pixel_value.h"

#include <cmath>
#include <cstring>

#include "platform/services/pixel_types.h"

namespace {

// The low bits of the value as a 32-bit (signed T) or 64-bit integer; 0 where that has none.
template <class T>
T Wrapped(float value) {
  constexpr float kLimit = std::is_signed_v<T> ? 0x1p31f : 0x1p63f;
  // The limit is tested before the cast, since converting a float that int64_t cannot hold is
  // undefined. A NaN fails the test and gives 0. In U8, 300 wraps to 44 and -1 to 255.
  return std::abs(value) < kLimit ? T(int64_t(value)) : T{0};
}

template <class T>
T Stored(const PixelValue& value) {
  if constexpr (std::is_integral_v<T>) {
    return Wrapped<T>(value.grey);
  } else {
    T pixel;
    std::memcpy(&pixel, &value, sizeof pixel);
    return pixel;
  }
}

}  // namespace

Status GetPixelImpl(const GRImage_struct* image, Point_struct point, PixelValue* value) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    // Comes after the null check because IsInside reads the image's size.
    ThrowUnless(IsInside(image, point), kOutsideImage);
    ForAnyType(image->type, [&]<class P>(P) {
      const ValueOf<P> pixel = PixelsOf<P>(image)(point.x, point.y);
      if constexpr (IsGrey(P::kType)) {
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
      WritablePixelsOf<P>(image)(point.x, point.y) = Stored<ValueOf<P>>(value);
    });
  });
}

Status FillImageImpl(GRImage_struct* image, const PixelValue& value, const GRImage_struct* mask) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ForAnyType(image->type, [&]<class P>(P) {
      // Converted once, outside the fill, so every filled pixel gets the same bytes.
      const auto pixel = Stored<ValueOf<P>>(value);
      ThrowIfError(FillMaskedImage(image, mask, &pixel));
    });
  });
}
