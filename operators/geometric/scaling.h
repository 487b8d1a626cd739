// Cutting a rectangle out of an image: enlarged, thinned or at a new size.
//
// The bounds are clipped to the image, and factors and steps below 1 count as 1. The destination
// may be the source. It takes the source's attributes; its overlays follow the pixels, and its
// calibration goes when the write lock ends.
#pragma once

#include <cstdint>

#include "platform/services/images/resample.h"

// Each pixel becomes a block. The destination has the source's type, which is neither complex nor
// RGB-U64.
Status ExpandImpl(const GRImage_struct* source, GRImage_struct* destination,
                  const RectBounds& bounds, int xFactor, int yFactor);

// Every `xStep`th column and `yStep`th row. The destination takes the source's type.
Status ExtractImageWithOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                const RectBounds& bounds, int xStep = 1, int yStep = 1);
// The same; with both steps 1 the calibration can be kept, moved to the rectangle's corner.
Status ExtractImageWithOverlays2(const GRImage_struct* source, GRImage_struct* destination,
                                 const RectBounds& bounds, int xStep, int yStep,
                                 bool keepCalibration);

// `method` is a ResampleMethod. The destination takes the source's type. Overlays that are not kept
// go when the write lock ends.
Status ResampleImageWithOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                 const RectBounds& bounds, int width, int height, uint32_t method,
                                 bool keepOverlays);
