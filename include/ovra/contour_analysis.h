/* Fits, curvature and distances of an extracted contour; ovra/contours.h has the conventions. */
#pragma once

#include "ovra/contours.h"

typedef struct ContourLineFitReport {
  LineFloat segment;
  LineEquation equation;
} ContourLineFitReport;

/* The contour covers the arc from start to end, both in [0, 360); equal angles are all of it. On a
 * closed contour the arc leaves out the widest gap between the points that were kept, if that is
 * more than a 32nd of the contour. Where the real-world y axis runs up, angles have the opposite
 * sign: an arc from 20 to 110 degrees on the screen is reported as 250 to 340. */
typedef struct ContourCircleFitReport {
  PointFloat centre;
  double radius, startAngle, endAngle;
} ContourCircleFitReport;

typedef struct ContourEllipseFitReport {
  PointFloat centre;
  double orientation; /* of the major axis, in (-180, 180] */
  double majorRadius, minorRadius;
  double startAngle, endAngle; /* as for a circle: from the x axis, not from the major one */
} ContourEllipseFitReport;

typedef struct ContourPolynomialFit_struct {
  PointDouble* points; /* the x of each point of the contour with its fitted y */
  uint32_t pointCount;
  double* coefficients; /* the constant first */
  uint32_t coefficientCount;
} ContourPolynomialFit_struct;

typedef struct ContourSplineFit_struct {
  PointDouble* points; /* on the spline, one for each point of the contour; not control points */
  uint32_t pointCount;
} ContourSplineFit_struct;

typedef struct ContourCurvature_struct {
  double* pixel;
  uint32_t pixelCount;
  double* realWorld;
  uint32_t realWorldCount;
} ContourCurvature_struct;

typedef struct LineSegment {
  PointDouble measured;  /* a point of the target's contour */
  PointDouble reference; /* its partner on the master or the fit */
  double length;
} LineSegment;

typedef struct ContourDistances_struct {
  LineSegment* pixel;
  uint32_t pixelCount;
  LineSegment* realWorld; /* the same points, if any */
  uint32_t realWorldCount;
} ContourDistances_struct;

/* Holds minimum <= value < maximum, in real-world units if there are any. A stretch starts in the
 * first range of the list that holds its value, and lasts while that range holds. Stretches end
 * with the contour, also with a closed one. */
typedef struct CurvatureRange {
  double minimum, maximum;
  uint32_t label;
} CurvatureRange;
typedef CurvatureRange DistanceRange;

typedef struct CurvatureClassSegment_struct {
  double pixelLength, realWorldLength;       /* up to the first point after the stretch */
  double pixelCurvature, realWorldCurvature; /* where it is greatest, by signed value */
  uint32_t label;
  PointDouble* points; /* pixels */
  uint32_t pointCount;
} CurvatureClassSegment_struct;

typedef struct CurvatureClasses_struct {
  CurvatureClassSegment_struct* segments;
  uint32_t segmentCount;
} CurvatureClasses_struct;

typedef struct DistanceClassSegment_struct {
  double pixelLength, realWorldLength;           /* along the target */
  double maxPixelDistance, maxRealWorldDistance; /* both at the greatest classified distance */
  uint32_t label;
  PointDouble* templatePoints; /* both lists in pixels */
  uint32_t templatePointCount;
  PointDouble* targetPoints;
  uint32_t targetPointCount;
} DistanceClassSegment_struct;

typedef struct DistanceClasses_struct {
  DistanceClassSegment_struct* segments;
  uint32_t segmentCount;
} DistanceClasses_struct;

/* Setup data of the matcher; callers do not look into it. */
typedef struct SetupData_struct {
  uint8_t* data;
  uint32_t size;
} SetupData_struct;

OVRA_BEGIN

/* A fit replaces the contour's earlier one, unless it fails. WHERE THERE ARE REAL-WORLD POINTS, THE
 * REPORT IS IN REAL-WORLD UNITS. Points within `pixelRadius` of a shape support it; 3 suits most. A
 * line always sheds outliers, and so may lean by several degrees along a thread that is deeper than
 * its pitch: there take ovraFitLine with a `maxIterations` of 1. A circle may run through the
 * middle of a gear's teeth where their tips are shorter than 10 pixels. A search among outliers
 * that finds no shape fails. */
OVRA_API ContourLineFitReport* ovraContourFitLine(GRImage_struct* contourImage, double pixelRadius);
OVRA_API ContourCircleFitReport* ovraContourFitCircle(GRImage_struct* contourImage,
                                                      double pixelRadius, uint32_t rejectOutliers);
OVRA_API ContourEllipseFitReport* ovraContourFitEllipse(GRImage_struct* contourImage,
                                                        double pixelRadius,
                                                        uint32_t rejectOutliers);
/* y as a polynomial of x, of an order up to 25. */
OVRA_API ContourPolynomialFit_struct* ovraContourFitPolynomial(GRImage_struct* contourImage,
                                                               uint32_t order);
/* An open B-spline of degree 1 or more, with more control points than that. */
OVRA_API ContourSplineFit_struct* ovraContourFitSpline(GRImage_struct* contourImage,
                                                       uint32_t degree, uint32_t controlPointCount);

/* 1 / radius at each point, from the points half a kernel before and after it; negative for a turn
 * counter-clockwise, but positive in real-world units whose y axis runs up. The kernel is odd and
 * at least 3; noise calls for 21 or more. Small arcs read too strong, about by the square of
 * kernel / (4 * radius): with a kernel of 21, radii of 10, 15, 20 and 25 pixels read as 7, 13, 18.6
 * and 24. The curvature is 0 within half a kernel of either end, also of a closed contour, and
 * where those two points coincide. */
OVRA_API ContourCurvature_struct* ovraContourComputeCurvature(GRImage_struct* contourImage,
                                                              uint32_t kernelSize);
/* The stretches whose curvature lies in one of the ranges. With none the result is NULL, and
 * ovraGetLastError is 0. */
OVRA_API CurvatureClasses_struct* ovraContourClassifyCurvature(GRImage_struct* contourImage,
                                                               uint32_t kernelSize,
                                                               const CurvatureRange* ranges,
                                                               uint32_t rangeCount);

/* How far the points of the target's contour lie from the contour of `templateImage`, which has
 * the same size and shows the master in the same place. Some points get no distance: the last nine
 * at most, those beyond the master's ends, and those where the target has more points than it. So a
 * burr where a closed contour begins and ends can be missed: 10 of 960 defects of 7 pixels were,
 * and none when the contour was extracted and compared both from the left and from the top.
 *
 * `smoothingKernel` is 0 or odd: each point of the master becomes the mean of the two that lie half
 * a kernel to either side and, from a kernel of 65 on, of some between them. `matchSetup` is NULL
 * or empty, unless the template image has a contour template (ovra/contour_templates.h): the master
 * may then lie anywhere.
 *
 * Given the target itself as the template, its contour is measured against its fit. From a line,
 * circle or ellipse every point gets a distance; from an ellipse it runs towards the centre. */
OVRA_API ContourDistances_struct* ovraContourComputeDistances(const GRImage_struct* target,
                                                              const GRImage_struct* templateImage,
                                                              const SetupData_struct* matchSetup,
                                                              uint32_t smoothingKernel);
/* The stretches whose distance lies in one of the ranges. With none the result is NULL, and
 * ovraGetLastError is 0. */
OVRA_API DistanceClasses_struct* ovraContourClassifyDistances(const GRImage_struct* target,
                                                              const GRImage_struct* templateImage,
                                                              const SetupData_struct* matchSetup,
                                                              uint32_t smoothingKernel,
                                                              const DistanceRange* ranges,
                                                              uint32_t rangeCount);

OVRA_END
