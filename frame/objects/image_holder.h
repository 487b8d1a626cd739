// Scratch images, and the attributes of a destination.
#pragma once

#include "platform/services/images/scratch_image.h"

using AutoImage = AutoGRImage;

// Gives `destination` the attributes and the size of `source`, which it may be.
inline void PrepareDestination(const GRImage_struct* source, GRImage_struct* destination) {
  ThrowIfError(CopyAttributes(source, destination));
  ThrowIfError(ResizeImage(destination, source->width, source->height));
}

// For a destination whose pixels mean what those of `source` mean, but lie elsewhere, so that its
// other attributes do not hold.
inline void TakeBitDepth(const GRImage_struct* source, GRImage_struct* destination) {
  ThrowIfError(SetBitDepth(destination, BitDepthOf(source)));
}

// For an image that holds labels or distances where grey values of 12 bits may have been. Their
// depth would turn small numbers into 0 on the way to 8 bits.
inline void ForgetDeepGreys(GRImage_struct* image) {
  if (BitDepthOf(image) > 8) ThrowIfError(SetBitDepth(image, 8));
}
