/* The steps of contour extraction, for the tools that show and test them. */
#pragma once

#include "gw/contours.h"

typedef struct GW_CurveDetail {
  GWHandle points;     /* of PointDouble */
  double sideDistance; /* the least, from the starting side */
  double length;
  double strength; /* the mean; 0 for a cut-off or joined curve unless the strongest was chosen */
  uint32_t closed;
  double startAngle, endAngle;              /* of the two directions */
  int32_t startGradient, endGradient;       /* degrees; not written on the outermost pixels */
  PointDouble startDirection, endDirection; /* outwards, over 20 points */
} GW_CurveDetail;

typedef struct ConnectionScore {
  uint32_t firstCurve, secondCurve;
  uint32_t endPairing; /* bit 1: the first curve's last point; bit 0: the second curve's */
  double cost;         /* 2147483647 when the ends may not be joined */
  double preference;   /* 0, the best, to 10 among the choices at that end; -1 if none of them */
  double measures[4];  /* by ConnectionMeasure_enum; -1 when not measured */
} ConnectionScore;

OVRA_BEGIN

/* As GW_ExtractContour; `details` gets a GW_CurveDetail for each curve: at `level` 0 or below as
 * traced, at 1 with overlaps removed and cut at junctions, above that as joined. With `filter`,
 * only the curves nearest to the PointDouble of `selectionPoints` take part. `scores` is left
 * alone. */
OVRA_API void GW_ExtractContourDetails(GW_GRImage_struct* image, GW_GRImage_struct* contourImage,
                                       const GW_ROI* roi, uint32_t direction, uint32_t selection,
                                       const CurveParameters* parameters, GWHandle constraints,
                                       GWHandle scores, GWHandle details, int32_t level,
                                       int32_t filter, GWHandle selectionPoints,
                                       GW_Error_struct* error);

/* Joins and selects among the caller's `curves`, of which `points` and `closed` are read;
 * coordinates are below 2^24. `scores` gets a ConnectionScore for every pair of ends, and `chosen`
 * an index into `detailsAfter`. */
OVRA_API void SelfTest_InputAndProcessCurves(GW_GRImage_struct* image, const GW_ROI* roi,
                                             uint32_t direction, uint32_t selection,
                                             const CurveParameters* parameters,
                                             GWHandle constraints, GWHandle curves, GWHandle scores,
                                             GWHandle detailsBefore, GWHandle detailsAfter,
                                             uint32_t* chosen, GW_Error_struct* error);

/* With `curveIndex` 0 paints the curves before joining into the U8 `labels`, numbered from 1; with
 * a later index n gives the points of the curve numbered n + 1. `useDestination` must be 0.
 * Attaches nothing. */
OVRA_API void SelfTest_TraceContours(GW_GRImage_struct* image, GW_GRImage_struct* labels,
                                     const GW_ROI* roi, uint32_t direction,
                                     const CurveParameters* parameters, int32_t unused,
                                     GWHandle constraints, int32_t curveIndex, GWHandle points,
                                     uint32_t useDestination, GW_Error_struct* error);

/* Paints each search line into the U8 `labels`, falling from 255. */
OVRA_API void SelfTest_TraceSeedPoints(GW_GRImage_struct* image, GW_GRImage_struct* labels,
                                       const GW_ROI* roi, uint32_t direction,
                                       const CurveParameters* parameters, GW_Error_struct* error);

OVRA_END
