/* Bitwise operators and masking by the rules of ovra/logic.h.
 *
 * When `second` names no image, `constant` takes its place: a 32-bit one is extended with its sign,
 * and the low bits that fill a pixel count. `invert` other than 0 complements the result. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* first & second */
OVRA_API void GW_And(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                     GW_GRImage_struct* destination, int32_t constant, uint8_t invert,
                     GW_Error_struct* error);
OVRA_API void GW_And2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                      GW_GRImage_struct* destination, int64_t constant, uint8_t invert,
                      GW_Error_struct* error);

/* first | second */
OVRA_API void GW_Or(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                    GW_GRImage_struct* destination, int32_t constant, uint8_t invert,
                    GW_Error_struct* error);
OVRA_API void GW_Or2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                     GW_GRImage_struct* destination, int64_t constant, uint8_t invert,
                     GW_Error_struct* error);

/* first ^ second */
OVRA_API void GW_Xor(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                     GW_GRImage_struct* destination, int32_t constant, uint8_t invert,
                     GW_Error_struct* error);
OVRA_API void GW_Xor2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                      GW_GRImage_struct* destination, int64_t constant, uint8_t invert,
                      GW_Error_struct* error);

/* first & ~second */
OVRA_API void GW_LogDiff(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                         GW_GRImage_struct* destination, int32_t constant, GW_Error_struct* error);
OVRA_API void GW_LogDiff2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                          GW_GRImage_struct* destination, int64_t constant, GW_Error_struct* error);

/* As ovraMask; when `mask` names no image, the pixels are copied. */
OVRA_API void GW_Mask(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                      GW_GRImage_struct* destination, GW_Error_struct* error);

OVRA_END
