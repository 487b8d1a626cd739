/* Pixel-wise average, minimum, maximum and comparisons by the rules of ovra/comparison.h. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* `operation` is limited to 0..7: 0 average, 1 minimum, 2 maximum, then 3 + a CompareRule_enum.
 * When `second` names no image, `constant` takes its place. */
OVRA_API void GW_Compare(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                         GW_GRImage_struct* destination, int32_t operation, float constant,
                         GW_Error_struct* error);

OVRA_END
