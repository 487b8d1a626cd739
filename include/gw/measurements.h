/* Measurements between points for the graphical environment; see also ovra/measurements.h. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* Fills two float arrays with angles between the PointFloat `points`, clockwise on the screen.
 * Mode 1: from each point to the next about `vertex`. Any other mode: of three points, the angle at
 * the middle one; of more, one for each group of four, from the first pair to the second. */
OVRA_API void GW_GetAngles(GWHandle points, const PointFloat* vertex, int32_t mode,
                           GWHandle degrees, GWHandle radians, GW_Error_struct* error);

/* Fills a float array with the distance from each of 2 or more PointFloat to the next. */
OVRA_API void GW_PointDistances(GWHandle points, GWHandle distances, GW_Error_struct* error);

/* Of an array of PointFloat; 0 for fewer than 3. */
OVRA_API void GW_PolygonArea(GWHandle points, float* area, GW_Error_struct* error);

/* The pixels along a polyline; both arrays hold Point_struct. */
OVRA_API void GW_GetPointsOnLine(GWHandle vertices, GWHandle pixels, uint32_t* count,
                                 GW_Error_struct* error);

typedef struct GW_InterpolationOptions {
  int32_t method;   /* 0 linear, 1 quadratic, 2 cubic spline */
  int32_t inserted; /* values between each two points */
} GW_InterpolationOptions;

/* As ovraInterpolatePoints, from an array of Point_struct into one of floats. */
OVRA_API void GW_Interpolate1D(const GW_GRImage_struct* image, GWHandle points,
                               const GW_InterpolationOptions* options, GWHandle values,
                               uint32_t* count, GW_Error_struct* error);

OVRA_END
