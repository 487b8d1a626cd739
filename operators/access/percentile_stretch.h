// Brings 16-bit images into the 8 bits that the matchers work in, whatever a few pixels do.
#pragma once

#include "platform/services/images/images.h"

struct RobustRange {
  int32_t low, high;
};

// The 5th and 95th percentile of a centred grid of 50 x 50 pixels of an integer image; on a smaller
// image the outer pixels are repeated. Zeros without pixels. Throws kTypeNotSupported.
RobustRange GetRobustImageRange(const GRImage_struct* image);

// Stretches that range of an I16 or U16 source over 0 to 255 and tells its width in `range`, if
// given. A range that fits 8 bits is only limited, and counts as 255 wide. A source of another
// type changes nothing.
Status ConvertTo8BitByPercentiles(const GRImage_struct* source, GRImage_struct* destination,
                                  int32_t* range = nullptr);
