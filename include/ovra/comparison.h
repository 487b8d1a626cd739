/* Pixel-wise average, minimum, maximum and comparisons of U8, I16, U16 and float images.
 *
 * Sizes, types and what the destination carries are as in ovra/arithmetic.h. Average, Min, Max and
 * OVRA_ZERO_WHERE_EQUAL take their sources in either order: the one of the richer type counts as
 * the first. For integer images `value` loses its fraction; it may lie outside their range. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum CompareRule_enum {
  OVRA_ZERO_WHERE_LESS = 0,
  OVRA_ZERO_WHERE_LESS_OR_EQUAL = 1,
  OVRA_ZERO_WHERE_EQUAL = 2,
  OVRA_ZERO_WHERE_GREATER_OR_EQUAL = 3,
  OVRA_ZERO_WHERE_GREATER = 4
} CompareRule_enum;

/* (first + second) / 2. A half is rounded up for two U8 images, and for a U8 or U16 image and a
 * `value` within its range; in other integer images it is rounded down. */
OVRA_API int ovraAverage(GRImage_struct* destination, const GRImage_struct* first,
                         const GRImage_struct* second);
OVRA_API int ovraAverageConstant(GRImage_struct* destination, const GRImage_struct* source,
                                 PixelValue value);

/* The smaller of the two. */
OVRA_API int ovraMin(GRImage_struct* destination, const GRImage_struct* first,
                     const GRImage_struct* second);
OVRA_API int ovraMinConstant(GRImage_struct* destination, const GRImage_struct* source,
                             PixelValue value);

/* The larger of the two. */
OVRA_API int ovraMax(GRImage_struct* destination, const GRImage_struct* first,
                     const GRImage_struct* second);
OVRA_API int ovraMaxConstant(GRImage_struct* destination, const GRImage_struct* source,
                             PixelValue value);

/* 0 where the first pixel stands to the second as `rule`, a CompareRule_enum, says; elsewhere the
 * first pixel. */
OVRA_API int ovraCompare(GRImage_struct* destination, const GRImage_struct* first,
                         const GRImage_struct* second, uint32_t rule);
OVRA_API int ovraCompareConstant(GRImage_struct* destination, const GRImage_struct* source,
                                 PixelValue value, uint32_t rule);

OVRA_END
