/* Levelling uneven light and uneven pixel gain, in U8, I16 and U16 images.
 *
 * Here the source comes before the destination, which has its type, takes its size and may be the
 * source. A region is optional; it must be closed and begin with a plain or rotated rectangle. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Never NULL; {1, 0, 0} suits most. */
typedef struct FlatFieldCorrectionOptions {
  float scale; /* of the result; 0 or less stands for 1 */
  /* Non-zero: the column means of flat field and dark image serve every row, as for a line-scan
   * camera. They may have any height. */
  int32_t byRow;
  /* Non-zero: the factors and a copy of the dark image stay on the flat field, until its pixels
   * change, and ovraWriteLumenoFile stores them with it. Later calls with the same byRow use them,
   * whatever their own scale and dark image. 0 removes them. */
  int32_t storeTable;
} FlatFieldCorrectionOptions;

/* destination = (source - dark) x K / (flatField - dark), truncated; the result and both
 * differences are limited to the type. Where the divisor is 0 the factor is 1. 12-bit pixels can
 * pass 4095, which ovraLearnPattern6 may refuse: a smaller scale keeps them below.
 *
 * The flat field shows an evenly lit, plain scene and `dark`, which may be NULL, no light at all.
 * Both have the source's type and size. K is the scale times the median of the distinct values of
 * flatField - dark: the upper of two middle ones, but the lower if there are only two values. By
 * row it is the scale times their mean. As the result is truncated, the flat field itself comes out
 * as K or K - 1. Pixels outside the region are copied.
 *
 * Threads may share a flat field. */
OVRA_API int ovraFlatFieldCorrection(const GRImage_struct* source, GRImage_struct* destination,
                                     const GRImage_struct* flatField, const GRImage_struct* dark,
                                     const ROI_struct* roi,
                                     const FlatFieldCorrectionOptions* options);

/* Never NULL; {0, 0, 2} takes every pixel. */
typedef struct FlatFieldModelParameters_struct {
  /* Only about so many columns and rows are sampled, the last ones among them. That is for smooth
   * surfaces: on woven cloth, 60 x 60 leave the edges up to 12 percent off. Rows outside 2 to the
   * height mean all rows; columns outside 2 to the width mean all pixels. */
  int32_t gridColumns, gridRows;
  int32_t polynomialOrder; /* limited to 1 to 9; 2 suits vignetting */
} FlatFieldModelParameters_struct;

typedef enum FlatFieldRejectionMethod_enum {
  OVRA_REJECT_BELOW_FIT = 0,             /* pixels below a preliminary fit, or below 2 */
  OVRA_REJECT_BACKGROUND_CORRECTION = 1, /* dark objects of ovraLocalThreshold's method 1 */
  OVRA_REJECT_MEAN_AND_DEVIATION = 2     /* those of its method 0 */
} FlatFieldRejectionMethod_enum;

/* Keeps dark objects, such as print, out of the fit. {1, 1, 2, 32, 32, 0.2} is a good start where
 * there are any. On a plain surface take {0}, which rejects nothing: the other then rejects noise,
 * and leaves the corners up to 9 grey levels off. Never NULL.
 *
 * Make the window twice as wide as the widest object: the model was then up to 2 % off by method 1,
 * and up to 99 % where the object was wider than the window. Within it the light must change much
 * less than the objects stand out, or its troughs are rejected too. Method 1 keeps objects of less
 * than half the others' contrast. */
typedef struct FlatFieldRejectionOptions_struct {
  int32_t enabled;
  int32_t method;           /* FlatFieldRejectionMethod_enum */
  int32_t preliminaryOrder; /* method 0; limited to 1 or 2 */
  int32_t windowWidth, windowHeight;
  double deviationFactor; /* 0 to 1; acts in method 2 alone, the window also in method 1 */
} FlatFieldRejectionOptions_struct;

/* Makes a flat field without a reference shot: fits a polynomial to the source, which has at least
 * 32 pixels, and writes it into `model`, rounded. The region limits only where it is written; the
 * rest is 0. Terms that the samples leave open are left out, the highest first.
 *
 * With a mask, only its non-zero pixels are samples. It has the source's size and is U8 or, without
 * rejection, also I16 or U16. A pixel on the image's edge that is masked or rejected counts all the
 * same, with the mean of the samples: that steadies the fit, and bends it where the light at the
 * edge is far from the mean. */
OVRA_API int ovraEstimateFlatFieldModel(const GRImage_struct* source, GRImage_struct* model,
                                        const GRImage_struct* mask, const ROI_struct* roi,
                                        const FlatFieldModelParameters_struct* parameters,
                                        const FlatFieldRejectionOptions_struct* rejection);

OVRA_END
