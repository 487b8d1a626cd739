/* The first-generation rakes for the graphical environment; see ovra/rakes_v1.h.
 *
 * A selection or direction beyond its range means the nearest one, and a spacing of 0 or less is 1.
 * `firstEdges` and `lastEdges` receive PointFloat, but with OVRA_SELECT_FIRST_EDGE the second stays
 * as it was. `allEdges` receives arrays of PointFloat, `indices` and `radii` int32_t, and `lines`
 * SearchLine. */
#pragma once

#include "gw/path_edges.h"
#include "gw/regions.h"
#include "ovra/rakes_v1.h"

OVRA_BEGIN

OVRA_API void GW_Rake(const GW_GRImage_struct* image, const GW_ROI* roi,
                      const GW_EdgeParameters* parameters, const GW_SubpixelSettings* subpixel,
                      int32_t selection, int32_t direction, int32_t spacing, GWHandle firstEdges,
                      GWHandle lastEdges, GWHandle allEdges, GWHandle indices, GWHandle lines,
                      GW_Error_struct* error);
OVRA_API void GW_Spoke(const GW_GRImage_struct* image, const GW_ROI* roi,
                       const GW_EdgeParameters* parameters, const GW_SubpixelSettings* subpixel,
                       int32_t selection, int32_t direction, double spacing, GWHandle firstEdges,
                       GWHandle lastEdges, GWHandle allEdges, GWHandle indices, GWHandle lines,
                       GW_Error_struct* error);
OVRA_API void GW_ConcentricRake(const GW_GRImage_struct* image, const GW_ROI* roi,
                                const GW_EdgeParameters* parameters,
                                const GW_SubpixelSettings* subpixel, int32_t selection,
                                int32_t direction, int32_t spacing, GWHandle firstEdges,
                                GWHandle lastEdges, GWHandle allEdges, GWHandle indices,
                                GWHandle radii, GW_Error_struct* error);

OVRA_END
