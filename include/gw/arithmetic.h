/* Pixel-wise arithmetic by the rules of ovra/arithmetic.h, without complex images.
 *
 * When `second` names no image, `constant` takes its place. A colour is given as a packed integer:
 * blue, green and red from the lowest bits up, 8 bits each for RGB32 and 16 for RGB-U64. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* first + second. */
OVRA_API void GW_Add(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                     GW_GRImage_struct* destination, float constant, GW_Error_struct* error);
OVRA_API void GW_Add2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                      GW_GRImage_struct* destination, double constant, GW_Error_struct* error);

/* first - second. */
OVRA_API void GW_Subtract(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                          GW_GRImage_struct* destination, float constant, GW_Error_struct* error);
OVRA_API void GW_Subtract2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, double constant, GW_Error_struct* error);

/* first x second. */
OVRA_API void GW_Multiply(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                          GW_GRImage_struct* destination, float constant, GW_Error_struct* error);
OVRA_API void GW_Multiply2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, double constant, GW_Error_struct* error);

/* first / second: truncated, or by `rounding`, a RoundingMode_enum. */
OVRA_API void GW_Divide(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                        GW_GRImage_struct* destination, float constant, GW_Error_struct* error);
OVRA_API void GW_Divide2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                         GW_GRImage_struct* destination, float constant, GW_Error_struct* error,
                         uint32_t rounding);
OVRA_API void GW_Divide3(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                         GW_GRImage_struct* destination, double constant, GW_Error_struct* error,
                         uint32_t rounding);

/* The remainder of first / second. */
OVRA_API void GW_Modulo(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                        GW_GRImage_struct* destination, float constant, GW_Error_struct* error);
OVRA_API void GW_Modulo2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                         GW_GRImage_struct* destination, double constant, GW_Error_struct* error);

/* first x constant / second; `second` must name an image. */
OVRA_API void GW_MulDiv(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                        GW_GRImage_struct* destination, float constant, GW_Error_struct* error);
OVRA_API void GW_MulDiv2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                         GW_GRImage_struct* destination, double constant, GW_Error_struct* error);

/* |first - second|. */
OVRA_API void GW_AbsDiff(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                         GW_GRImage_struct* destination, float constant, GW_Error_struct* error);
OVRA_API void GW_AbsDiff2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                          GW_GRImage_struct* destination, double constant, GW_Error_struct* error);

OVRA_END
