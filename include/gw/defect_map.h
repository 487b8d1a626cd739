/* Defect maps for the graphical environment; ovra/defect_map.h has the rules. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraCalculateDefectMap, with an array of GW_GRImage_struct that all name images. */
OVRA_API void GW_ScoreMapCalculator(const GW_GRImage_struct* image, int32_t windowSize,
                                    GWHandle defectMaps, GW_Error_struct* error);

OVRA_END
