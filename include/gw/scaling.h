/* Enlarging, extracting and resampling for the graphical environment; ovra/scaling.h has the rules.
 *
 * `rectangle` is an array of int32_t: left, top, right and bottom. An edge that it lacks is the
 * image's, so an empty array is the whole image. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraScale with OVRA_SCALE_LARGER. */
OVRA_API void GW_Expand(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                        GWHandle rectangle, int32_t xFactor, int32_t yFactor,
                        GW_Error_struct* error);

/* As ovraScale with OVRA_SCALE_SMALLER. */
OVRA_API void GW_Extract(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                         GWHandle rectangle, int32_t xStep, int32_t yStep, GW_Error_struct* error);
/* The same, but with both steps 1 the destination keeps the calibration of its pixels. */
OVRA_API void GW_Extract2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          GWHandle rectangle, int32_t xStep, int32_t yStep, GW_Error_struct* error);

/* As ovraResample. */
OVRA_API void GW_Resample(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          GWHandle rectangle, int32_t width, int32_t height, uint32_t method,
                          GW_Error_struct* error);
/* The same, but the destination has no overlays when scaleOverlays is 0. */
OVRA_API void GW_Resample2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                           GWHandle rectangle, int32_t width, int32_t height, uint32_t method,
                           int32_t scaleOverlays, GW_Error_struct* error);

OVRA_END
