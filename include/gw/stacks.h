/* Stacks of images for the graphical environment; ovra/stacks.h has the rules. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* `images` is an array of GW_GRImage_struct. The destination must name an image. */
OVRA_API void GW_ComputeAverageImage(GWHandle images, const GW_GRImage_struct* destination,
                                     GW_Error_struct* error);
OVRA_API void GW_ComputeMedianImage(GWHandle images, const GW_GRImage_struct* destination,
                                    GW_Error_struct* error);

OVRA_END
