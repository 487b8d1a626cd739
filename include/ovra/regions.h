/* The shapes that regions of interest are made of. Angles are degrees, counter-clockwise as seen on
 * the screen. */
#pragma once

#include "ovra/types.h"

/* One shape of a region. */
typedef struct ROIContour_struct ROIContour_struct;

/* What a contour is, and the 32-bit words that describe it. Right and bottom lie outside; points
 * are pairs of x and y; angles are stored in thousandths of a degree. */
typedef enum ContourKind_enum {
  OVRA_CONTOUR_POINT = 1,        /* x, y */
  OVRA_CONTOUR_LINE = 2,         /* two points */
  OVRA_CONTOUR_RECT = 3,         /* left, top, right, bottom */
  OVRA_CONTOUR_OVAL = 4,         /* the same, of the box around it */
  OVRA_CONTOUR_POLYGON = 5,      /* corners, the last equal to the first */
  OVRA_CONTOUR_CLOSED_PATH = 6,  /* pixels, the last equal to the first */
  OVRA_CONTOUR_ANNULUS = 7,      /* centre x, y, inner and outer radius, start and end angle */
  OVRA_CONTOUR_POLYLINE = 10,    /* corners */
  OVRA_CONTOUR_OPEN_PATH = 11,   /* pixels */
  OVRA_CONTOUR_ROTATED_RECT = 12 /* left, top, right, bottom, angle */
} ContourKind_enum;

/* An upright rectangle, turned about its centre. */
typedef struct RotatedRect {
  int32_t top, left, height, width;
  double angle;
} RotatedRect;

/* The part of a ring from the start angle counter-clockwise to the end angle. Angles that are
 * equal, or whole turns apart, give the full ring. */
typedef struct Annulus {
  Point_struct centre;
  int32_t innerRadius, outerRadius;
  double startAngle, endAngle;
} Annulus;

typedef struct CoordinateSystem {
  PointFloat origin;
  float angle;              /* of the x axis */
  uint32_t axisOrientation; /* 0 or 1: the two senses of the y axis */
} CoordinateSystem;
