/* Bitwise operators on integer and colour images, and masking.
 *
 * The images of a bitwise operator have one type, and every bit of a pixel takes part. Sizes and
 * what the destination carries are as in ovra/arithmetic.h. A grey `value` is truncated and cut to
 * the width of a pixel; the fourth channel of a colour counts as 0. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* first & second */
OVRA_API int ovraAnd(GRImage_struct* destination, const GRImage_struct* first,
                     const GRImage_struct* second);
OVRA_API int ovraAndConstant(GRImage_struct* destination, const GRImage_struct* source,
                             PixelValue value);

/* ~(first & second) */
OVRA_API int ovraNand(GRImage_struct* destination, const GRImage_struct* first,
                      const GRImage_struct* second);
OVRA_API int ovraNandConstant(GRImage_struct* destination, const GRImage_struct* source,
                              PixelValue value);

/* first | second */
OVRA_API int ovraOr(GRImage_struct* destination, const GRImage_struct* first,
                    const GRImage_struct* second);
OVRA_API int ovraOrConstant(GRImage_struct* destination, const GRImage_struct* source,
                            PixelValue value);

/* ~(first | second) */
OVRA_API int ovraNor(GRImage_struct* destination, const GRImage_struct* first,
                     const GRImage_struct* second);
OVRA_API int ovraNorConstant(GRImage_struct* destination, const GRImage_struct* source,
                             PixelValue value);

/* first ^ second */
OVRA_API int ovraXor(GRImage_struct* destination, const GRImage_struct* first,
                     const GRImage_struct* second);
OVRA_API int ovraXorConstant(GRImage_struct* destination, const GRImage_struct* source,
                             PixelValue value);

/* ~(first ^ second) */
OVRA_API int ovraXnor(GRImage_struct* destination, const GRImage_struct* first,
                      const GRImage_struct* second);
OVRA_API int ovraXnorConstant(GRImage_struct* destination, const GRImage_struct* source,
                              PixelValue value);

/* first & ~second */
OVRA_API int ovraLogicalDifference(GRImage_struct* destination, const GRImage_struct* first,
                                   const GRImage_struct* second);
OVRA_API int ovraLogicalDifferenceConstant(GRImage_struct* destination,
                                           const GRImage_struct* source, PixelValue value);

/* Keeps the pixels, of any type, under the non-zero pixels of a U8 mask at its offset; all others
 * become 0. The destination may be the source or the mask; any other is left as it was when the
 * mask misses the source altogether. */
OVRA_API int ovraMask(GRImage_struct* destination, const GRImage_struct* source,
                      const GRImage_struct* mask);

OVRA_END
