/* Finding colours in RGB32 and HSL32 images; ovra/colour_values.h has the modes. */
#pragma once

#include "ovra/regions.h"
#include "ovra/types.h"

OVRA_BEGIN

/* Both ends are inside, and are limited to 0..255. A reversed range is empty, but a reversed hue
 * range runs through 0 and excludes both ends. */
typedef struct ColorPlaneRange {
  int32_t minimum, maximum;
} ColorPlaneRange;

/* Pixels within all three ranges of a mode from 0 to 3 become the low byte of newValue, all others
 * 0. A NULL range is 0..255. The destination is U8, or the source, which then becomes U8. */
OVRA_API int ovraColorThreshold(GRImage_struct* destination, const GRImage_struct* source,
                                int32_t newValue, int32_t mode, const ColorPlaneRange* range1,
                                const ColorPlaneRange* range2, const ColorPlaneRange* range3);

/* The shares of the pixels in each HSL hue sector, first below the saturation threshold and then
 * from it up; the last two are the dark and the pale pixels. */
typedef struct ColorSpectrumInfo {
  int32_t count;
  int32_t saturation; /* the threshold as it was given; matching needs 0 to 255 */
  double* values;
} ColorSpectrumInfo;

/* Sensitivity 0, 1 or 2 gives 7, 14 or 28 sectors. 80 is a usual saturation threshold. A NULL or
 * empty region is the whole image; one that misses the image gives NaN, which matching refuses. The
 * result is for ovraDispose. */
OVRA_API ColorSpectrumInfo* ovraLearnColor(const GRImage_struct* image, const ROI_struct* roi,
                                           int32_t sensitivity, int32_t saturation);

/* A score for each contour, or one for the whole image. A hole is scored as a contour of its own
 * and stays part of the outer one, while ovraLearnColor leaves it out. The score is 1000 for equal
 * colours, 0 for none in common or in neighbouring bins, -1000 when either side has no pixels.
 * Shades of one sector count as equal: to hold a colour to a tolerance, compare the means that
 * ovraColorHistogram2 takes in mode 4. The spectrum has 16 to 60 finite values; a negative one has
 * its bin ignored. `count` may be NULL. The result is for ovraDispose. */
OVRA_API int32_t* ovraMatchColor(const GRImage_struct* image, const ColorSpectrumInfo* learnt,
                                 const ROI_struct* roi, int32_t* count);

OVRA_END
