/* Contours for the graphical environment; ovra/contours.h and ovra/contour_analysis.h describe
 * them. Points are arrays of PointDouble, curvatures and coefficients of double. No record may be
 * NULL. */
#pragma once

#include "gw/regions.h"
#include "ovra/contour_analysis.h"

typedef struct GW_CurvatureClassSegment {
  double pixelLength, realWorldLength, pixelCurvature, realWorldCurvature;
  uint32_t label;
  GWHandle points;
} GW_CurvatureClassSegment;

typedef struct GW_DistanceClassSegment {
  double pixelLength, realWorldLength, maxPixelDistance, maxRealWorldDistance;
  uint32_t label;
  GWHandle templatePoints, targetPoints;
} GW_DistanceClassSegment;

OVRA_BEGIN

/* `constraints` is an array of ConnectionConstraint. The caller's region is not moved. An empty
 * `contourImage` is set to `image`; passed in like that again, it has `image` cut to the region. */
OVRA_API void GW_ExtractContour(GW_GRImage_struct* image, const GW_ROI* roi, uint32_t direction,
                                const CurveParameters* parameters, GWHandle constraints,
                                uint32_t selection, GWHandle points, GWHandle sourcePoints,
                                GW_GRImage_struct* contourImage, GW_Error_struct* error);

/* The three numbers may be NULL. */
OVRA_API void GW_ContourInfo(GW_GRImage_struct* contourImage, GWHandle pixelPoints,
                             GWHandle realWorldPoints, GWHandle pixelCurvature,
                             GWHandle realWorldCurvature, double* pixelLength,
                             double* realWorldLength, uint32_t* hasFit, GW_Error_struct* error);

/* Without `contourImage`, the contour of `image` itself. */
OVRA_API void GW_ContourOverlay(GW_GRImage_struct* image, GW_GRImage_struct* contourImage,
                                const ContourOverlaySettings_struct* points,
                                const ContourOverlaySettings_struct* fit, GWHandle group,
                                GW_Error_struct* error);

/* A fit that fails leaves zeros in its records. */
OVRA_API void GW_ContourFit_Line(GW_GRImage_struct* contourImage, double pixelRadius,
                                 LineFloat* segment, LineEquation* equation,
                                 GW_Error_struct* error);
OVRA_API void GW_ContourFit_Circle(GW_GRImage_struct* contourImage, double pixelRadius,
                                   uint32_t rejectOutliers, ContourCircleFitReport* report,
                                   GW_Error_struct* error);
OVRA_API void GW_ContourFit_Ellipse(GW_GRImage_struct* contourImage, double pixelRadius,
                                    uint32_t rejectOutliers, ContourEllipseFitReport* report,
                                    GW_Error_struct* error);
OVRA_API void GW_ContourFit_Polynominal(GW_GRImage_struct* contourImage, uint32_t order,
                                        GWHandle coefficients, GWHandle points,
                                        GW_Error_struct* error);
OVRA_API void GW_ContourFit_Spline(GW_GRImage_struct* contourImage, uint32_t degree,
                                   uint32_t controlPointCount, GWHandle points,
                                   GW_Error_struct* error);

OVRA_API void GW_ContourComputeCurvature(GW_GRImage_struct* contourImage, uint32_t kernelSize,
                                         GWHandle pixelCurvature, GWHandle realWorldCurvature,
                                         GW_Error_struct* error);
/* From an array of CurvatureRange to one of GW_CurvatureClassSegment. */
OVRA_API void GW_ContourCurvatureAnalysis(GW_GRImage_struct* contourImage, uint32_t kernelSize,
                                          GWHandle ranges, GWHandle segments,
                                          GW_Error_struct* error);

/* Into arrays of LineSegment. Without `templateImage`, against the target's own fit. */
OVRA_API void GW_ComputeDistances(GW_GRImage_struct* target, GW_GRImage_struct* templateImage,
                                  GWHandle matchSetup, uint32_t smoothingKernel,
                                  GWHandle pixelDistances, GWHandle realWorldDistances,
                                  GW_Error_struct* error);
/* From an array of DistanceRange to one of GW_DistanceClassSegment. */
OVRA_API void GW_ClassifyDistances(GW_GRImage_struct* target, GW_GRImage_struct* templateImage,
                                   GWHandle matchSetup, uint32_t smoothingKernel, GWHandle ranges,
                                   GWHandle segments, GW_Error_struct* error);

OVRA_END
