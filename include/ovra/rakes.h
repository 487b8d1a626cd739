/* Many paths over one region, each searched as by ovra/edge_tool.h, on all cores: parallel lines
 * over a rectangle, or spokes or arcs over an annulus. The first contour of the region counts.
 *
 * `process` is an EdgeProcessType, and NULL options are the defaults. `noProfile` leaves the
 * profiles out, which is faster; a rake for the first edge of either polarity then misses one whose
 * slope the region's side cuts off. Regions out of all proportion to the image are refused. Release
 * a result with ovraDispose; its lists without elements are NULL. */
#pragma once

#include "ovra/edge_tool.h"
#include "ovra/lines.h"

OVRA_BEGIN

/* In a turned rectangle, as before the turn. In a polygon its first corner is the top left one and
 * the second the top right one, wherever they lie. */
typedef enum RakeDirection_enum {
  OVRA_LEFT_TO_RIGHT = 0,
  OVRA_RIGHT_TO_LEFT = 1,
  OVRA_TOP_TO_BOTTOM = 2,
  OVRA_BOTTOM_TO_TOP = 3
} RakeDirection_enum;

typedef enum SpokeDirection_enum { OVRA_INWARDS = 0, OVRA_OUTWARDS = 1 } SpokeDirection_enum;

typedef enum ArcDirection_enum {
  OVRA_CLOCKWISE = 0,        /* from the end angle */
  OVRA_COUNTER_CLOCKWISE = 1 /* from the start angle */
} ArcDirection_enum;

typedef LineFloat SearchLine;

typedef struct SearchArc {
  PointFloat centre;
  double radius, startAngle, endAngle;
} SearchArc;

typedef struct LineSearchResult {
  SearchLine line; /* its ends are whole pixels, and may lie outside the image */
  PathEdgeList result;
} LineSearchResult;

typedef struct ArcSearchResult {
  SearchArc arc;
  PathEdgeList result;
} ArcSearchResult;

typedef struct RakeResult {
  EdgeInfo* firstEdges; /* the first record of each path that has one */
  uint32_t firstEdgeCount;
  EdgeInfo* lastEdges; /* the last ones; none for OVRA_PROCESS_FIRST */
  uint32_t lastEdgeCount;
  LineSearchResult* lineResults; /* all paths */
  uint32_t lineResultCount;
} RakeResult;

typedef struct ConcentricRakeResult {
  EdgeInfo* firstEdges;
  uint32_t firstEdgeCount;
  EdgeInfo* lastEdges;
  uint32_t lastEdgeCount;
  ArcSearchResult* arcResults;
  uint32_t arcResultCount;
} ConcentricRakeResult;

/* Lines `step` pixels apart over a plain or rotated rectangle, or a polygon of four corners, from
 * its top or left side up to and including the opposite one. */
OVRA_API RakeResult* ovraRake3(const GRImage_struct* image, const ROI_struct* roi,
                               uint32_t direction, uint32_t process, int32_t noProfile,
                               int32_t step, const EdgeOptions* options);
/* Radial lines `step` degrees apart, counter-clockwise from the start angle. On a full ring the
 * last may lie on the first. */
OVRA_API RakeResult* ovraSpoke3(const GRImage_struct* image, const ROI_struct* roi,
                                uint32_t direction, uint32_t process, int32_t noProfile,
                                int32_t step, const EdgeOptions* options);
/* Arcs `step` pixels apart, from the inner radius outwards. */
OVRA_API ConcentricRakeResult* ovraConcentricRake3(const GRImage_struct* image,
                                                   const ROI_struct* roi, uint32_t direction,
                                                   uint32_t process, int32_t noProfile,
                                                   int32_t step, const EdgeOptions* options);

/* The same three, always with profiles. */
OVRA_API RakeResult* ovraRake2(const GRImage_struct* image, const ROI_struct* roi,
                               uint32_t direction, uint32_t process, int32_t step,
                               const EdgeOptions* options);
OVRA_API RakeResult* ovraSpoke2(const GRImage_struct* image, const ROI_struct* roi,
                                uint32_t direction, uint32_t process, int32_t step,
                                const EdgeOptions* options);
OVRA_API ConcentricRakeResult* ovraConcentricRake2(const GRImage_struct* image,
                                                   const ROI_struct* roi, uint32_t direction,
                                                   uint32_t process, int32_t step,
                                                   const EdgeOptions* options);

OVRA_END
