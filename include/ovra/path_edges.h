/* The simple gauges: edges and widths along a path of whole pixels in a grey image, and the turn
 * between two images. Lists are released with ovraDispose; a list without elements is not NULL.
 * Count outputs may be NULL. */
#pragma once

#include "ovra/regions.h"

OVRA_BEGIN

typedef enum EdgeSelection_enum {
  OVRA_SELECT_FIRST_EDGE = 0,
  OVRA_SELECT_FIRST_AND_LAST_EDGE = 1, /* a single edge is reported twice */
  OVRA_SELECT_ALL_EDGES = 2
} EdgeSelection_enum;

/* The first two place an edge where the profile passes 90 % of the level of its brighter side. That
 * is not the middle of a blurred edge: bright objects measure too narrow, dark ones too wide. Only
 * the derivative peak is free of this bias. */
typedef enum EdgeLocation_enum {
  OVRA_LOCATE_QUADRATIC = 2,
  OVRA_LOCATE_CUBIC_SPLINE = 3,
  OVRA_LOCATE_DERIVATIVE_PEAK = 4
} EdgeLocation_enum;

/* An edge is where the means of two boxes of samples differ. {40, 4, 2, 4, 1} is a good start. */
typedef struct EdgeOptions_v1 {
  int32_t contrast;      /* the least difference of the means, 1 or more */
  int32_t width;         /* samples in each box; at least 1 is used */
  int32_t steepness;     /* samples between the boxes; at least 0 is used */
  int32_t interpolation; /* EdgeLocation_enum */
  /* For the 90 % level, 1 to 32768: it is sought in twice as many steps for each sample, or, with
   * 1, on the straight line between two samples. */
  int32_t subpixelFactor;
} EdgeOptions_v1;

typedef struct EdgeReport_v1 {
  float position; /* in samples from the first point of the path */
  /* The difference of the means: at its peak or, where all edges are sought, at the place where it
   * first reached the least contrast. */
  float contrast;
  int32_t polarity; /* 1 rising, -1 falling */
  float reserved;
  PointFloat point;
} EdgeReport_v1;

/* The edges along 5 or more pixels, all inside the image. A path whose ends are neighbours is
 * closed: it goes on over its first width + steepness points, which count towards the 5, and an
 * edge at the first one or two may come again at the end. */
OVRA_API EdgeReport_v1* ovraEdgeTool(const GRImage_struct* image, const Point_struct* points,
                                     int32_t count, const EdgeOptions_v1* options,
                                     int32_t* edgeCount);
/* The same with an EdgeSelection_enum. */
OVRA_API EdgeReport_v1* ovraEdgeTool2(const GRImage_struct* image, const Point_struct* points,
                                      int32_t count, uint32_t selection,
                                      const EdgeOptions_v1* options, int32_t* edgeCount);

typedef struct SimpleEdgeOptions {
  int32_t type; /* 0: the next two are grey levels; else percent of the range along the path */
  int32_t threshold;
  int32_t hysteresis; /* how far beyond the threshold the values must go */
  int32_t process;    /* EdgeSelection_enum; any other value is all edges */
  int32_t subpixel;   /* 0: the last pixel before the crossing; else where a parabola crosses */
} SimpleEdgeOptions;

/* Where the pixels of a path cross a threshold. The searches for the first and for the last edge
 * ignore the pixel at their end of the path. */
OVRA_API PointFloat* ovraSimpleEdge(const GRImage_struct* image, const Point_struct* points,
                                    int32_t count, const SimpleEdgeOptions* options,
                                    int32_t* edgeCount);

typedef enum CaliperPattern_enum {
  OVRA_PAIRS_LIKE_FIRST_EDGE = 0, /* the polarity of the path's first edge, then the opposite */
  OVRA_PAIRS_RISING_FALLING = 1,
  OVRA_PAIRS_FALLING_RISING = 2,
  OVRA_PAIRS_RISING_RISING = 3,
  OVRA_PAIRS_FALLING_FALLING = 4
} CaliperPattern_enum;

typedef struct CaliperOptions {
  int32_t pattern;             /* CaliperPattern_enum */
  float separation, deviation; /* pixels; both 0 accept any distance */
} CaliperOptions;

typedef struct CaliperReport {
  float firstContrast;
  PointFloat first;
  float secondContrast;
  PointFloat second;
  float distance;
  float score; /* 1000 at the separation, 500.5 at the deviation; 1000 for a deviation below 1 */
} CaliperReport;

/* All pairs of edges along 5 or more pixels that have the pattern and the distance, neighbours or
 * not: without a distance, 16 pins give 136 pairs. On a path that bends back, an edge's partners
 * end at the first that is too far away. The caliper always uses the 90 % level:
 * OVRA_LOCATE_DERIVATIVE_PEAK, and any value above it or below 0, means the cubic spline here. */
OVRA_API CaliperReport* ovraCaliperTool(const GRImage_struct* image, const Point_struct* points,
                                        int32_t count, const EdgeOptions_v1* edgeOptions,
                                        const CaliperOptions* options, int32_t* pairCount);

typedef enum LineGaugeMode_enum {
  OVRA_GAUGE_EDGE_TO_EDGE = 0,  /* from the first edge to the last */
  OVRA_GAUGE_EDGE_TO_POINT = 1, /* from the first edge to the end of the line */
  OVRA_GAUGE_POINT_TO_EDGE = 2, /* from the start of the line to the first edge */
  OVRA_GAUGE_POINT_TO_POINT = 3 /* the line itself; needs no options */
} LineGaugeMode_enum;

typedef struct PixelCoordinateSystem {
  Point_struct origin;
  float angle;
} PixelCoordinateSystem;

typedef struct LineGaugeTransform {
  PixelCoordinateSystem reference, measurement;
} LineGaugeTransform;

typedef struct LineGaugeTransform2 {
  CoordinateSystem reference, measurement;
} LineGaugeTransform2;

/* A length in pixels along the part of a line that lies in the image; 0 without enough edges, and
 * for a line that misses the image. With a transform, which may be NULL, the line is first carried
 * from the reference system to whole pixels of the measurement system. Unlike everywhere else, the
 * angles of these systems count clockwise on the screen: negate both angles of systems that come
 * from ovra/find.h. One line of whole pixels is read, so a width can be 0.3 pixel off, one of 2 or
 * 3 pixels by 3, and one of a single pixel by 6. The edge tools of the second generation, which
 * interpolate and average, do better. */
OVRA_API int ovraLineGaugeTool(const GRImage_struct* image, Point_struct start, Point_struct end,
                               uint32_t mode, const EdgeOptions_v1* options,
                               const LineGaugeTransform* transform, float* length);
OVRA_API int ovraLineGaugeTool2(const GRImage_struct* image, Point_struct start, Point_struct end,
                                uint32_t mode, const EdgeOptions_v1* options,
                                const LineGaugeTransform2* transform, float* length);

/* By how many degrees, from 0 to below 360, the second image is turned counter-clockwise against
 * the first. Compares the pixels on a circle about each centre; both must lie inside their images.
 * The precision is 1 or more and loses its fraction. The angle comes in steps of
 * 360 / (360 / precision + 1) degrees, so a precision of 1 gives 361 steps. */
OVRA_API int ovraDetectRotation(const GRImage_struct* first, const GRImage_struct* second,
                                PointFloat firstCentre, PointFloat secondCentre, int32_t radius,
                                float precision, double* degrees);

OVRA_END
