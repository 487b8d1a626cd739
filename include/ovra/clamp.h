/* Measuring an object as a sliding clamp with two parallel jaws would.
 *
 * The curves (ovra/curves.h) of a U8 image within a rotated rectangle are wrapped in their convex
 * hull. The jaws close along the rectangle's width, turned by up to the angle range. Each pair of
 * corners that they can touch is tried at its widest, and the narrowest of these pairs is the
 * result; its two points are then moved onto the edges of the image. Near the ends of a wide range
 * a long object may thus be measured across its corners: bars of 100 x 25 pixels, turned anywhere
 * in the range, read right at 10 degrees, up to 4 pixels short at 20 and 13 at 25. The object may
 * pass through the top and the bottom of the rectangle, but must end before its left and right
 * sides. If it passes through both and is turned by more than the angle range, it is measured
 * between the corners where the rectangle cuts it: a bar of 50 pixels, turned by 20 degrees, is 75
 * wide in a rectangle of 60 rows. */
#pragma once

#include "ovra/curves.h"
#include "ovra/regions.h"

OVRA_BEGIN

/* NULL stands for {5, 0, 0}. */
typedef struct MaxClampSettings {
  double angleRange; /* degrees to either side, from 0; above 90 it is 90 */
  /* EdgePolarity_enum of the edges at the left and at the right jaw, both seen from left to right:
   * a bright object is {1, 2}. Values above 2 are 2. */
  uint32_t firstPolarity, secondPolarity;
} MaxClampSettings;

/* NULL shows the result alone, in red, in the unnamed group. */
typedef struct ClampOverlaySettings {
  uint32_t showSearchArea, showCurves, showClampPoints, showResult;
  RGB_struct searchAreaColor, curvesColor, clampPointsColor, resultColor;
  const char* overlayGroupName; /* may be NULL */
} ClampOverlaySettings;

typedef struct ClampMeasurement {
  double distance, realWorldDistance; /* between the jaws; equal without a calibration */
  double angle;         /* in which the jaws close: degrees, counter-clockwise, from -180 to 270 */
  double relativeAngle; /* the rectangle's angle less that one, from -90 to 90 */
} ClampMeasurement;

/* A point of each jaw; they need not lie opposite each other. */
typedef struct ClampSegment {
  PointDouble first, second, realWorldFirst, realWorldSecond;
} ClampSegment;

typedef struct ClampMaxReport {
  ClampMeasurement measurement;
  ClampSegment segment;
  uint32_t calibrated; /* 1: the image is calibrated, and that holds for all curves */
} ClampMaxReport;

/* The region is one rotated rectangle, and is first carried from the reference system into the
 * measurement system; NULL is a system of zeros. An object that is thinner than 5 pixels anywhere
 * between two jaws is not measured. Set `subpixel` in the curve options for an exact angle: it is
 * then up to 0.2 degrees off on long straight sides and 0.6 on sides of 24 rows. Without it these
 * are 3 and 7, and the distance can be 2 pixels off, not 0.8. The image is written only for its
 * overlay. Release the report with ovraDispose. Nothing to measure is a failure: NoCurveFound,
 * ClampNoEdges or ClampNoEdgesWithinAngle.
 *
 * NULL curve options are {0, 75, 0, 10, 10, 10, 5, 0, 0}. Their seeds, 10 pixels apart, suit
 * rectangles of 15 rows and more: of clean bars they miss one in 9 in 12 rows, and half in 8. With
 * a `minimumLength`, `rowStep` and `columnStep` of 5 it is one in 50 or fewer. */
OVRA_API ClampMaxReport* ovraClampMax2(GRImage_struct* image, const ROI_struct* roi,
                                       const CoordinateSystem* reference,
                                       const CoordinateSystem* measurement,
                                       const CurveOptions* curveOptions,
                                       const MaxClampSettings* settings,
                                       const ClampOverlaySettings* overlay);
/* The same, but more exact where the jaws lie on straight edges that are parallel to a degree, and
 * whose contrast, averaged over the rectangle's height, exceeds 50 grey levels: lines are fitted to
 * these. So let the rectangle be lower than the edges: bars 40 pixels high with a contrast of 100
 * are then up to 0.1 off in their length, and in a rectangle of 80 rows up to 1.7, as by the first
 * function. The points are where the lines begin, and the distance is that of their middles. The
 * angle stays that of the hull. */
OVRA_API ClampMaxReport* ovraClampMax3(GRImage_struct* image, const ROI_struct* roi,
                                       const CoordinateSystem* reference,
                                       const CoordinateSystem* measurement,
                                       const CurveOptions* curveOptions,
                                       const MaxClampSettings* settings,
                                       const ClampOverlaySettings* overlay);

OVRA_END
