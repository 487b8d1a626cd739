/* Filters that compute each pixel from a window around it.
 *
 * The destination has the source's type and takes its size and attributes; it may be the source or
 * the mask. The mask may be NULL; beyond it, and where it is 0, the source is copied. A source that
 * is not const is any grey image with a border of half the window's longer side, rounded down
 * (ovraSetBorderSize); that border is filled with the image's mirror image. A window of even size
 * reaches further right and down, and a side below 1 counts as 1.
 *
 * The functions return 1, or 0 with the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* The weighted sum of the window, divided by `divisor`. The kernel holds rows x columns weights,
 * row after row, and is not mirrored; an even count loses its last row or column, and fewer than
 * three weights copy the source. A divisor of 0 is the sum of the weights, and one too near 0 is 1.
 * Integer results are truncated toward zero and limited to the type, so a gradient in a U8 image
 * shows only its positive side. They are exact when weights and divisor are whole; with weights
 * like 1/9, a flat image can lose a grey level. */
OVRA_API int ovraConvolve(GRImage_struct* destination, GRImage_struct* source, const float* kernel,
                          int rows, int columns, float divisor, const GRImage_struct* mask);

/* With OVRA_ROUND_NEAREST (0), U8 and I16 results are rounded when weights and divisor are whole
 * and there is no mask, unless the kernel has 40 or more weights that are equal but for the centre.
 * All others are truncated, as with OVRA_ROUND_TRUNCATE (1). */
OVRA_API int ovraConvolve2(GRImage_struct* destination, GRImage_struct* source, const float* kernel,
                           int rows, int columns, float divisor, const GRImage_struct* mask,
                           int rounding);

/* The size x size weights of a predefined kernel, for a divisor of 0; NULL if there is none. They
 * belong to the library and are not released. Numbers count from 0:
 *
 *   family       size 3  size 5  size 7
 *   0 gradient     32      16       8
 *   1 Laplacian     8       2       2
 *   2 smoothing     8       2       2
 *   3 Gaussian      6       1       1
 *
 * Gradients come in pairs, the second with 1 more in its centre, and turn counter-clockwise from
 * the east by 45 degrees a pair (90 in size 7). In size 3, 0 to 15 are Prewitt's and 16 to 31
 * Sobel's. */
OVRA_API const float* ovraGetKernel(int family, int size, int number);

/* The first, second and fourth look only up and left, so an edge shows right of or below a step. */
typedef enum EdgeFilterMethod_enum {
  OVRA_EDGE_DIFFERENCE = 0,          /* the largest from the left, upper left and upper pixel */
  OVRA_EDGE_VERTICAL_DIFFERENCE = 1, /* finds horizontal edges only */
  OVRA_EDGE_PREWITT = 2,             /* the larger of the two gradients, by 3 */
  OVRA_EDGE_ROBERTS = 3,             /* the larger diagonal difference */
  OVRA_EDGE_MEAN_DIFFERENCE = 4,     /* from the eight neighbours */
  OVRA_EDGE_SOBEL = 5                /* the larger of the two gradients, by 4 */
} EdgeFilterMethod_enum;

/* The strength of edges in grey levels, from a 3 x 3 window. */
OVRA_API int ovraEdgeFilter(GRImage_struct* destination, GRImage_struct* source, int method,
                            const GRImage_struct* mask);

typedef struct CannyOptions_struct {
  float sigma;          /* of the smoothing, in pixels, above 0; default 1 */
  float upperThreshold; /* the share of all pixels, 0 to 1, too weak to start an edge; 0.7 */
  float lowerThreshold; /* an edge goes on down to this fraction of that strength; 0.2 */
  int32_t windowSize;   /* odd, 1 to 257, best six sigmas or more; 9 */
} CannyOptions_struct;

/* Thin edges of a U8 image as 255 on 0; NULL options are the defaults. The first row and column
 * and the last two are always 0. The source needs no border. */
OVRA_API int ovraCannyEdgeFilter(GRImage_struct* destination, const GRImage_struct* source,
                                 const CannyOptions_struct* options);

/* The pixel of the window that has `rank` others before it in ascending order; the rank is limited
 * to 0..width x height - 1. A NaN pixel is refused. */
OVRA_API int ovraNthOrderFilter(GRImage_struct* destination, GRImage_struct* source, int width,
                                int height, int rank, const GRImage_struct* mask);

/* The middle rank; of two, the lower. */
OVRA_API int ovraMedianFilter(GRImage_struct* destination, GRImage_struct* source, int width,
                              int height, const GRImage_struct* mask);

/* Replaces a pixel by the mean of the others of its window, truncated for integers, when it differs
 * from that by more than `tolerance` percent (0 to 100) of it; a mean of 0 counts as 1 for this. */
OVRA_API int ovraLowPass(GRImage_struct* destination, GRImage_struct* source, int width, int height,
                         float tolerance, const GRImage_struct* mask);

/* 255 sum(I T) / sqrt(sum(I I) sum(T T)), truncated, inside the rectangle and 0 outside. All images
 * are U8. Pixel (width / 2, height / 2) of the pattern T lies on the pixel, and beyond the source I
 * lies 0. The means are not taken off, so even a poor match scores high. The destination may also
 * be the pattern. */
OVRA_API int ovraCorrelate(GRImage_struct* destination, const GRImage_struct* source,
                           const GRImage_struct* pattern, Rect_struct rectangle);

OVRA_END
