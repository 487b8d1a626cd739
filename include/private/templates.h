/* What the template editors read back from a learnt image. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* The mask and the origin offset with which a golden template was learnt. */
OVRA_API void Priv_GetInspectionInfo(GW_GRImage_struct* golden, GW_GRImage_struct* mask,
                                     PointFloat* originOffset, GW_Error_struct* error);

/* As GW_GetTemplateMask. */
OVRA_API void Priv_GW_GetTemplateMask(const GW_GRImage_struct* templateImage,
                                      GW_GRImage_struct* mask, GW_Error_struct* error);

OVRA_END
