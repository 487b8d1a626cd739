// Brings I16 and U16 images into the 8 bits that the matchers work in. A source of another type
// changes nothing.
//
// There are two rules, and results depend on which one is used. By range, values are divided by a
// power of 2 that the bit depth tells, so two images of one depth mostly keep their relation, as a
// template and the image in which it is sought should. By percentiles, every image is stretched as
// its own values need it, so a weak contrast stays visible; edges are found in such a copy.
#pragma once

#include "platform/services/images/images.h"

// Values that span at most 255 and end at 255 or below are only limited, as are those of a bit
// depth below 8. Otherwise the depth is brought to 8: signed pixels then have half the contrast,
// and 0 becomes 128.
Status ConvertTo8BitByRange(const GRImage_struct* source, GRImage_struct* destination);

// Stretches the values over 0 to 255 and tells their range in `range`, if given. At either end one
// pixel in a thousand, and at most 50, do not count: hot and dead pixels, but no part. Values that
// fit 8 bits are only limited, and count as 255 wide.
Status ConvertTo8BitByPercentiles(const GRImage_struct* source, GRImage_struct* destination,
                                  int32_t* range = nullptr);
