/* Distances and angles for lists of PointFloat; see ovra/measurements.h. Results are floats. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

struct Array1D;

/* From each of 2 or more points to the next. */
OVRA_API int Ord_211(const struct Array1D* points, struct Array1D* distances);

/* The angles of GW_GetAngles: about the vertex, or between lines when it is NULL. Either result may
 * be NULL. */
OVRA_API int Ord_220(const struct Array1D* points, struct Array1D* degrees, struct Array1D* radians,
                     const PointFloat* vertex);

/* The same in radians, as a list for ovraDispose. */
OVRA_API float* Priv_GetAngles(const PointFloat* points, int32_t count, int32_t* angleCount,
                               const PointFloat* vertex);

OVRA_END
