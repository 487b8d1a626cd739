/* The features that feature-based geometric matching makes of curves.
 *
 * Lengths are pixels. Rotations are degrees in [0, 360), counter-clockwise on the screen. */
#pragma once

#include "ovra/types.h"

typedef enum FeatureReportType_enum {
  OVRA_FEATURE_NONE = 0,
  OVRA_FEATURE_CIRCLE = 1,
  OVRA_FEATURE_ELLIPSE = 2,
  OVRA_FEATURE_ARC = 3,
  OVRA_FEATURE_RECTANGLE = 4,
  OVRA_FEATURE_LEG = 5,
  OVRA_FEATURE_CORNER = 6,
  OVRA_FEATURE_PARALLEL_LINES = 7,
  OVRA_FEATURE_PAIR_OF_PARALLEL_LINES = 8,
  OVRA_FEATURE_LINE = 9,
  OVRA_FEATURE_CLOSED_CURVE = 10
} FeatureReportType_enum;

typedef struct CircleReportData {
  PointFloat centre;
  double radius;
} CircleReportData;

typedef struct EllipseReportData {
  PointFloat centre;
  double rotation; /* of the major axis */
  double semiMinor, semiMajor;
} EllipseReportData;

typedef struct ArcReportData {
  PointFloat centre;
  double radius;
  double startAngle, endAngle; /* the arc runs clockwise from the first to the second */
} ArcReportData;

typedef struct RectangleReportData {
  PointFloat centre, corners[4];
  double rotation, longSide, shortSide;
} RectangleReportData;

/* The end of a bar: two parallel sides and the edge that joins them. */
typedef struct LegReportData {
  PointFloat position, points[4]; /* far end, the two corners, far end */
  double rotation, length, width;
} LegReportData;

typedef struct CornerReportData {
  PointFloat position;
  double rotation;      /* of the bisector */
  double enclosedAngle; /* degrees */
  int32_t isVirtual;    /* the two sides meet only when they are drawn on */
} CornerReportData;

typedef struct ParallelLinesReportData {
  PointFloat firstStart, firstEnd, secondStart, secondEnd;
  double rotation, distance;
} ParallelLinesReportData;

typedef struct PairOfParallelLinesReportData {
  ParallelLinesReportData first, second;
  double rotation, distance;
} PairOfParallelLinesReportData;

typedef struct LineReportData {
  PointFloat start, end;
  double length, rotation;
} LineReportData;

typedef struct ClosedCurveReportData {
  PointFloat position;
  double length;
} ClosedCurveReportData;

typedef struct QBX_FeatureData {
  int32_t type;              /* FeatureReportType_enum */
  PointFloat* contourPoints; /* of a closed curve, else NULL */
  int32_t contourPointCount;
  void* feature; /* the record of that type above; NULL for OVRA_FEATURE_NONE */
} QBX_FeatureData;
