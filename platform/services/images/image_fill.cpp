/*
 * Writes one pixel value into a rectangle, a whole image or the places a mask selects. FillWith
 * checks the arguments and reads the value as an integer of the pixel's size, so one fill serves
 * pixel types of equal size. The callers then supply the region, clipped to the image.
 */
#include <cstring>

#include "platform/services/images/image_object.h"
#include "platform/services/images/rows.h"
#include "platform/services/regions/rectangles.h"

namespace {

// Calls fill(pixels, value) with the image and `*pixel` as unsigned integers of the pixel's size.
template <class Fill>
Status FillWith(GRImage_struct* image, const void* pixel, const Fill& fill) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(pixel, kNullPointer);
    ForPixelSize(image->type, [&]<class P>(P) {
      ValueOf<P> value;
      // Copied bytewise because the caller's pixel may have another type or alignment.
      std::memcpy(&value, pixel, sizeof value);
      fill(WritablePixelsOf<P>(image), value);
    });
  });
}

}  // namespace

Status FillImageRect(GRImage_struct* image, const RectBounds& bounds, const void* pixel) {
  return FillWith(image, pixel, [&](auto pixels, auto value) {
    SpreadPixels(PartOf(pixels, Intersection(bounds, BoundsOf(image))), [=] { return value; });
  });
}

Status FillImage(GRImage_struct* image, const void* pixel) {
  return image ? FillImageRect(image, BoundsOf(image), pixel) : kNotAnImage;
}

Status ClearImage(GRImage_struct* image) {
  // Eight bytes, because that many are read for the widest pixels, such as RGB-U64.
  const uint64_t zero = 0;
  return FillImage(image, &zero);
}

Status FillMaskedImage(GRImage_struct* image, const GRImage_struct* mask, const void* pixel) {
  if (!mask) return FillImage(image, pixel);
  if (mask->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  return FillWith(image, pixel, [&]<class T>(Plane<T> pixels, T value) {
    const MaskPart part = CalcMaskPart(*image, *mask);
    auto inside = PixelsOf<PixelU8>(mask).part(part.maskX, part.maskY, part.width, part.height);

    // An image that is its own mask at an offset would overwrite mask pixels yet to be read.
    const bool shifted = mask == image && (mask->xOffset != 0 || mask->yOffset != 0);
    // With an offset of 1, writing column 1 would spoil the mask for column 2, so the mask part is
    // copied first. Otherwise the width is 0, the spare has no pixels and the mask is read in
    // place; an unshifted self-mask reads a pixel before overwriting it.
    ImageObject spare(OVRA_IMAGE_U8, shifted ? part.width : 0, part.height);
    if (HasPixels(&spare)) {
      CopyRows(inside, WritablePixelsOf<PixelU8>(&spare));
      inside = PixelsOf<PixelU8>(&spare);
    }

    const auto out = pixels.part(part.imageX, part.imageY, part.width, part.height);
    SpreadPixels(
        out, [=](T old, uint8_t masked) { return masked ? value : old; }, out, inside);
  });
}
