/* Changing the pixel type, for the graphical environment; ovra/cast.h has the rules.
 * `lookup` is an array of floats. An empty one is none; pixels beyond it take its last entry. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraCast. */
OVRA_API void GW_CastImage(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                           uint32_t type, GWHandle lookup, int32_t shift, GW_Error_struct* error);

/* As ovraCast2. */
OVRA_API void GW_CastImage2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            uint32_t type, uint32_t mode, GWHandle lookup, int32_t shift,
                            GW_Error_struct* error);

OVRA_END
