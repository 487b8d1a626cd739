// What the engines on complex images share.
#pragma once

#include "frame/objects/image_holder.h"
#include "platform/services/images/pixel_types.h"

using ComplexPixels = Plane<Complex_struct>;
using ConstComplexPixels = Plane<const Complex_struct>;

inline void RequireComplex(const GRImage_struct* image) {
  ThrowUnless(image->type == OVRA_IMAGE_COMPLEX, kNotAComplexImage);
}

// As PrepareDestination, but another image that is not complex is emptied and refused.
inline ComplexPixels PrepareComplexDestination(const GRImage_struct* source,
                                               GRImage_struct* destination) {
  if (destination != source && destination->type != OVRA_IMAGE_COMPLEX)
    (void)ResizeImage(destination, 0, 0);
  RequireComplex(destination);
  PrepareDestination(source, destination);
  return WritablePixelsOf<PixelComplex>(destination);
}
