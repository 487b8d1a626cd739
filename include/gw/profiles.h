/* Series of grey levels for the graphical environment; ovra/profiles.h has the rules. */
#pragma once

#include "gw/regions.h"
#include "ovra/profiles.h"

OVRA_BEGIN

/* As ovraLinearAverages, into four arrays of float. `rectangle` holds int32_t left, top, right and
 * bottom; an edge that it lacks is the image's. If it misses the image, the arrays stay as they
 * are. */
OVRA_API void GW_LinearAverages(const GW_GRImage_struct* image, GWHandle rectangle,
                                GWHandle columns, GWHandle rows, GWHandle rising, GWHandle falling,
                                GW_Error_struct* error);
/* `families` holds uint32_t codes: 0 columns, 1 rows, 2 rising and 3 falling diagonals. Empty is
 * all. */
OVRA_API void GW_LinearAverages2(const GW_GRImage_struct* image, GWHandle rectangle,
                                 GWHandle families, GWHandle columns, GWHandle rows,
                                 GWHandle rising, GWHandle falling, GW_Error_struct* error);

typedef struct GW_ProfileReport {
  GWHandle values; /* float */
  RectBounds bounds;
  float minimum, maximum, mean, stdDev;
  uint32_t count;
} GW_ProfileReport;

/* As ovraLineProfile; `line` is the start and the end. */
OVRA_API void GW_LineProfile(const GW_GRImage_struct* image, const Point_struct line[2],
                             GW_ProfileReport* report, GW_Error_struct* error);

/* As ovraROIProfile; `points` is an array of Point_struct. A NULL region is an empty one. */
OVRA_API void GW_ROIProfile(const GW_GRImage_struct* image, const GW_ROI* roi,
                            GW_ProfileReport* report, GWHandle points, GW_Error_struct* error);

/* As ovraDetectExtremes, with arrays of double; any kind but 0 means valleys. */
OVRA_API void GW_PeakValleyDetect(GWHandle values, double threshold, int32_t width, int32_t kind,
                                  int32_t* count, GWHandle locations, GWHandle amplitudes,
                                  GWHandle secondDerivatives, GW_Error_struct* error);

OVRA_END
