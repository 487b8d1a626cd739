/* Straight edges for the graphical environment; ovra/straight_edges.h describes them. `usedEdges`
 * holds an array of EdgeInfo for each of the `straightEdges`, and `searchLines` is an array of
 * GW_SearchLineReport. A failed search or a bad mode empties all three; other refused line options
 * leave them alone. */
#pragma once

#include "gw/rakes.h"
#include "ovra/straight_edges.h"

OVRA_BEGIN

/* The elements of `straightEdges`: StraightEdge_QBX without its edges. */
typedef struct StraightEdge {
  PointFloat start, end, realStart, realEnd;
  double angle, realAngle, score, fitError, averageSNR;
  uint32_t conversionOk;
} StraightEdge;

/* As ovraStraightEdge, but scores are grey levels, and no noise is measured. So a `maxScore` of
 * 1000 leaves out the stronger edges of deep images. */
OVRA_API void GW_StraightEdge(const GW_GRImage_struct* image, const GW_ROI* roi,
                              const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                              uint32_t direction, GWHandle straightEdges, GWHandle usedEdges,
                              GWHandle searchLines, GW_Error_struct* error);
/* As ovraStraightEdge, ovraStraightEdge2 and ovraStraightEdge3. */
OVRA_API void GW_StraightEdge2(const GW_GRImage_struct* image, const GW_ROI* roi,
                               const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                               uint32_t direction, GWHandle straightEdges, GWHandle usedEdges,
                               GWHandle searchLines, GW_Error_struct* error);
OVRA_API void GW_StraightEdge3(const GW_GRImage_struct* image, const GW_ROI* roi,
                               const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                               uint32_t direction, uint32_t noProfile, GWHandle straightEdges,
                               GWHandle usedEdges, GWHandle searchLines, GW_Error_struct* error);
OVRA_API void GW_StraightEdge4(const GW_GRImage_struct* image, const GW_ROI* roi,
                               const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                               uint32_t direction, uint32_t noProfile, GWHandle straightEdges,
                               GWHandle usedEdges, GWHandle searchLines, GW_Error_struct* error);

OVRA_END
