/* The functions of ovra/quantify.h for the graphical environment. */
#pragma once

#include "gw/types.h"
#include "ovra/quantify.h"

OVRA_BEGIN

OVRA_API void GW_Centroid(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                          PointFloat* centre, GW_Error_struct* error);

/* `labels` is optional; `regions` is an array of the same records as `global`. */
OVRA_API void GW_Quantify(const GW_GRImage_struct* image, const GW_GRImage_struct* labels,
                          RegionStatistics_struct* global, GWHandle regions,
                          GW_Error_struct* error);
OVRA_API void GW_Quantify_v2(const GW_GRImage_struct* image, const GW_GRImage_struct* labels,
                             RegionStatistics2_struct* global, GWHandle regions,
                             GW_Error_struct* error);

OVRA_END
