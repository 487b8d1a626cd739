#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* Checks that both images exist and can be read. It computes nothing. */
OVRA_API void Priv_GW_MatchFeatures(const GW_GRImage_struct* image1,
                                    const GW_GRImage_struct* image2, const void* unused,
                                    GW_Error_struct* error);

OVRA_END
