/* Histograms of the three planes of an RGB32 or HSL32 image, under a U8 mask if there is one. Each
 * function returns a result for ovraDispose. */
#pragma once

#include "ovra/colour_values.h"
#include "ovra/statistics.h"

OVRA_BEGIN

typedef struct ColorHistogramResult_struct {
  HistogramReport_struct plane1, plane2, plane3;
} ColorHistogramResult_struct;

typedef struct ValueRange {
  float minimum, maximum;
} ValueRange;

/* Modes 0 to 3. `classCount` is limited to 1 to 256; without counted pixels there are no classes.
 * Mean and deviation of a hue are taken around the circle. This version sums in single precision.
 */
OVRA_API ColorHistogramResult_struct* ovraColorHistogram(const GRImage_struct* image,
                                                         int32_t classCount, int32_t mode,
                                                         const GRImage_struct* mask);

/* All six modes. In the CIE modes any number of classes spans the values that occur. Each class
 * costs 4 bytes a plane and no limit is set, so bound a count that comes from outside. */
OVRA_API ColorHistogramResult_struct* ovraColorHistogram2(const GRImage_struct* image,
                                                          int32_t classCount, int32_t mode,
                                                          const WhiteReference* white,
                                                          const GRImage_struct* mask);

/* When all three ranges are given, only pixels within them count; the CIE modes refuse ranges that
 * exclude anything. Ends lose their fraction and are included. A maximum of 0 means no limit, and a
 * negative or NaN one selects nothing. A reversed hue range runs through 0 and excludes both ends.
 */
OVRA_API ColorHistogramResult_struct* ovraColorHistogram3(
    const GRImage_struct* image, int32_t classCount, int32_t mode, const WhiteReference* white,
    const ValueRange* range1, const ValueRange* range2, const ValueRange* range3,
    const GRImage_struct* mask);

OVRA_END
