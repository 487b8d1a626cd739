// Pixel-wise arithmetic on grey and RGB images; ovra/arithmetic.h gives the pixel rules.
#pragma once

#include "operators/pixelwise/pixel_operation.h"

// Images as for CombineImages. Quotients are truncated.
Status ImageArithmeticImpl(const GRImage_struct* first, const GRImage_struct* second,
                           GRImage_struct* destination, double constant, PixelOperation operation,
                           bool allowPromotion = false);

// The same with a RoundingMode_enum for quotients.
Status DivideImpl(const GRImage_struct* first, const GRImage_struct* second,
                  GRImage_struct* destination, double constant, PixelOperation operation,
                  bool allowPromotion, uint32_t rounding);

// An operation that is not arithmetic does nothing.
Status RunArithmeticOperation(const PixelOperationRecord& record);
