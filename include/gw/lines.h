/* Straight lines for the graphical environment; ovra/lines.h describes the results. */
#pragma once

#include "gw/types.h"
#include "ovra/lines.h"

OVRA_BEGIN

/* The intersection, and the angle from the first line's normal to the second's: -180 to 180
 * degrees, 0 for parallels. Either may be NULL. A coordinate that is not a number gives NaN in the
 * first function and +infinity in the second. */
OVRA_API void GW_LineIntersection(const LineFloat* first, const LineFloat* second,
                                  PointFloat* intersection, double* angle, GW_Error_struct* error);
OVRA_API void GW_LineIntersection1(const LineFloat* first, const LineFloat* second,
                                   PointFloat* intersection, double* angle, GW_Error_struct* error);

/* As ovraGetBisectingLine, ovraGetMidLine and ovraGetPerpendicularLine. */
OVRA_API void GW_LineBisection(const LineFloat* first, const LineFloat* second, LineFloat* bisector,
                               GW_Error_struct* error);
OVRA_API void GW_Midline(const LineFloat* line, const PointFloat* point, LineFloat* midLine,
                         GW_Error_struct* error);
OVRA_API void GW_PerpendicularLine(const LineFloat* line, const PointFloat* point,
                                   LineFloat* perpendicular, double* distance,
                                   GW_Error_struct* error);

OVRA_END
