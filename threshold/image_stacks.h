// One image from a stack of U8, I16 or U16 images of one size. The destination has their type and
// may be one of them.
#pragma once

#include "frame/calls/image_lists.h"

enum class StackStatistic {
  kAverage,  // of at least 2 images, truncated toward zero
  kMedian,   // of at least 3; the upper of two middle values
};

// Whether so many images are enough.
Status CheckStackSize(StackStatistic statistic, int64_t count);

Status CombineImageStack(StackStatistic statistic, ImageList stack, GRImage_struct* destination);
