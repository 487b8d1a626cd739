/*
 * Single pixels and fills are offered to C callers, who pass a PixelValue, and to a host, which
 * passes a separate argument for each kind of value. For the host, GetGreyPixel spreads one pixel
 * over several outputs, and ValueForType packs the fitting argument into a PixelValue. The first
 * host versions refuse the types for which they have no argument.
 */
#include <algorithm>
#include <bit>

#include "frame/calls/export.h"
#include "gw/pixels.h"
#include "operators/access/pixel_value.h"
#include "ovra/pixels.h"
#include "platform/services/images/pixel_types.h"

namespace {

// An output is written only if its type holds every value of the image's type: U8 fits all, but
// U16 may exceed int16_t and I16 may be negative. The others keep what they had, while the float
// is set for each grey type.
Status GetGreyPixel(const GRImage_struct* image, Point_struct point, uint8_t* u8, uint16_t* u16,
                    int16_t* i16, float* value) {
  PixelValue pixel;
  ThrowIfError(GetPixelImpl(image, point, &pixel));
  // Checked after the read, so a point outside a colour image is reported as kOutsideImage.
  if (!IsGrey(image->type)) return kTypeNotSupported;
  if (IsOneOf<PixelU8>(image->type)) SetIfGiven(u8, pixel.grey);
  if (IsOneOf<PixelU8, PixelU16>(image->type)) SetIfGiven(u16, pixel.grey);
  if (IsOneOf<PixelU8, PixelI16>(image->type)) SetIfGiven(i16, pixel.grey);
  SetIfGiven(value, pixel.grey);
  return kSuccess;
}

// Of the host's four values, the one that an image of this type takes.
PixelValue ValueForType(uint32_t type, float grey, uint32_t colour,
                        const Complex_struct* complexValue, const RGBU64_struct* wideColour) {
  // A pointer is required only for the type that uses it, so a grey image may come with null for
  // both.
  if (type == OVRA_IMAGE_COMPLEX) {
    ThrowUnless(complexValue, kNullPointer);
    return {.complexValue = *complexValue};
  }
  if (type == OVRA_IMAGE_RGBU64) {
    ThrowUnless(wideColour, kNullPointer);
    return {.rgbU64 = *wideColour};
  }
  // The bytes are kept as they lie in memory: on a little-endian machine 0x01020304 is stored as
  // 4, 3, 2, 1.
  if (IsColour(type)) return {.rgb = std::bit_cast<RGB_struct>(colour)};
  return {.grey = grey};
}

}  // namespace

extern "C" int ovraGetPixel(const GRImage_struct* image, Point_struct point, PixelValue* value) {
  // Cleared ahead of the checks, so every failure leaves 0. The null test is needed because
  // NotNull has not run yet.
  if (value) value->grey = 0;
  return CCall(345, {Read(image), NotNull(value)},
               [&] { return GetPixelImpl(image, point, value); });
}

extern "C" int ovraSetPixel(GRImage_struct* image, Point_struct point, PixelValue value) {
  return CCall(344, {Write(image)}, [&] { return SetPixelImpl(image, point, value); });
}

extern "C" void* ovraGetPixelAddress(GRImage_struct* image, Point_struct point) {
  void* address = nullptr;
  const auto find = [&] {
    // Points in the border count as outside, and the status differs from the kOutsideImage of the
    // other pixel functions.
    return IsInside(image, point) ? GetImagePixel(image, point.x, point.y, &address) : kSizesDiffer;
  };
  return CCall(279, {Read(image)}, find) ? address : nullptr;
}

extern "C" int ovraFillImage(GRImage_struct* image, PixelValue value, const GRImage_struct* mask) {
  return CCall(339, {Write(image), ReadIfGiven(mask)},
               [&] { return FillImageImpl(image, value, mask); });
}

extern "C" void GW_GetPixelValue(const GW_GRImage_struct* image, int32_t x, int32_t y, uint8_t* u8,
                                 int16_t* i16, float* value, GW_Error_struct* error) {
  GWCall(112, error, {Read(image)}, [&](auto* from) {
    // With no output for U16, such an image is refused before the point is looked at.
    ThrowUnless(from->type != OVRA_IMAGE_U16, kTypeNotSupported);
    return GetGreyPixel(from, {x, y}, u8, /*u16=*/nullptr, i16, value);
  });
}

extern "C" void GW_GetPixelValue_v2(const GW_GRImage_struct* image, int32_t x, int32_t y,
                                    uint8_t* u8, uint16_t* u16, int16_t* i16, float* value,
                                    GW_Error_struct* error) {
  GWCall(112, error, {Read(image)}, [&](auto* from) {
    return GetGreyPixel(from, {x, y}, u8, u16, i16, value);
  });
}

extern "C" void GW_SetPixelValue(GW_GRImage_struct* image, int32_t x, int32_t y, float value,
                                 GW_Error_struct* error) {
  GWCall(115, error, {Write(image)}, [&](auto* to) {
    ThrowUnless(IsGrey(to->type), kTypeNotSupported);
    // Without pixels there is no nearest one, and std::clamp would get an upper bound of -1.
    // Otherwise (-3, 1000) in an image 3 wide and 2 high means (0, 1), where ovraSetPixel would
    // fail.
    ThrowUnless(HasPixels(to), kOutsideImage);
    const Point_struct nearest{std::clamp(x, 0, to->width - 1), std::clamp(y, 0, to->height - 1)};
    return SetPixelImpl(to, nearest, {.grey = value});
  });
}

extern "C" void GW_FillImage(GW_GRImage_struct* image, const GW_GRImage_struct* mask, float grey,
                             uint32_t colour, const Complex_struct* complexValue,
                             GW_Error_struct* error) {
  GWCall(271, error, {Write(image), ReadIfGiven(mask)}, [&](auto* to, auto* within) {
    // RGBU64 is turned away here, so the null passed for its value below is not reached.
    ThrowUnless(!IsOneOf<PixelU16, PixelRGBU64>(to->type), kTypeNotSupported);
    return FillImageImpl(to, ValueForType(to->type, grey, colour, complexValue, nullptr), within);
  });
}

extern "C" void GW_FillImage_v2(GW_GRImage_struct* image, const GW_GRImage_struct* mask, float grey,
                                uint32_t colour, const Complex_struct* complexValue,
                                const RGBU64_struct* wideColour, GW_Error_struct* error) {
  GWCall(271, error, {Write(image), ReadIfGiven(mask)}, [&](auto* to, auto* within) {
    return FillImageImpl(to, ValueForType(to->type, grey, colour, complexValue, wideColour),
                         within);
  });
}
