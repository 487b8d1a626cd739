// Stretches a range of grey levels along a curve.
#pragma once

#include "operators/statistics/pixel_range.h"
#include "ovra/lookup.h"

// `range` is stretched over 0..255 in a U8 image, and over the range of the pixels under the mask
// in any other; (0, 0) means all of that. Pixels beyond it go to the nearer end. `method` is
// limited to MathTransformMethod_enum. NaN and pixels outside the U8 mask are copied. `destination`
// has the source's type and may be the source or the mask.
Status MathTransformImpl(const GRImage_struct* source, const GRImage_struct* mask,
                         GRImage_struct* destination, int32_t method, PixelValueRange range,
                         float power);
