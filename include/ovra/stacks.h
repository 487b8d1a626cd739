/* One image from a stack of them, pixel by pixel: less noise, or a scene without what passed by.
 *
 * The images are all U8, all I16 or all U16, and of one size. The destination has their type and
 * takes their size, with the calibration and the bit depth of the first; it may be one of them. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* The mean of at least 2 images, truncated toward zero. */
OVRA_API int ovraComputeAverageImage(GRImage_struct* const* images, int32_t count,
                                     GRImage_struct* destination);

/* The median of at least 3 images; of an even number, the upper of the two middle values. */
OVRA_API int ovraComputeMedianImage(GRImage_struct* const* images, int32_t count,
                                    GRImage_struct* destination);

OVRA_END
