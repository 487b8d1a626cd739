/* Edges along a path for the graphical environment; ovra/edge_tool.h describes the search. `edges`
 * is an array of EdgeInfo, `profile` one of double. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/edge_tool.h"

OVRA_BEGIN

/* As ovraEdgeTool4. With `noProfile`, `profile` is left alone. `conversionOk` may be NULL. */
OVRA_API void GW_EdgeTool_v5(const GW_GRImage_struct* image, const GW_ROI* roi,
                             const EdgeOptions* options, uint32_t process, int32_t reverse,
                             int32_t noProfile, GWHandle edges, uint32_t* conversionOk,
                             GWHandle profile, GW_Error_struct* error);
OVRA_API void GW_EdgeTool_v4(const GW_GRImage_struct* image, const GW_ROI* roi,
                             const EdgeOptions* options, uint32_t process, int32_t reverse,
                             GWHandle edges, uint32_t* conversionOk, GWHandle profile,
                             GW_Error_struct* error);
OVRA_API void GW_EdgeTool_v3(const GW_GRImage_struct* image, const GW_ROI* roi,
                             const EdgeOptions* options, uint32_t process, GWHandle edges,
                             uint32_t* conversionOk, GWHandle profile, GW_Error_struct* error);

OVRA_END
