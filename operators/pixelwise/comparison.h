// Average, minimum, maximum and comparisons of grey images; ovra/comparison.h gives the rules.
#pragma once

#include "operators/pixelwise/pixel_operation.h"

// Images as for CombineImages.
Status CompareOperatorImpl(const GRImage_struct* source, const GRImage_struct* operand,
                           GRImage_struct* destination, float constant, PixelOperation operation,
                           bool allowPromotion = false);

// Against the sound of its name, this runs a filled record. An operation of another family does
// nothing.
Status CopyCompareOperatorArgs(const PixelOperationRecord& record);
