// Keeps the pixels, of any type, under the non-zero pixels of a U8 mask; all others become 0.
#pragma once

#include "operators/pixelwise/pixel_operation.h"

// The mask lies at its offset. A mask that is null, or the source itself, copies the pixels.
// `destination` may be the source or the mask; any other is left alone when the mask misses the
// source altogether.
Status MaskImpl(const GRImage_struct* source, const GRImage_struct* mask,
                GRImage_struct* destination);

// The mask is the record's second operand; its operation is not read.
Status MaskImageRows(const PixelOperationRecord& record);
