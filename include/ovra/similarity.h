/* How alike two images are, and which particles have a given shape. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* The means of the two factors of the structural similarity index; 1 where the images agree. */
typedef struct SSIMComponents {
  double luminance, contrastStructure;
} SSIMComponents;

/* The structural similarity index of two U8 images of one size, from means, variances and the
 * covariance under a Gaussian window (sigma 1.5) whose side is odd and fits into the images.
 *
 * `score`, -1 to 1, is the mean over all windows that lie inside. `map` becomes a float image of
 * the same size, with each window's index at its centre and 1 in the frame around the centres; it
 * may be one of the two images. No pointer may be NULL.
 *
 * Returns 1, or 0 with the reason in ovraGetLastError. */
OVRA_API int ovraNormalSSIM(const GRImage_struct* first, const GRImage_struct* second,
                            GRImage_struct* map, int32_t windowSize, double* score,
                            SSIMComponents* components);

/* As ovraNormalSSIM, with a window of equal weights and gradient magnitudes in place of variances;
 * the score is 0 to 1. The side may be even: the centre is then the upper left of four pixels. */
OVRA_API int ovraFastSSIM(const GRImage_struct* first, const GRImage_struct* second,
                          GRImage_struct* map, int32_t windowSize, double* score,
                          SSIMComponents* components);

typedef struct ShapeReport2_struct {
  Rect_struct bounds;
  PointFloat centroid;
  int32_t size; /* pixels */
  double score; /* 1000 for the template's own shape, 1 at the tolerance */
} ShapeReport2_struct;

typedef struct ShapeReport_struct {
  Rect_struct bounds;
  Point_struct centroid; /* rounded down */
  int32_t size;
  double score;
} ShapeReport_struct;

/* Finds the particles of `source` that have the shape of the template, wherever they lie and
 * however they are turned: those whose seven moment invariants lie no further from the template's
 * than `tolerance` (0 to infinity) times the length of the template's. Unless scaleInvariant is
 * set, their area must also differ from the template's by less than a tenth. A tolerance of 0.04
 * is a start; at 0.05, discs pass for squares of about their area, and a D does at 0.01 already. A
 * mirror image scores almost as the shape itself: this does not tell left from right.
 *
 * The source, with its border, is as for ovraLabel. The template is U8 and holds only 0 and 1, not
 * 255; all its ones are one shape. The destination has the source's type and takes its size; it may
 * be the source. It shows the matches numbered from 1 in raster order, up to the largest value of
 * its type, and 0 elsewhere.
 *
 * Returns one report for each match, to be released with ovraDispose, or NULL with the reason in
 * ovraGetLastError and a count of 0. matchCount may be NULL. */
OVRA_API ShapeReport2_struct* ovraMatchShape2(GRImage_struct* destination, GRImage_struct* source,
                                              const GRImage_struct* templateImage,
                                              int scaleInvariant, int connectivity8,
                                              double tolerance, int32_t* matchCount);

/* As ovraMatchShape2, with centroids in whole pixels. */
OVRA_API ShapeReport_struct* ovraMatchShape(GRImage_struct* destination, GRImage_struct* source,
                                            const GRImage_struct* templateImage, int scaleInvariant,
                                            int connectivity8, double tolerance,
                                            int32_t* matchCount);

OVRA_END
