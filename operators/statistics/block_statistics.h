// Statistics of the blocks of a grid over a grey image.
#pragma once

#include "frame/objects/typed_array.h"
#include "ovra/statistics.h"
#include "platform/services/images/images.h"

// One report for each block, row after row; the last column and row hold what is left of the image.
// Without `findExtremes`, minimum and maximum are 0.
Status BlockStatisticsImpl(const GRImage_struct* image, BlockSize size, bool findExtremes,
                           TypedArray1D<BlockStatisticReport_struct>& reports, int32_t* columns,
                           int32_t* rows);
