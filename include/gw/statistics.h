/* Statistics of grey images for the graphical environment; ovra/statistics.h has the rules. */
#pragma once

#include "gw/types.h"
#include "ovra/statistics.h"

OVRA_BEGIN

typedef struct GW_HistogramReport {
  GWHandle histogram; /* int32_t */
  float min, max, start, width, mean, stdDev;
  int32_t numPixels;
} GW_HistogramReport;

/* Both as ovraHistogram. */
OVRA_API void GW_Histogram(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                           int32_t classCount, const GW_FloatRange* range,
                           GW_HistogramReport* report, GW_Error_struct* error);
OVRA_API void GW_Histograph(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                            int32_t classCount, const GW_FloatRange* range,
                            GW_HistogramReport* report, GW_Error_struct* error);

/* As ovraBlockStatistics, into an array of BlockStatisticReport_struct. A block may be larger than
 * the image. */
OVRA_API void GW_BlockStatistics(const GW_GRImage_struct* image, const BlockSize* size,
                                 int32_t findExtremes, GWHandle reports, int32_t* columns,
                                 int32_t* rows, GW_Error_struct* error);

OVRA_END
