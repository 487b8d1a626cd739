/* The line geometry of geometric matching. These cannot fail; no pointer may be NULL. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Where the lines a1 a2 and b1 b2 meet, in single precision; +infinity for parallels. */
OVRA_API void Priv_GW_FindLineIntersectionPoint(const PointDouble* a1, const PointDouble* a2,
                                                const PointDouble* b1, const PointDouble* b2,
                                                PointDouble* intersection);

/* The point of the line p1 p2 that is nearest to q, and their distance. */
OVRA_API void Priv_GW_ComputePerpIntersection(const PointDouble* p1, const PointDouble* p2,
                                              const PointDouble* q, PointDouble* foot,
                                              double* distance);

/* Projects the segment q1 q2 onto the segment p1 p2. `overlap` and `outside` are the parts on and
 * beyond it, in units of its length; `result` is 1 for an overlap above 0.25, else 0. */
OVRA_API void Priv_GW_CheckIfLineOverlapsIntersectionEndpoints(
    const PointDouble* p1, const PointDouble* p2, const PointDouble* q1, const PointDouble* q2,
    double* overlap, double* outside, double* result);

OVRA_END
