/* Thresholds for the graphical environment; ovra/threshold.h has the rules. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraThreshold: pixels outside the range become 0, those inside newValue or stay. */
OVRA_API void GW_Threshold(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                           const GW_FloatRange* range, float newValue, uint8_t useNewValue,
                           GW_Error_struct* error);

OVRA_END
