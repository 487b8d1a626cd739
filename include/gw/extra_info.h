/* What an image carries beside its pixels. Lists of kinds are arrays of uint32_t: kind k stands for
 * bit k - 1 of LumenoInfoKind_enum, and 0 for all of them. */
#pragma once

#include "gw/types.h"
#include "ovra/extra_info.h"

OVRA_BEGIN

/* `present` gets a uint32_t, 0 or 1, for each kind. */
OVRA_API void GW_IsLumenoInfoPresent2(const GW_GRImage_struct* image, GWHandle kinds,
                                      GWHandle present, GW_Error_struct* error);
OVRA_API void GW_RemoveLumenoInfo2(GW_GRImage_struct* image, GWHandle kinds,
                                   GW_Error_struct* error);
/* As ovraCopyLumenoInfo. */
OVRA_API void GW_CopyLumenoInfo(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                GWHandle changedKinds, GW_Error_struct* error);

OVRA_END
