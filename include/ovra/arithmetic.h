/* Pixel-wise arithmetic on grey and RGB images; Add, Subtract, Multiply and Divide also take
 * complex ones.
 *
 * The destination may be a source. It must have the first source's type, and takes its size. The
 * second source has the same size, and the same type or one that it holds: U8 goes with every type,
 * I16 and U16 with float, all grey ones with complex, U16 and RGB32 with RGB-U64. A source of 0 x 0
 * pixels gives a copy of the other. The result of two images carries no calibration, overlays or
 * custom data, but a complex one has those of its first complex source. It has the bit depth of the
 * first or, if that has 1 to 8 bits, as a mask has, of the second.
 *
 * Integer results are limited to the range of their type. Colours are computed channel by channel;
 * a grey second source counts for all three. The fourth channel is the first source's, except that
 * Add, Subtract, Multiply and Divide of two RGB32 images compute it like the others and that
 * MultiplyConstant clears it in RGB32 images.
 *
 * `value` is read as a pixel of the source's type. For U8, I16 and U16 images it loses its
 * fraction, unless it is a factor or the divisor of a truncated quotient. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum RoundingMode_enum {
  OVRA_ROUND_NEAREST = 0, /* ties to the even integer */
  OVRA_ROUND_TRUNCATE = 1 /* toward zero */
} RoundingMode_enum;

/* first + second. The sources may come in either order: the destination has the richer type. A sum
 * keeps the bit depth, though it may need one bit more. Set it anew by ovraSetBitDepth, or a cast
 * to 8 bits makes all that is beyond it white. */
OVRA_API int ovraAdd(GRImage_struct* destination, const GRImage_struct* first,
                     const GRImage_struct* second);
OVRA_API int ovraAddConstant(GRImage_struct* destination, const GRImage_struct* source,
                             PixelValue value);

/* first - second. In U8 and U16 a negative difference is 0; to keep it, cast `first` to float,
 * or from U8 to I16. */
OVRA_API int ovraSubtract(GRImage_struct* destination, const GRImage_struct* first,
                          const GRImage_struct* second);
OVRA_API int ovraSubtractConstant(GRImage_struct* destination, const GRImage_struct* source,
                                  PixelValue value);

/* first x second, truncated; sources as for ovraAdd. U8 images ignore the sign of `value`. */
OVRA_API int ovraMultiply(GRImage_struct* destination, const GRImage_struct* first,
                          const GRImage_struct* second);
OVRA_API int ovraMultiplyConstant(GRImage_struct* destination, const GRImage_struct* source,
                                  PixelValue value);

/* first / second, truncated. Dividing by a pixel of 0 gives the end of the range (float: infinity)
 * on the side of the dividend, and 0 / 0 is 0 (float: NaN). A `value` of 0 counts as 1, and U8
 * images ignore its sign. In complex images either division by 0 gives NaN. */
OVRA_API int ovraDivide(GRImage_struct* destination, const GRImage_struct* first,
                        const GRImage_struct* second);
OVRA_API int ovraDivideConstant(GRImage_struct* destination, const GRImage_struct* source,
                                PixelValue value);

/* The same with a RoundingMode_enum. It counts for two U8, I16, U16 or RGB32 images of one type and
 * for a U8, I16 or U16 image and a value; other integer quotients are always truncated. To the
 * nearest, a `value` above the range of a U8 or U16 image counts as its end. */
OVRA_API int ovraDivide2(GRImage_struct* destination, const GRImage_struct* first,
                         const GRImage_struct* second, uint32_t rounding);
OVRA_API int ovraDivideConstant2(GRImage_struct* destination, const GRImage_struct* source,
                                 PixelValue value, uint32_t rounding);

/* The remainder of the truncated quotient, with the sign of the dividend. A pixel of 0 leaves the
 * dividend; a `value` of 0 counts as 1. */
OVRA_API int ovraModulo(GRImage_struct* destination, const GRImage_struct* first,
                        const GRImage_struct* second);
OVRA_API int ovraModuloConstant(GRImage_struct* destination, const GRImage_struct* source,
                                PixelValue value);

/* first x factor / second, truncated; the product is not limited to the range of the type. */
OVRA_API int ovraMulDiv(GRImage_struct* destination, const GRImage_struct* first,
                        const GRImage_struct* second, float factor);

/* |first - second|; sources as for ovraAdd. U8 images limit `value` to 0..255. */
OVRA_API int ovraAbsoluteDifference(GRImage_struct* destination, const GRImage_struct* first,
                                    const GRImage_struct* second);
OVRA_API int ovraAbsoluteDifferenceConstant(GRImage_struct* destination,
                                            const GRImage_struct* source, PixelValue value);

OVRA_END
