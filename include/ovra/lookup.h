/* New grey levels for old ones: by table, along a curve, inverted or equalised.
 *
 * The destination has the source's type and takes its size; it may be the source or the mask. The
 * mask is NULL or a U8 image at its offset; pixels beyond it, or where it is 0, are copied.
 * Each function returns 1, or 0 with the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum MathTransformMethod_enum {
  OVRA_TRANSFORM_LINEAR = 0,
  OVRA_TRANSFORM_LOG = 1,
  OVRA_TRANSFORM_EXP = 2, /* 10^(level / 100) */
  OVRA_TRANSFORM_SQUARE = 3,
  OVRA_TRANSFORM_SQRT = 4,
  OVRA_TRANSFORM_POWER = 5, /* level^power */
  OVRA_TRANSFORM_ROOT = 6   /* level^(1 / power) */
} MathTransformMethod_enum;

/* Replaces each pixel of a U8 or I16 image by its entry of the table. For U8 that has 256 entries,
 * which count as limited to 0..255. For I16 it has 65536, those of -32768 to -1 in its second half.
 */
OVRA_API int ovraLookup(GRImage_struct* destination, const GRImage_struct* source,
                        const int16_t* table, const GRImage_struct* mask);

/* The same, also for U16. A 16-bit pixel takes the low 16 bits of its entry. A mask that misses the
 * source leaves the destination as it is. */
OVRA_API int ovraLookup2(GRImage_struct* destination, const GRImage_struct* source,
                         const int32_t* table, const GRImage_struct* mask);

/* Stretches [minimum, maximum] along a MathTransformMethod_enum: over 0..255 in a U8 image, and
 * over the range of the pixels under the mask in an I16, U16 or float image. (0, 0) means all of
 * that range, so a U8 image is stretched only if its darkest and brightest level are given. Pixels
 * beyond [minimum, maximum] go to the nearer end.
 *
 * The log, exp, power and root curves start at level 1: a root with a power of 2 is not quite
 * OVRA_TRANSFORM_SQRT, and they do not suit a float image whose range is about 1 or less. */
OVRA_API int ovraMathTransform(GRImage_struct* destination, const GRImage_struct* source,
                               uint32_t method, float minimum, float maximum, float power,
                               const GRImage_struct* mask);

/* A U8 pixel becomes 255 - pixel. In an I16, U16 or float image the darkest and the brightest level
 * of the whole source change places; there a mask that misses it leaves the destination as it is.
 */
OVRA_API int ovraInverse(GRImage_struct* destination, const GRImage_struct* source,
                         const GRImage_struct* mask);

/* Spreads the levels of a grey image so that its cumulative histogram, of 256 classes, becomes a
 * straight line: over 0..255 for U8, else over the range of the pixels under the mask. The two
 * reserved arguments are not read; pass NULL. */
OVRA_API int ovraEqualize(GRImage_struct* destination, const GRImage_struct* source,
                          const void* reserved1, const void* reserved2, const GRImage_struct* mask);

OVRA_END
