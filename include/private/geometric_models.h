/* The insides of geometric templates, for the tools that show and edit them.
 *
 * Angles are radians, clockwise on the screen. A polar vector is two doubles, length and angle.
 * Handles hold PointDouble unless it says otherwise. `contour` counts in the model's contours. */
#pragma once

#include "gw/feature_match.h"

typedef struct GW_CornerModel {
  GWHandle armPoints; /* start of the first arm, location, end of the second */
  GWHandle arms;      /* two polar vectors */
  uint32_t cornerType;
  double orientation, openingAngle, strength;
  int32_t contour, vertex; /* the second counts in the contour's points; -1 for a virtual corner */
  GWHandle armEnds;
} GW_CornerModel;

typedef struct GW_LineModel {
  GWHandle ends; /* of its piece of the contour */
  PointDouble location;
  double orientation;
  PointDouble start, end, middle; /* these and the direction are fitted */
  double direction, strength;
  int32_t contour;
} GW_LineModel;

typedef struct GW_CircleModel {
  PointDouble location;
  double semiMinor, semiMajor;
  uint32_t isEllipse;
  double strength;
  int32_t contour;
} GW_CircleModel;

typedef struct GW_ParallelLinesModel {
  GWHandle ends, segments; /* four points, and two polar vectors */
  PointDouble location;
  double distance, orientation;
  uint32_t overlaps;
  double overlapRatio, strength;
  int32_t firstContour, secondContour;
} GW_ParallelLinesModel;

typedef struct GW_PairOfParallelLinesModel {
  int32_t first, second; /* among the parallel lines */
  PointDouble location;
  double distance, orientation, strength;
} GW_PairOfParallelLinesModel;

typedef struct GW_RectangleModel {
  GWHandle corners;
  PointDouble location;
  double shortSide, longSide, orientation, strength;
} GW_RectangleModel;

typedef struct GW_LegModel {
  GWHandle points;
  PointDouble location;
  double width, length, direction, strength;
  int32_t reserved;
} GW_LegModel;

typedef struct GW_ArcModel {
  PointDouble location;
  double startAngle, endAngle, radius, length, strength;
  int32_t contour;
} GW_ArcModel;

typedef struct GW_ClosedCurveModel {
  GWHandle samples; /* 50 about their own mean, near the location, and divided by the norm */
  PointDouble location;
  double norm, length, strength;
  uint32_t symmetryOrder;
  int32_t contour;
} GW_ClosedCurveModel;

/* Arrays of GW_CurveData and of the records above. */
typedef struct GW_TemplateModelData {
  GWHandle contours, corners, lines, circles, parallelLines, pairs, rectangles, legs, arcs;
  GWHandle closedCurves;
} GW_TemplateModelData;

typedef struct FeatureRelationRecord {
  int32_t relatedFeature;
  double distance, direction; /* to lines and parallel lines, of the perpendicular */
  uint64_t reserved;
  uint32_t nested; /* of two circles or arcs, one lies in the other */
  int32_t firstInside;
  /* Of the ends of lines and parallel lines; each pair is in order on its own. */
  double nearEndDistance, farEndDistance, endDirection1, endDirection2;
} FeatureRelationRecord;

/* `kind` is 1 for a corner, 2 line, 3 circle, 4 arc, 5 parallel lines, 6 a pair of those,
 * 7 rectangle, 8 leg and 9 closed curve. */
typedef struct TemplateFeatureRecord {
  GWHandle relations; /* FeatureRelationRecord; none unless a search can start here */
  int32_t kind;
  uint32_t cornerType;
  double strength;
  int32_t index;          /* in the array of its kind */
  GWHandle extentVectors; /* polar, to the template's four corners */
} TemplateFeatureRecord;

OVRA_BEGIN

/* Learns with the default options, and leaves the image as it is. `features` gets a
 * TemplateFeatureRecord for each feature, by rank. */
OVRA_API void Priv_GW_ExtractModelData(GW_GRImage_struct* image, GW_TemplateModelData* model,
                                       GWHandle features, void* unused1, void* unused2,
                                       GW_GRImage_struct* mask, GW_Error_struct* error);
/* The same of a learnt feature-based template. A `mask` that names an image gets the template's. */
OVRA_API void Priv_GW_GetTemplateModelInfo(GW_GRImage_struct* templateImage,
                                           GW_TemplateModelData* model, GWHandle features,
                                           void* unused, CurveOptions* curveOptions,
                                           PointFloat* origin, GW_GRImage_struct* mask,
                                           GW_Error_struct* error);
/* How the edge-point template was learnt, or else the feature-based one, which leaves `edgePoints`
 * as it is and has the widest ranges. */
OVRA_API void Priv_GW_GetTemplateModelInfo_v2(GW_GRImage_struct* templateImage, GWHandle edgePoints,
                                              CurveOptions* curveOptions, PointFloat* origin,
                                              double* angleOffset, double* minimumScale,
                                              double* maximumScale, double* minimumAngle,
                                              double* maximumAngle, GW_GRImage_struct* mask,
                                              GW_Error_struct* error);
OVRA_API void Priv_GW_GetTemplateModelInfo_v3(GW_GRImage_struct* templateImage, GWHandle edgePoints,
                                              CurveOptions* curveOptions, PointFloat* origin,
                                              double* angleOffset, double* minimumScale,
                                              double* maximumScale, double* minimumAngle,
                                              double* maximumAngle, int32_t* useAllEdgePoints,
                                              int32_t* subsamplingFactor, GW_GRImage_struct* mask,
                                              GW_Error_struct* error);
/* The template's features, and those of the given types (int32_t; none is all) that a match with
 * that setup would find in the image. Circles and ellipses come together. */
OVRA_API void Priv_GW_GetGeometricTemplateAndTargetFeatures(
    GW_GRImage_struct* templateImage, GW_GRImage_struct* image, GWHandle setup, const GW_ROI* roi,
    GWHandle types, GWHandle templateFeatures, GWHandle targetFeatures, GW_Error_struct* error);

OVRA_END
