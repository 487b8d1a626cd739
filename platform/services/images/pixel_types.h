// Pixel types as template arguments, the dispatch over them, and typed views of an image.
#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"
#include "platform/kernels/numbers.h"
#include "platform/services/images/images.h"

namespace LumenoPixelTypes {

template <class T, ImageType_enum Type>
struct PixelTag {
  using Value = T;
  static constexpr uint32_t kType = Type;
};
struct PixelU8 : PixelTag<uint8_t, OVRA_IMAGE_U8> {};
struct PixelI16 : PixelTag<int16_t, OVRA_IMAGE_I16> {};
struct PixelU16 : PixelTag<uint16_t, OVRA_IMAGE_U16> {};
struct PixelFloat32 : PixelTag<float, OVRA_IMAGE_FLOAT> {};
struct PixelComplex : PixelTag<Complex_struct, OVRA_IMAGE_COMPLEX> {};
struct PixelRGB32 : PixelTag<RGB_struct, OVRA_IMAGE_RGB32> {};
struct PixelHSL32 : PixelTag<HSL_struct, OVRA_IMAGE_HSL32> {};
struct PixelRGBU64 : PixelTag<RGBU64_struct, OVRA_IMAGE_RGBU64> {};

}  // namespace LumenoPixelTypes
using namespace LumenoPixelTypes;

template <class P>
using ValueOf = typename P::Value;
template <class P>
using image_matrix = Plane<ValueOf<P>>;
template <class P>
using const_image_matrix = Plane<const ValueOf<P>>;

// 0 for a code that is no type.
constexpr int BytesPerPixel(uint32_t type) {
  constexpr int kBytes[] = {1, 2, 4, 8, 4, 4, 8, 2};
  return type < 8 ? kBytes[type] : 0;
}

template <class... Pixels>
constexpr bool IsOneOf(uint32_t type) {
  return ((type == Pixels::kType) || ...);
}
constexpr bool IsGrey(uint32_t type) {
  return IsOneOf<PixelU8, PixelI16, PixelU16, PixelFloat32>(type);
}
constexpr bool IsInteger(uint32_t type) { return IsOneOf<PixelU8, PixelI16, PixelU16>(type); }
constexpr bool IsColour(uint32_t type) {
  return IsOneOf<PixelRGB32, PixelHSL32, PixelRGBU64>(type);
}

// Of two operands, the one of the higher rank gives the result its type: integers, float, complex,
// colours. 0 for a code that is no type.
constexpr int TypeRank(uint32_t type) {
  constexpr int kRanks[] = {1, 2, 3, 4, 5, 6, 7, 2};
  return type < 8 ? kRanks[type] : 0;
}

// Calls body(P{}) for the listed tag P that has this type, or throws kTypeNotSupported.
template <class... Pixels, class Body>
void ForPixelType(uint32_t type, Body&& body) {
  ThrowUnless(((type == Pixels::kType && (body(Pixels{}), true)) || ...), kTypeNotSupported);
}
template <class Body>
void ForIntegerType(uint32_t type, Body&& body) {
  ForPixelType<PixelU8, PixelI16, PixelU16>(type, body);
}
template <class Body>
void ForGreyType(uint32_t type, Body&& body) {
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32>(type, body);
}
template <class Body>
void ForGreyOrColourType(uint32_t type, Body&& body) {
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelHSL32, PixelRGBU64>(
      type, body);
}
template <class Body>
void ForAnyType(uint32_t type, Body&& body) {
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelComplex, PixelRGB32, PixelHSL32,
               PixelRGBU64>(type, body);
}

// For work that only moves pixels: stands for every type of the size of the unsigned integer T.
template <class T>
struct PixelBits {
  using Value = T;
};
template <class Body>
void ForPixelSize(uint32_t type, Body&& body) {
  switch (BytesPerPixel(type)) {
    case 1:
      return body(PixelBits<uint8_t>{});
    case 2:
      return body(PixelBits<uint16_t>{});
    case 4:
      return body(PixelBits<uint32_t>{});
    case 8:
      return body(PixelBits<uint64_t>{});
  }
  throw kTypeNotSupported;
}

// Views are valid until the image's size, type or border change or it is swapped. P is not checked.
template <class P>
const_image_matrix<P> PixelsOf(const ImageInfo* image) {
  return {static_cast<const ValueOf<P>*>(image->pixels), image->pixelsPerLine, image->width,
          image->height};
}
template <class P>
image_matrix<P> WritablePixelsOf(GRImage_struct* image) {
  return {static_cast<ValueOf<P>*>(BeginPixelWrite(image)), image->pixelsPerLine, image->width,
          image->height};
}

inline bool HasPixels(const ImageInfo* image) { return image->width > 0 && image->height > 0; }
inline bool SameSize(const ImageInfo* a, const ImageInfo* b) {
  return a->width == b->width && a->height == b->height;
}
