/* Reading dials and seven-segment displays. Reports are released with ovraDispose. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum NeedleMode_enum { OVRA_DARK_NEEDLE = 0, OVRA_BRIGHT_NEEDLE = 1 } NeedleMode_enum;

typedef enum MeterArcMode_enum {
  OVRA_METER_FROM_ROI = 0,
  OVRA_METER_FROM_POINTS = 1
} MeterArcMode_enum;

typedef struct MeterArc {
  PointFloat needleBase;
  PointFloat* arcCoordinates; /* about a pixel apart */
  uint32_t numOfArcCoordinates;
  uint32_t needleMode; /* NeedleMode_enum */
} MeterArc;

/* The way of a needle's tip, clockwise on the screen from the start of the scale to its end; the
 * start gives the radius, which is below 23,000 pixels.
 * - OVRA_METER_FROM_ROI: the first two contours are lines along the needle at the start and at the
 *   end, each drawn from the tip towards the base. The three points are ignored.
 * - OVRA_METER_FROM_POINTS: the region is ignored. */
OVRA_API MeterArc* ovraGetMeterArc(uint32_t needleMode, uint32_t mode, const ROI_struct* roi,
                                   PointFloat base, PointFloat start, PointFloat end);

/* The needle is the darkest or brightest of the lines from the base to the points of the arc.
 * Gives its place in percent of the arc, and its point. Not for complex images. */
OVRA_API int ovraReadMeter(const GRImage_struct* image, const MeterArc* arc, double* percentage,
                           PointFloat* needleEnd);

/* NULL options are {0, 8, 0, 0}. */
typedef struct LCDOptions {
  uint32_t mode;   /* 0: lit segments are darker than the ground; else brighter */
  float threshold; /* a line crosses segments when its standard deviation is above this */
  /* Not 0: look for a minus left of the first digit, from a third to two thirds of the width of its
   * rectangle away. One that ends farther off is missed. */
  uint32_t signOption;
  /* Not 0: look for a point beside the lowest quarter of each rectangle, from 2 pixels right of it
   * to a fifth of its width further. No digit may reach in there. So where the gaps are less than a
   * third of the height, or the point is nearer to its digit than a fifth of the width, cut the
   * rectangles of ovraFindLCDSegments, which reach past the digits on the right and below, back to
   * within a pixel of the digits. Replace those of slanted digits by polygons that slant too: these
   * read 60 of 60 narrowly set numbers, cut rectangles 20. */
  uint32_t decimalPointOption;
} LCDOptions;

/* Replaces an upright rectangle around a display by a rectangle for each digit, from left to right.
 * The grey image shows all segments lit; a leading 1 may stand before the 8s, but a minus and a
 * degree sign stay outside. A margin of up to a fifth of the digits' height suits the rectangle.
 * Without a display the call succeeds and the region is empty, and so it is with a clock's colon
 * between the digits: give a rectangle on either side of that. A failure leaves the region alone.
 */
OVRA_API int ovraFindLCDSegments(ROI_struct* roi, const GRImage_struct* image,
                                 const LCDOptions* options);

typedef struct LCDReport {
  char* text; /* such as "-12.5"; a blank digit, and a sign that is sought and not lit, are " " */
  /* For the sign, if it is sought, and for each digit. Bits 0 to 6: top, upper right, lower right,
   * bottom, lower left, upper left, middle. */
  uint32_t* segmentInfo;
  uint32_t numberOfDigits; /* of segmentInfo */
} LCDReport;

/* Each contour is a digit: a rectangle, or a polygon whose first four corners run clockwise from
 * the digit's top left. Only beside upright digits are a sign and a point sought in the right
 * place. Segments that form no digit read as the most similar one: a minus in a
 * digit's place as "1", with a segmentInfo of 64. */
OVRA_API LCDReport* ovraReadLCD(const GRImage_struct* image, const ROI_struct* roi,
                                const LCDOptions* options);

OVRA_END
