/* New grey levels for old ones, for the graphical environment; ovra/lookup.h has the rules. */
#pragma once

#include "gw/statistics.h"
#include "ovra/lookup.h"

OVRA_BEGIN

/* As ovraLookup and ovraLookup2, with arrays of int16_t and of int32_t. A table that is too short
 * leaves the remaining levels as they are. */
OVRA_API void GW_UserLookup(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                            GW_GRImage_struct* destination, GWHandle table, GW_Error_struct* error);
OVRA_API void GW_UserLookup2(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                             GW_GRImage_struct* destination, GWHandle table,
                             GW_Error_struct* error);

/* As ovraMathTransform; an unknown method, read as a signed number, counts as the nearest one. */
OVRA_API void GW_MathLookup(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                            GW_GRImage_struct* destination, uint32_t method,
                            const GW_FloatRange* range, float power, GW_Error_struct* error);

/* As ovraInverse. */
OVRA_API void GW_Inverse(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                         GW_GRImage_struct* destination, GW_Error_struct* error);

/* As ovraEqualize, by the given histogram unless that has no classes, and for the levels within
 * `range`; (0, 0) means all. Pixels below it become 0, or the lowest level in a U16 image. Those
 * above become the highest level, or the range's maximum in a float image. */
OVRA_API void GW_Equalize(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                          GW_GRImage_struct* destination, GW_HistogramReport* histogram,
                          const GW_FloatRange* range, GW_Error_struct* error);

OVRA_END
