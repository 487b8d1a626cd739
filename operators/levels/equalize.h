// New grey levels from a histogram: spread evenly, or like those of another histogram.
#pragma once

#include <array>
#include <span>

#include "operators/statistics/histogram.h"

// Spreads the values within `range` over 0..255 in a U8 image, and over the range of the pixels
// under the mask in any other; (0, 0) means all of that. Without a report, or with one that has no
// classes, the histogram is that of the whole source in 256 classes.
//
// Pixels below the range become 0, or the lowest level in a U16 image. Those above become the
// highest level, or the range's end in a float image. NaN and pixels outside the U8 mask are
// copied. `destination` may be the source or the mask.
Status EqualizeImpl(const GRImage_struct* source, const GRImage_struct* mask,
                    GRImage_struct* destination, const HistogramReport* report,
                    PixelValueRange range);

// Maps each level to the last level of the reference whose cumulative share lies below its own, or
// to 0. Classes beyond those given are empty.
std::array<int16_t, 256> BuildHistogramMatchingTable(std::span<const int32_t> histogram,
                                                     std::span<const int32_t> reference);
