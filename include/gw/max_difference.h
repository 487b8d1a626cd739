/* How far, and where, two images differ. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* `a` and `b` have one type and size. `maxima` gets the largest absolute difference of each
 * channel: grey; real, imaginary; red, green, blue, alpha; or hue, saturation, lightness, alpha.
 * The rest of it is 0, and `*identical` is 1 when all are. Two NaNs are equal; a NaN and a number
 * are infinitely far apart. `visualization`, a U8 image, gets each pixel's sum of differences,
 * rounded and limited to 255; `*count` is the number of its pixels that are not 0. */
OVRA_API void GW_MaxDifferencePlusVisualization(const GW_GRImage_struct* a,
                                                const GW_GRImage_struct* b,
                                                GW_GRImage_struct* visualization,
                                                uint8_t* identical, double maxima[4],
                                                uint32_t* count, GW_Error_struct* error);

OVRA_END
