/* Straight lines, each given by two of its points. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef struct LineFloat {
  PointFloat start, end;
} LineFloat;

/* a x + b y + c = 0. Normalised, (a, b) is the unit normal that points from the origin to the line
 * and -c is the distance between them. */
typedef struct LineEquation {
  double a, b, c;
} LineEquation;

/* Where two lines meet. Parallel lines, or a line of two equal points, are no failure: both
 * coordinates are then +infinity. */
OVRA_API int ovraGetIntersection(PointFloat start1, PointFloat end1, PointFloat start2,
                                 PointFloat end2, PointFloat* intersection);

/* The bisector that runs between the two segments, or the line midway between parallel ones, as far
 * as it lies in the box around the four points. */
OVRA_API int ovraGetBisectingLine(PointFloat start1, PointFloat end1, PointFloat start2,
                                  PointFloat end2, PointFloat* bisectorStart,
                                  PointFloat* bisectorEnd);

/* The parallel of a line that lies midway between it and `point`. Its ends lie halfway from `start`
 * and from `end` to the point. */
OVRA_API int ovraGetMidLine(PointFloat start, PointFloat end, PointFloat point,
                            PointFloat* midLineStart, PointFloat* midLineEnd);

/* The segment from `point` to the nearest point of a line, and its length. For a point within 0.01
 * of the line it is a perpendicular that ends at the point. Each output may be NULL. */
OVRA_API int ovraGetPerpendicularLine(PointFloat start, PointFloat end, PointFloat point,
                                      PointFloat* perpendicularStart, PointFloat* perpendicularEnd,
                                      double* distance);

OVRA_END
