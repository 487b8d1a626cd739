/* Tools that locate a part and gauge its features. A region that was drawn on a reference image
 * follows the part: it is moved from its place in the `reference` system to the same place in the
 * `measurement` system before it is searched, and the search turns and mirrors with it. A NULL
 * system is all zeros, so two leave it alone.
 *
 * The tools draw into the image's overlay, by default their result, and do not clear it: clear it
 * yourself, or switch `showResult` off, when an image is searched again and again. Where no circle
 * is found, the result drawn is a mark on the image's first pixel. Release the reports with
 * ovraDispose. */
#pragma once

#include "ovra/regions.h"
#include "ovra/straight_edges.h"

OVRA_BEGIN

/* NULL stands for {0, 0, 0, 0, 1, 0x00FF00, 0x0000FF, 0xFFFF00, 0xFF0000, ""} and the default edge
 * options. */
typedef struct FindEdgeOptions {
  uint32_t direction; /* of the rake, the spokes or the arcs (ovra/rakes.h) */
  uint32_t showSearchArea, showSearchLines, showEdgesFound, showResult;
  uint32_t searchAreaColor, searchLinesColor, searchEdgesColor, resultColor; /* 0xRRGGBB */
  const char* overlayGroupName;
  EdgeOptions edgeOptions;
} FindEdgeOptions;

typedef struct FindEdgeReport {
  StraightEdge_QBX* straightEdges;
  uint32_t numStraightEdges;
} FindEdgeReport;

/* As ovraStraightEdge2 and ovraStraightEdge3, in the moved region. */
OVRA_API FindEdgeReport* ovraFindEdge2(GRImage_struct* image, const ROI_struct* roi,
                                       const CoordinateSystem* reference,
                                       const CoordinateSystem* measurement,
                                       const FindEdgeOptions* options,
                                       const StraightEdgeOptions* lineOptions);
OVRA_API FindEdgeReport* ovraFindEdge3(GRImage_struct* image, const ROI_struct* roi,
                                       const CoordinateSystem* reference,
                                       const CoordinateSystem* measurement,
                                       const FindEdgeOptions* options,
                                       const StraightEdgeOptions* lineOptions);

/* NULL stands for {3, 3, OVRA_PROCESS_FIRST}. */
typedef struct EdgeFitOptions {
  /* Edges nearer than this support a shape. 1 copes best with a dirty rim: where a fifth of it was
   * ragged by 7 pixels, centres were 0.06 pixel off, and 0.5 at 3. But if the rim is out of round
   * by more than a pixel, 1 needs 30 edges: with 18, centres were up to 6 pixels off. */
  uint32_t maxPixelRadius;
  double stepSize;  /* degrees between spokes, or pixels between arcs; it loses its fraction */
  uint32_t process; /* EdgeProcessType; the first record of each path is fitted */
} EdgeFitOptions;

/* Shapes are fitted in the real world; without a calibration that is in pixels. */
typedef struct CircularEdgeResult {
  PointFloat center;
  double radius;
  PointFloat realCenter;
  double realRadius;
  double fitError; /* that of ovra/fits.h, divided by the number of edges found */
  double averageStrength, averageSNR; /* of the edges used; the ratio in dB */
} CircularEdgeResult;

typedef struct CircularEdgeReport {
  CircularEdgeResult result;
  uint32_t pointCount; /* the edges used; 0, with a result of zeros, when there is no circle */
} CircularEdgeReport;

/* Fits a circle to the edges on the spokes of an annulus, leaving outliers out. Blur makes small
 * circles measure small: a diameter of 18 pixels reads 0.1 to 0.3 less, and one of 50 up to 0.1. */
OVRA_API CircularEdgeReport* ovraFindCircularEdge2(GRImage_struct* image, const ROI_struct* roi,
                                                   const CoordinateSystem* reference,
                                                   const CoordinateSystem* measurement,
                                                   const FindEdgeOptions* options,
                                                   const EdgeFitOptions* fitOptions);

typedef struct ConcentricEdgeResult {
  PointFloat start, end; /* from the inside outwards */
  PointFloat realStart, realEnd;
  double angle;                /* in pixels: counter-clockwise on the screen, 0 to 360 degrees */
  double angleFromSearchStart; /* from where the arcs begin, in their direction */
  double fitError;             /* that of ovra/fits.h */
  double averageStrength, averageSNR;
} ConcentricEdgeResult;

typedef struct ConcentricEdgeReport {
  ConcentricEdgeResult result;
  uint32_t pointCount;
} ConcentricEdgeReport;

/* Fits a line to the edges on the arcs of an annulus, in the same way. */
OVRA_API ConcentricEdgeReport* ovraFindConcentricEdge2(GRImage_struct* image, const ROI_struct* roi,
                                                       const CoordinateSystem* reference,
                                                       const CoordinateSystem* measurement,
                                                       const FindEdgeOptions* options,
                                                       const EdgeFitOptions* fitOptions);

/* The directions of the primary and of the secondary search. The odd ones give the axis
 * orientation 1. */
typedef enum FindTransformMode_enum {
  OVRA_RIGHTWARDS_THEN_UP = 0,
  OVRA_RIGHTWARDS_THEN_DOWN = 1,
  OVRA_DOWN_THEN_RIGHTWARDS = 2,
  OVRA_DOWN_THEN_LEFTWARDS = 3,
  OVRA_LEFTWARDS_THEN_DOWN = 4,
  OVRA_LEFTWARDS_THEN_UP = 5,
  OVRA_UP_THEN_LEFTWARDS = 6,
  OVRA_UP_THEN_RIGHTWARDS = 7
} FindTransformMode_enum;

typedef struct FindTransformRectOptions {
  FindEdgeOptions primary; /* its `direction` is a FindTransformMode_enum */
  EdgeOptions secondaryEdgeOptions;
} FindTransformRectOptions;

typedef struct AxisReport {
  PointFloat origin;
  PointFloat primaryAxisEnd;   /* along the primary edge */
  PointFloat secondaryAxisEnd; /* along the system's x axis */
} AxisReport;

/* Measures a system from two straight edges, each searched in its region as it stands. The origin
 * is where they meet, and the x axis stands upright on the primary edge, in the direction of its
 * search. The angle is not wrapped: just below 0 it may read 359.
 *
 * To measure in this system, give ovraCalibrationSetAxisInfoByReferencePoints the origin, a pixel
 * some way towards `primaryAxisEnd` and one towards `secondaryAxisEnd`, in this order, as (0, 0),
 * (0, 1) and (1, 0). At 0.1 mm a pixel, a hole's coordinates then stay within 0.02 mm, and within
 * 0.2 behind a lens. Where the camera is not tilted, ovraCalibrationSetAxisInfo may get the system
 * itself, its angle negated if the orientation is 0, as by default. At a tilt of 17 degrees that
 * moves the coordinates by up to 0.7 mm among plates of 22 mm that are turned by up to 8 degrees.
 *
 * An `update` of 0, for the reference image, writes `reference` as well. The line options must ask
 * for one line; a fit mode is the most exact. An edge that is missing or parallel to the other is a
 * failure. `axes` may be NULL. */
OVRA_API int ovraFindTransformRects2(GRImage_struct* image, const ROI_struct* primaryRoi,
                                     const ROI_struct* secondaryRoi, uint32_t update,
                                     CoordinateSystem* reference, CoordinateSystem* measurement,
                                     const FindTransformRectOptions* options,
                                     const StraightEdgeOptions* primaryOptions,
                                     const StraightEdgeOptions* secondaryOptions, AxisReport* axes);
/* The same in one upright rectangle. The secondary edge is searched in what lies of it beyond the
 * primary edge, a tenth larger on each side and turned with that edge. Where the rectangle holds
 * the whole part, take OVRA_FIT_FIRST_EDGES: the default takes the strongest edges, so any of the
 * four corners. */
OVRA_API int ovraFindTransformRect2(GRImage_struct* image, const ROI_struct* roi, uint32_t update,
                                    CoordinateSystem* reference, CoordinateSystem* measurement,
                                    const FindEdgeOptions* options,
                                    const StraightEdgeOptions* lineOptions, AxisReport* axes);

typedef enum ReferenceMode_enum {
  OVRA_FROM_THREE_POINTS = 0, /* the origin is the foot of the third on the axis, truncated */
  OVRA_FROM_TWO_POINTS = 1    /* the origin is the first */
} ReferenceMode_enum;

/* The system whose x axis runs from the first point towards the second, at an angle within 180
 * degrees of 0. `axisOrientation` is 0 or 1. */
OVRA_API int ovraBuildCoordinateSystem(const Point_struct* points, uint32_t mode,
                                       uint32_t axisOrientation, CoordinateSystem* system);
/* Only its origin and angle; either may be NULL. */
OVRA_API int ovraCoordinateReference(const Point_struct* points, uint32_t mode,
                                     Point_struct* origin, float* angle);

OVRA_END
