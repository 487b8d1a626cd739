// Scans over grey images: the range of the pixel values, and whether all are 0.
#pragma once

#include "operators/pixelwise/pixel_operation.h"

// NaN pixels do not count. When no pixel counts, the minimum lies above the maximum: (255, 0) for
// U8, (2^31, -2^31) for 16-bit images and (FLT_MAX, -FLT_MAX) for float.
struct PixelValueRange {
  float minimum, maximum;
};

// Scans the record's first operand, under its mask if it has one.
Status FindPixelValueRange(const PixelOperationRecord& record, PixelValueRange* range);

// The same for an image, under a mask at its offset if there is one. Throws.
PixelValueRange PixelValueRangeOf(const GRImage_struct* image,
                                  const GRImage_struct* mask = nullptr);

// What a contrast operator may fill: all of U8, and the range of the record's pixels in any other
// type; (0, 0) when none counts. Throws.
PixelValueRange OutputRangeOf(const PixelOperationRecord& record);

// `*isEmpty` becomes 1 when every pixel equals 0 (as -0.0 does, and NaN does not), else 0.
Status IsImageEmptyImpl(const GRImage_struct* image, int32_t* isEmpty);
