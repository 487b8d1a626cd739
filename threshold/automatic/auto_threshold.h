// One threshold for a whole U8, I16 or U16 image, found in its histogram. `method` is an
// AutoThresholdMethod_enum and `objectType` a ThresholdObjectType_enum.
#pragma once

#include "operators/statistics/pixel_range.h"
#include "ovra/threshold.h"

// Bright objects reach from `*threshold` up and dark ones up to it. Only the pixels under the U8
// mask count, if there is one; if no pixel does, the threshold is 0.
Status AutoThresholdImpl(const GRImage_struct* source, const GRImage_struct* mask, uint32_t method,
                         uint32_t objectType, int32_t* threshold);

// Objects within the region, which may be null or empty for the whole image, become `newValue` and
// all else 0. `bounds` limits the threshold, and comes back as the range of the objects.
Status AutoBThresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                          uint32_t method, uint32_t objectType, float newValue,
                          PixelValueRange& bounds, const ROI_struct* roi);

inline constexpr PixelValueRange kWidestThresholdBounds{-32768, 65535};

// The levels of the type, or of the recorded bit depth if no pixel lies beyond it.
int ThresholdLevelCount(const GRImage_struct* image);
