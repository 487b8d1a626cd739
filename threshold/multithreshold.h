#pragma once

#include <span>

#include "operators/pixelwise/threshold.h"

// ThresholdImpl for several ranges, of which the last one that holds a pixel decides. NaN pixels
// become 0. Without any range the pixels are copied.
Status MultithresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                          std::span<const ThresholdRange> ranges);
