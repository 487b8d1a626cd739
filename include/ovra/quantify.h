/* The weight of a grey image and of its regions: centre of gravity and grey-level statistics.
 * A function that fails returns 0 or NULL, with the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* The centre of the pixels, weighted by their values, which may be negative. `mask` is NULL or a U8
 * image at its offset. With a total weight of 0 the result is the middle pixel, of two the second,
 * of the image or of its part under the mask's rectangle. */
OVRA_API int ovraCentroid(const GRImage_struct* image, PointFloat* centre,
                          const GRImage_struct* mask);

typedef struct RegionStatistics_struct {
  float mean, stdDev; /* of the population */
  float min, max;
  float area; /* by the image's pixel size if it has a unit, else in pixels */
  int32_t numPixels;
  float percent; /* of the image's pixels */
} RegionStatistics_struct;

typedef struct RegionStatisticsReport_struct {
  RegionStatistics_struct global;
  RegionStatistics_struct* regions;
  uint32_t regionCount;
} RegionStatisticsReport_struct;

/* `labels` is a U8, I16 or U16 image at its offset, read as unsigned, such as ovraLabel2 makes.
 * regions[k] is about the pixels under label k + 1, up to the largest label, and all 0 if there are
 * none. `global` is about all regions together; without pixels its mean and deviation are NaN. With
 * `labels` NULL it is about the whole image, and there is no region. The result is for
 * ovraDispose. */
OVRA_API RegionStatisticsReport_struct* ovraQuantify(const GRImage_struct* image,
                                                     const GRImage_struct* labels);

typedef struct RegionStatistics2_struct {
  float mean, stdDev, min, max;
  float area; /* through the image's calibration if it has one, else in pixels */
  int32_t numPixels;
  float percent;
  int32_t calibrationValid; /* 1 when the area can be relied on */
} RegionStatistics2_struct;

typedef struct RegionStatisticsReport2_struct {
  RegionStatistics2_struct global;
  RegionStatistics2_struct* regions; /* NULL when there is none */
  uint32_t regionCount;
} RegionStatisticsReport2_struct;

/* The same with areas through the calibration. Of `global`, the extremes too are NaN where no pixel
 * has a label, and the mean of an empty image is 0. */
OVRA_API RegionStatisticsReport2_struct* ovraQuantify2(const GRImage_struct* image,
                                                       const GRImage_struct* labels);

OVRA_END
