// Brings 16-bit images into the 8 bits that the matchers work in, whatever a few pixels do.
#pragma once

#include "platform/services/images/images.h"

// Stretches the values of an I16 or U16 source over 0 to 255 and tells their range in `range`, if
// given. At either end one pixel in a thousand, and at most 50, do not count: hot and dead pixels,
// but no part. Values that fit 8 bits are only limited, and count as 255 wide. A source of another
// type changes nothing.
Status ConvertTo8BitByPercentiles(const GRImage_struct* source, GRImage_struct* destination,
                                  int32_t* range = nullptr);
