// Bitwise operators on integer and colour images. A constant is cut to the width of a pixel.
#pragma once

#include "operators/pixelwise/pixel_operation.h"

// Images as for CombineImages, but all of one type.
Status LogicalOperationImpl(const GRImage_struct* source, const GRImage_struct* operand,
                            GRImage_struct* destination, int64_t constant,
                            PixelOperation operation);

// The record's two types must be equal, also with a constant. An operation of another family does
// nothing.
Status RunConcurrentLogic(const PixelOperationRecord& record);
