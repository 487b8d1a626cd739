/* The edges of a U8 image as curves: chains of neighbouring pixels.
 *
 * Seeds are looked for on a grid of rows and columns, and the edge through each is followed both
 * ways; an edge that crosses no line of the grid is not found. Nor is any followed into the outer 4
 * pixels of the image (3 with OVRA_CURVE_FILTER_FINE). A second, shorter curve can run close beside
 * a level or upright edge: half of all upright rectangles have one, and one in ten with
 * OVRA_CURVE_FILTER_CONTOUR. */
#pragma once

#include "ovra/types.h"

typedef enum CurveExtractionMode_enum {
  OVRA_CURVES_EDGE = 0, /* follows the ridge of the gradient */
  OVRA_CURVES_BAND = 1  /* first walks round the band of strong gradient, then follows the ridge
                           within 2 pixels of that path; for uniform regions */
} CurveExtractionMode_enum;

typedef enum CurveFilterSize_enum {
  OVRA_CURVE_FILTER_FINE = 0,   /* 3 x 3, for sharp and narrow edges */
  OVRA_CURVE_FILTER_NORMAL = 1, /* differences over 4 pixels; a level edge of a drawn or thresholded
                                   image breaks up or is missed, which the other two find whole */
  OVRA_CURVE_FILTER_CONTOUR = 2 /* 3 x 5, smoother; prefers going straight */
} CurveFilterSize_enum;

/* Only NULL options stand for the defaults; in a record set every field. */
typedef struct CurveOptions {
  int32_t mode;          /* CurveExtractionMode_enum; default 0 */
  int32_t edgeThreshold; /* contrast in grey levels that a seed needs, 1 to 65535; an edge is then
                            followed down to about half of it; default 75 */
  int32_t filterSize;    /* CurveFilterSize_enum; default 1 */
  int32_t minimumLength; /* in points, 0 or more; default 25 */
  int32_t rowStep;       /* distance of the seed rows, 1 to 255; default 15 */
  int32_t columnStep;    /* the same for columns */
  int32_t maximumEndGap; /* ends this near make a curve closed, 0 to 32767 pixels; default 10 */
  int32_t closedOnly;    /* default 0 */
  int32_t subpixel;      /* moves each point across the edge by up to a pixel; default 0 */
} CurveOptions;

typedef struct ExtractedCurve_struct {
  PointFloat* points; /* a trace that came back to its start ends with a copy of its first point */
  uint32_t pointCount;
  int32_t closed;
  double length; /* in pixels, over every 4th to 8th point */
  /* The length of the gradient from the pixels 2 to either side: an edge's contrast, roughly. */
  double minimumEdgeStrength, maximumEdgeStrength, meanEdgeStrength;
} ExtractedCurve_struct;

OVRA_BEGIN

/* `roi` is NULL, empty or one contour. No curve is no failure, and an image below 9 x 9 has none.
 * `count` may be NULL. One ovraDispose releases the list with all its points. */
OVRA_API ExtractedCurve_struct* ovraExtractCurves(const GRImage_struct* image,
                                                  const ROI_struct* roi,
                                                  const CurveOptions* options, uint32_t* count);

OVRA_END
