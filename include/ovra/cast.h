/* Changing the pixel type of an image.
 *
 * The destination takes the new type and the source's size, border and attributes; only if the
 * source has that type already, a wider border stays. NULL, or the source itself, converts in
 * place. Floats lose their fraction, values are limited to the new type's range and a complex pixel
 * counts as its real part. A colour counts as its lightness, which for RGB is 0.299 red + 0.587
 * green + 0.114 blue. Grey values are not stretched over a wider type: 255 in U8 is 255 in U16.
 * Only RGB-U64 takes 8-bit values times 257, and its 16 bits become 15 in I16.
 *
 * `lookup` is NULL, or has 256 entries for a U8 source and 65536 for any other; an I16 pixel finds
 * its entry by its bit pattern. It serves from U8 to I16, U16, float or RGB32, and from I16 or U16
 * to U8, float or RGB32; other conversions ignore it.
 *
 * The functions return 1, or 0 with the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

/* How an I16 or U16 image becomes U8. Without a lookup, RGB32 and HSL32 always take the first. */
typedef enum CastMode_enum {
  OVRA_CAST_PLAIN = 0, /* by its bit depth; without one U16 has 16 bits and I16 is not scaled */
  OVRA_CAST_SHIFT = 1, /* shifted right by `shift` bits, limited to 0..8 */
  OVRA_CAST_LOOKUP = 2 /* by the entries of `lookup` */
} CastMode_enum;

OVRA_BEGIN

/* `type` is an ImageType_enum. From 16 bits to U8 the mode is the shift when that is not 0, else
 * the lookup when there is one, else plain. That turns the small values of a U16 image without a
 * bit depth, such as labels or a widened U8 picture, into 0; ovraSetBitDepth with 8 keeps them. */
OVRA_API int ovraCast(GRImage_struct* destination, GRImage_struct* source, uint32_t type,
                      const float* lookup, int32_t shift);

/* `mode`, a CastMode_enum, counts only from 16 bits to U8. */
OVRA_API int ovraCast2(GRImage_struct* destination, GRImage_struct* source, uint32_t type,
                       uint32_t mode, const float* lookup, int32_t shift);

OVRA_END
