/* The tools of ovra/find.h for the graphical environment. */
#pragma once

#include "gw/straight_edges.h"
#include "ovra/find.h"

/* Locates straight, circular and concentric edges in an image, and coordinate systems built from
   edges or from given points. The searches share one pattern: a region and a pair of coordinate
   systems place the search, an options record sets how edges are detected and what is drawn, and
   the results go to the caller's outputs. The two GW_FindCoordSys functions take the pair writable
   and the edge finders take it const, so a system found by one call can place the searches of
   later ones. */
OVRA_BEGIN

typedef struct GW_FindEdgeOptions {
  uint32_t direction;
  /* These switches go with the colours on the next line in the same order, so `showEdgesFound`
     belongs to `searchEdgesColor`. Drawing is a reason why the finders take the image without
     const. */
  uint32_t showSearchArea, showSearchLines, showEdgesFound, showResult;
  uint32_t searchAreaColor, searchLinesColor, searchEdgesColor, resultColor;
  /* Copying the record copies only the handle, so both copies then name the same string. */
  GWHandle overlayGroupName; /* string */
  EdgeOptions edgeOptions;
} GW_FindEdgeOptions;

/* Edge settings occur twice, in `primary.edgeOptions` and in `secondaryEdgeOptions`, and both need
   filling. The direction, switches, colours and group name exist once, within `primary`. */
typedef struct GW_FindTransformRectOptions {
  GW_FindEdgeOptions primary;
  EdgeOptions secondaryEdgeOptions;
} GW_FindTransformRectOptions;

/* From the origin to the end of an axis. */
typedef LineFloat AxisSegment;

/* As ovraFindEdge2 and ovraFindEdge3; `straightEdges` is an array of StraightEdge. */
OVRA_API void GW_FindEdge(GW_GRImage_struct* image, const GW_ROI* roi,
                          const CoordinateSystem* reference, const CoordinateSystem* measurement,
                          const GW_FindEdgeOptions* options, const StraightEdgeOptions* lineOptions,
                          GWHandle straightEdges, GW_Error_struct* error);
/* Its parameter list equals that of GW_FindEdge, so the compiler will not notice when one is
   called for the other. */
OVRA_API void GW_FindEdge2(GW_GRImage_struct* image, const GW_ROI* roi,
                           const CoordinateSystem* reference, const CoordinateSystem* measurement,
                           const GW_FindEdgeOptions* options,
                           const StraightEdgeOptions* lineOptions, GWHandle straightEdges,
                           GW_Error_struct* error);

/* As ovraFindCircularEdge2 and ovraFindConcentricEdge2; GW_FindCircularEdge2 takes fractions of a
 * degree. With a `pointCount` of 0, `result` keeps what it held, and that is drawn. */
OVRA_API void GW_FindCircularEdge(GW_GRImage_struct* image, const GW_ROI* roi,
                                  const CoordinateSystem* reference,
                                  const CoordinateSystem* measurement,
                                  const GW_FindEdgeOptions* options, uint32_t maxPixelRadius,
                                  uint32_t* pointCount, int32_t step, uint32_t process,
                                  CircularEdgeResult* result, GW_Error_struct* error);
/* The type of `step` is the difference in the parameters. A step of 0.5 arrives here whole, while
   C would convert it to 0 on the way into GW_FindCircularEdge. */
OVRA_API void GW_FindCircularEdge2(GW_GRImage_struct* image, const GW_ROI* roi,
                                   const CoordinateSystem* reference,
                                   const CoordinateSystem* measurement,
                                   const GW_FindEdgeOptions* options, uint32_t maxPixelRadius,
                                   uint32_t* pointCount, double step, uint32_t process,
                                   CircularEdgeResult* result, GW_Error_struct* error);
/* `step` is unsigned here, unlike in the circular finders: a -1 would arrive as 4294967295. */
OVRA_API void GW_FindConcentricEdge(GW_GRImage_struct* image, const GW_ROI* roi,
                                    const CoordinateSystem* reference,
                                    const CoordinateSystem* measurement,
                                    const GW_FindEdgeOptions* options, uint32_t maxPixelRadius,
                                    uint32_t* pointCount, uint32_t step, uint32_t process,
                                    ConcentricEdgeResult* result, GW_Error_struct* error);

/* As ovraFindTransformRect2 and ovraFindTransformRects2. */
OVRA_API void GW_FindCoordSysRect(GW_GRImage_struct* image, const GW_ROI* roi, uint32_t update,
                                  CoordinateSystem* reference, CoordinateSystem* measurement,
                                  const GW_FindTransformRectOptions* options,
                                  const StraightEdgeOptions* lineOptions, AxisSegment* primaryAxis,
                                  AxisSegment* secondaryAxis, GW_Error_struct* error);
/* Each axis has its own region and its own line options, where GW_FindCoordSysRect has one of each
   for both. The edge settings still come in a single record, with its primary and secondary part. */
OVRA_API void GW_FindCoordSys2Rects(GW_GRImage_struct* image, const GW_ROI* primaryRoi,
                                    const GW_ROI* secondaryRoi, uint32_t update,
                                    CoordinateSystem* reference, CoordinateSystem* measurement,
                                    const GW_FindTransformRectOptions* options,
                                    const StraightEdgeOptions* primaryOptions,
                                    const StraightEdgeOptions* secondaryOptions,
                                    AxisSegment* primaryAxis, AxisSegment* secondaryAxis,
                                    GW_Error_struct* error);

/* As ovraBuildCoordinateSystem, from an array of two, or three or more, Point_struct. The
 * orientation is not checked. */
OVRA_API void GW_BuildCoordSysFromPoints(GWHandle points, uint32_t axisOrientation,
                                         CoordinateSystem* system, GW_Error_struct* error);

OVRA_END
