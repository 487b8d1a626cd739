/* Regions of interest and the shapes that they are made of. Angles are degrees, counter-clockwise
 * as seen on the screen. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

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
  uint32_t axisOrientation; /* where x runs to the right, y runs down for 1 and up for 0 */
} CoordinateSystem;

/* Names a contour within its region; 0 is none. */
typedef uint32_t ContourID;

/* An empty region, for ovraDispose. Many calls may read a region at once, but it has no lock: do
 * not change it while another thread uses it. */
OVRA_API ROI_struct* ovraCreateROI(void);

/* Each of these appends a contour in the region's colour and returns its identifier, or 0 on
 * failure. Shapes may reach beyond an image. */
OVRA_API ContourID ovraAddPointContour(ROI_struct* roi, Point_struct point);
OVRA_API ContourID ovraAddLineContour(ROI_struct* roi, Point_struct start, Point_struct end);
/* Height and width must not be negative. */
OVRA_API ContourID ovraAddRectContour(ROI_struct* roi, Rect_struct rect);
OVRA_API ContourID ovraAddOvalContour(ROI_struct* roi, Rect_struct box);
/* The corners of a polygon, which includes its outline, or of a polyline. They are copied; a
 * negative count is 0. */
OVRA_API ContourID ovraAddClosedContour(ROI_struct* roi, const Point_struct* points, int count);
OVRA_API ContourID ovraAddOpenContour(ROI_struct* roi, const Point_struct* points, int count);
OVRA_API ContourID ovraAddAnnulusContour(ROI_struct* roi, Annulus annulus);
/* The two versions do the same. At angle 0 the pixels are those of the upright rectangle. A slanted
 * one covers about a row and a column less: 80 pixels for 10 x 10. */
OVRA_API ContourID ovraAddRotatedRectContour(ROI_struct* roi, RotatedRect rect);
OVRA_API ContourID ovraAddRotatedRectContour2(ROI_struct* roi, RotatedRect rect);

OVRA_END
