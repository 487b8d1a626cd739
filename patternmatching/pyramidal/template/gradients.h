// Sobel gradients of U8, I16 and U16 images. Edge pixels are repeated, so no border is needed.
#pragma once

#include "platform/kernels/kernel.h"
#include "platform/services/images/images.h"

namespace PatternMatching {

inline constexpr int kUnitLength = 32767;

// A direction of the length kUnitLength, or (0, 0) for none. No component is below -32766.
struct GradientPair {
  int16_t y, x;
};

// The directions of the part of `image` that starts at `corner`, has the size of `pairs` and lies
// inside the image. Where the magnitude is below `threshold` there is none.
void ComputeGradientPairs(const GRImage_struct* image, Point_struct corner,
                          Plane<GradientPair> pairs, float threshold = 0);

// `magnitudes` has the size of the image.
void ComputeGradientMagnitudes(const GRImage_struct* image, Plane<float> magnitudes);

}  // namespace PatternMatching
