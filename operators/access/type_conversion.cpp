/*
 * Narrows 16-bit images to bytes: it checks both images, readies the destination and then hands
 * the pixel work to a platform-independent routine.
 */
#include "operators/access/type_conversion.h"

#include <algorithm>

#include "frame/objects/image_holder.h"
#include "platform/services/images/convert.h"
#include "platform/services/images/pixel_types.h"

Status Shift16To8Impl(const GRImage_struct* source, GRImage_struct* destination, int shift) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(IsOneOf<PixelI16, PixelU16>(source->type) && destination->type == OVRA_IMAGE_U8,
                kTypeNotSupported);
    // A refused type throws before this step, so the destination keeps its old size and pixels on
    // that path.
    PrepareDestination(source, destination);
    Shift16To8_PlatformIndependent(WritablePixelsOf<PixelU8>(destination).first,
                                   destination->pixelsPerLine, source->pixels,
                                   source->pixelsPerLine, source->height, source->width,
                                   std::clamp(shift, 0, 8), source->type == OVRA_IMAGE_I16);
  });
}
