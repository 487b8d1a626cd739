/* The first generation of ovra/rakes.h: the search of ovra/path_edges.h along many paths of whole
 * pixels in a grey image, on one core.
 *
 * Directions and regions are those of ovra/rakes.h, and `selection` is an EdgeSelection_enum. A
 * line is cut to the image; a line that misses it and an arc that leaves it are not searched. More
 * than 2^20 paths are refused. Release a report with ovraDispose; none of its lists is NULL. */
#pragma once

#include "ovra/path_edges.h"
#include "ovra/rakes.h"

OVRA_BEGIN

/* As EdgeOptions_v1, but width and spacing must be above 0 and the steepness 0 or more. NULL stands
 * for {40, 4, 2, 5, OVRA_LOCATE_QUADRATIC, 1}. */
typedef struct RakeOptions_v1 {
  int32_t contrast, width, steepness;
  int32_t spacing; /* pixels */
  int32_t interpolation, subpixelFactor;
} RakeOptions_v1;

typedef struct SpokeOptions_v1 {
  int32_t contrast, width, steepness;
  double spacing; /* degrees */
  int32_t interpolation, subpixelFactor;
} SpokeOptions_v1;

typedef struct EdgeLocationReport {
  PointFloat* edges;
  int32_t edgeCount;
} EdgeLocationReport;

/* All lists but the first have an element for each path with an edge. */
typedef struct RakeReport_v1 {
  SearchLine* lines; /* those that were searched, before they were cut */
  int32_t lineCount;
  PointFloat* firstEdges;
  int32_t firstEdgeCount;
  PointFloat* lastEdges; /* none for OVRA_SELECT_FIRST_EDGE */
  int32_t lastEdgeCount;
  EdgeLocationReport* allEdges;
  int32_t* pathsWithEdges; /* indices into the first list */
  int32_t pathsWithEdgesCount;
} RakeReport_v1;

typedef struct ArcInfo {
  Rect_struct boundingBox; /* of the whole circle: from the centre less the radius, two radii */
  double startAngle, endAngle;
} ArcInfo;

typedef struct ConcentricRakeReport_v1 {
  ArcInfo* arcs;
  int32_t arcCount;
  PointFloat* firstEdges;
  int32_t firstEdgeCount;
  PointFloat* lastEdges;
  int32_t lastEdgeCount;
  EdgeLocationReport* allEdges;
  int32_t* pathsWithEdges;
  int32_t pathsWithEdgesCount;
} ConcentricRakeReport_v1;

OVRA_API RakeReport_v1* ovraRake(const GRImage_struct* image, const ROI_struct* roi,
                                 uint32_t direction, uint32_t selection,
                                 const RakeOptions_v1* options);
/* Counter-clockwise from the start angle; the ends of the spokes lose their fractions. */
OVRA_API RakeReport_v1* ovraSpoke(const GRImage_struct* image, const ROI_struct* roi,
                                  uint32_t direction, uint32_t selection,
                                  const SpokeOptions_v1* options);
/* From the inner radius outwards, but never at a radius of 0. An arc of fewer than 5 pixels fails
 * the call. */
OVRA_API ConcentricRakeReport_v1* ovraConcentricRake(const GRImage_struct* image,
                                                     const ROI_struct* roi, uint32_t direction,
                                                     uint32_t selection,
                                                     const RakeOptions_v1* options);

OVRA_END
