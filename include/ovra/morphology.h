/* Morphology: changing an image by a small shape.
 *
 * In a binary image, which is U8, every pixel but 0 is object. The destination has the source's
 * type and takes its size and attributes; it may be the source. The functions return 1, or 0 with
 * the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* The values that are not 0 make the shape. Its middle lies on the pixel, and it is never mirrored:
 * an opening or a closing by an unsymmetric shape also shifts. An even count of columns or rows
 * loses its last one. NULL in place of an element is 3 x 3 ones on the square grid.
 *
 * On the hexagonal grid, odd image rows lie half a pixel to the right. The element's row at
 * distance d from the middle then counts with its columns - d values from column d / 2 on, so that
 * 3 x 3 ones cover a pixel and its six neighbours. */
typedef struct StructuringElement_struct {
  int32_t columns, rows;
  int32_t hexagonal;
  const int32_t* values; /* row after row */
} StructuringElement_struct;

/* COC is the closing of the opening of the closing, and OCO its opposite. A pixel matches when the
 * shape lies on object and the rest of the element on background. */
typedef enum MorphologyOperation_enum {
  MorphAutoMedian = 0,     /* binary: COC and OCO; grey: the source limited to OCO..COC */
  MorphClosing = 1,        /* dilation, then erosion */
  MorphDilation = 2,       /* the largest pixel under the shape */
  MorphErosion = 3,        /* the smallest */
  MorphGradient = 4,       /* dilation without erosion */
  MorphOuterGradient = 5,  /* dilation without source */
  MorphInnerGradient = 6,  /* source without erosion */
  MorphHitOrMiss = 7,      /* the pixels that match */
  MorphOpening = 8,        /* erosion, then dilation */
  MorphProperClosing = 9,  /* the larger of source and OCO */
  MorphProperOpening = 10, /* the smaller of source and COC */
  MorphThickening = 11,    /* source with the pixels that match */
  MorphThinning = 12       /* source without them */
} MorphologyOperation_enum;

/* Binary morphology; the result holds 0 and 1. The source needs a border of half the element's
 * longer side, rounded down, which is filled from its edge pixels. An empty element is refused; one
 * of zeros dilates to 0 and erodes to 1. */
OVRA_API int ovraMorphology(GRImage_struct* destination, GRImage_struct* source, int operation,
                            const StructuringElement_struct* element);

/* The same for grey images. Operations 4 to 7 give the opening, 11 and 12 the proper opening. The
 * element has at least three positions; one of zeros copies the source. NaN pixels do not count. */
OVRA_API int ovraGrayMorphology(GRImage_struct* destination, GRImage_struct* source, int operation,
                                const StructuringElement_struct* element);

/* Repeats a dilation or an erosion `count` times; below 1 these copy the source. */
OVRA_API int ovraGrayMorphology2(GRImage_struct* destination, GRImage_struct* source, int operation,
                                 const StructuringElement_struct* element, int count);

OVRA_END
