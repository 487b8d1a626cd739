/* Angles, distances and areas between points, and the pixels along them. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* From the direction of the first line to that of the second, clockwise on the screen: degrees from
 * 0 to below 360. */
OVRA_API int ovraGetAngle(PointFloat start1, PointFloat end1, PointFloat start2, PointFloat end2,
                          float* angle);

OVRA_API int ovraGetDistance(PointFloat first, PointFloat second, float* distance);

/* Of 3 or more corners, in either order. */
OVRA_API int ovraGetPolygonArea(const PointFloat* points, int32_t count, float* area);

/* The pixels from `start` to `end`, both included. `count` may be NULL. Release the list with
 * ovraDispose. */
OVRA_API Point_struct* ovraGetPointsOnLine(Point_struct start, Point_struct end, int32_t* count);

typedef enum PointInterpolation_enum {
  OVRA_POINTS_LINEAR = 1,      /* needs 2 points */
  OVRA_POINTS_QUADRATIC = 2,   /* needs 3 */
  OVRA_POINTS_CUBIC_SPLINE = 3 /* needs 5 */
} PointInterpolation_enum;

/* The values of a grey image at `points`, all inside it, with `inserted` interpolated values
 * between each two: (count - 1) * (inserted + 1) + 1 in all. `method` is a PointInterpolation_enum;
 * `valueCount` may be NULL. Release the list with ovraDispose. */
OVRA_API float* ovraInterpolatePoints(const GRImage_struct* image, const Point_struct* points,
                                      int32_t count, int32_t method, int32_t inserted,
                                      int32_t* valueCount);

OVRA_END
