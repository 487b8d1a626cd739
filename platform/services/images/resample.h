// Cutting a rectangle out of an image, thinned or at a new size.
//
// The bounds are clipped to the image. The destination, which may be the source, takes the source's
// type and attributes and keeps its border. Overlays move with the rectangle's corner. What else
// changes of the attributes is left to `adapt`, which is called before the first pixel is written.
#pragma once

#include <cstdint>

#include "platform/function_ref.h"
#include "platform/services/images/images.h"

// Every `xStep`th column and `yStep`th row from the corner on; a step below 1 counts as 1.
Status ExtractImpl(
    const GRImage_struct* source, GRImage_struct* destination, const RectBounds& bounds, int xStep,
    int yStep, FunctionRef<void()> adapt = [] {});

enum ResampleMethod : uint32_t {
  kResampleZeroOrder,
  kResampleBilinear,
  kResampleQuadratic,
  kResampleCubicSpline,
};

// Null bounds are the whole image; a size below 1 gives an empty image. Nothing outside the bounds
// is read. HSL32 is always resampled in zero order, since its hue wraps.
Status ResampleImpl(
    const GRImage_struct* source, GRImage_struct* destination, const RectBounds* bounds, int width,
    int height, uint32_t method, FunctionRef<void()> adapt = [] {});
