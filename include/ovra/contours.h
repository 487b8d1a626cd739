/* The outline of a part: one contour is extracted from a U8 image and stays attached to it, to be
 * fitted, measured and compared.
 *
 * The contour is copied and stored with the image, and goes when the image's pixels are written.
 * Its fit and curvature stay with it until the next ones; copies of the image keep their own.
 * Without a contour the functions fail with 0xBFF605AF. Where the image was calibrated at the
 * extraction, there are real-world results too; otherwise those lists are empty and those numbers
 * 0. Angles are degrees, counter-clockwise on the screen, but clockwise in real-world units whose y
 * axis runs up. One ovraDispose releases a result with all its lists; an empty list is not NULL. */
#pragma once

#include "ovra/curves.h"
#include "ovra/lines.h"

/* Where the search starts and goes. The sides of a rotated rectangle turn with it. */
typedef enum ContourDirection_enum {
  OVRA_CONTOUR_LEFT_TO_RIGHT = 0,
  OVRA_CONTOUR_RIGHT_TO_LEFT = 1,
  OVRA_CONTOUR_TOP_TO_BOTTOM = 2,
  OVRA_CONTOUR_BOTTOM_TO_TOP = 3,
  /* These four are for an annulus. */
  /* Finds nothing if the inner arc is shorter than twice the search step, by default 30 pixels, or
   * a whole circle than the step. */
  OVRA_CONTOUR_OUTWARDS = 4,
  OVRA_CONTOUR_INWARDS = 5,
  OVRA_CONTOUR_COUNTER_CLOCKWISE = 6,
  OVRA_CONTOUR_CLOCKWISE = 7
} ContourDirection_enum;

typedef enum ContourSelection_enum {
  OVRA_CONTOUR_NEAREST = 0, /* to the starting side, grown at both ends through the curves there */
  /* For these two the best-fitting ends are joined first; without constraints none are. */
  OVRA_CONTOUR_LONGEST = 1,
  OVRA_CONTOUR_STRONGEST = 2
} ContourSelection_enum;

/* As in CurveOptions. Only NULL stands for the defaults, which are the same but for `subpixel`. */
typedef struct CurveParameters {
  int32_t mode, edgeThreshold, filterSize, minimumLength;
  int32_t searchStep; /* distance of the search lines on the starting side, 1 to 255; default 15 */
  int32_t maximumEndGap;
  int32_t subpixel; /* default 1 */
} CurveParameters;

/* What is measured between two curve ends. Ends at the rim of the region never join. */
typedef enum ConnectionMeasure_enum {
  OVRA_CONNECTION_DISTANCE = 0, /* pixels; default 0 to 10 */
  OVRA_CONNECTION_ANGLE = 1,    /* degrees that the way turns by; default 0 to 165 */
  OVRA_CONNECTION_LATERAL = 2,  /* pixels that one end lies beside the other's line; 0 to 10 */
  OVRA_CONNECTION_GRADIENT = 3  /* degrees between the gradients; by default not measured */
} ConnectionMeasure_enum;

/* Ends may be joined when minimum <= measure < maximum. */
typedef struct ConnectionConstraint {
  int32_t type; /* ConnectionMeasure_enum, each at most once */
  double minimum, maximum;
} ConnectionConstraint;

typedef struct ExtractedContourPoints_struct {
  PointDouble* points; /* in the image that holds the contour */
  uint32_t pointCount;
  PointDouble* sourcePoints; /* the same in the searched image */
  uint32_t sourcePointCount;
} ExtractedContourPoints_struct;

typedef struct ContourInfo_struct {
  PointDouble* pixelPoints;
  uint32_t pixelPointCount;
  PointDouble* realWorldPoints;
  uint32_t realWorldPointCount;
  double* pixelCurvature; /* as last computed */
  uint32_t pixelCurvatureCount;
  double* realWorldCurvature;
  uint32_t realWorldCurvatureCount;
  double pixelLength, realWorldLength; /* from point to point, without a closing step */
  uint32_t hasFit;
} ContourInfo_struct;

typedef struct ContourOverlaySettings_struct {
  int32_t enabled;
  RGB_struct colour;
  uint32_t width;      /* of the line, in pixels */
  int32_t drawingFlag; /* has no effect */
} ContourOverlaySettings_struct;

OVRA_BEGIN

/* `roi` is one rectangle, rotated rectangle or annulus; `direction` is a ContourDirection_enum and
 * `selection` a ContourSelection_enum. Gaps are filled with points one pixel apart. A closed
 * contour runs counter-clockwise and may end with a copy of its first point; an open one runs down
 * or to the right, as the region lies. Fails with 0xBFF605AC when there is no curve.
 *
 * With a NULL `contourImage`, `image` gets the contour. Otherwise that U8 image gets the pixels
 * under the box of the region, their calibration, and the contour. Its points, pixel and real-world
 * alike, then count from the box's top left corner, and THE CALLER'S REGION IS MOVED there too.
 * The box is not clipped: what lies outside `image` is 0, and takes memory all the same. */
OVRA_API ExtractedContourPoints_struct* ovraExtractContour(
    GRImage_struct* image, ROI_struct* roi, uint32_t direction, const CurveParameters* parameters,
    const ConnectionConstraint* constraints, uint32_t constraintCount, uint32_t selection,
    GRImage_struct* contourImage);

OVRA_API ContourInfo_struct* ovraContourInfo(const GRImage_struct* contourImage);

/* Adds the points and the fit of the contour of `contourImage` to the overlay of `image`. On
 * another image than its own, a contour lies where it was found. NULL settings draw nothing, and a
 * NULL `group` is the unnamed one. A contour that was read from a file counts as an open one,
 * also for the arcs of its fits. */
OVRA_API int ovraContourOverlay(GRImage_struct* image, const GRImage_struct* contourImage,
                                const ContourOverlaySettings_struct* points,
                                const ContourOverlaySettings_struct* fit, const char* group);

OVRA_END
