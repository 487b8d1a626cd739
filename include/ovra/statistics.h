/* Statistics of U8, I16, U16 and float images. Standard deviations are those of the population.
 * Each function returns a result for ovraDispose, or NULL with the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* When no pixel was counted, the numbers from `min` on are 0. */
typedef struct HistogramReport_struct {
  int32_t* histogram; /* the pixels of each class */
  int32_t classCount;
  float min, max;     /* of the counted pixels */
  float start, width; /* where the first class begins, and the width of each */
  float mean, stdDev;
  int32_t numPixels;
} HistogramReport_struct;

/* Counts the pixels within [minimum, maximum] in `classCount` classes of equal width; that number
 * is limited to at least 1, and to at most 256 for U8. For integer images the range loses its
 * fractions, is limited to the type's and holds maximum - minimum + 1 levels: [0, 255] in 4 classes
 * has a width of 64. For U8 a maximum of 0 means 255; for the others (0, 0) means the range of the
 * pixels. `mask` is NULL, or a U8 image at its offset that is not 0 over the pixels to count. */
OVRA_API HistogramReport_struct* ovraHistogram(const GRImage_struct* image, int32_t classCount,
                                               float minimum, float maximum,
                                               const GRImage_struct* mask);

typedef struct BlockSize {
  int32_t width, height;
} BlockSize;

typedef struct BlockStatisticReport_struct {
  double mean, stdDev;
  double min, max; /* 0 unless asked for */
} BlockStatisticReport_struct;

typedef struct BlockStatisticsResult {
  BlockStatisticReport_struct* reports; /* row after row */
  int32_t count, columns, rows;
} BlockStatisticsResult;

/* Measures each block of a grid; the last column and row hold what is left of the image. A block
 * has from 1 pixel to the size of the image. Minimum and maximum are found if findExtremes is above
 * 0. */
OVRA_API BlockStatisticsResult* ovraBlockStatistics(const GRImage_struct* image, BlockSize size,
                                                    int32_t findExtremes);

OVRA_END
