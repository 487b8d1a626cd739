/* Pattern matching for the graphical environment; ovra/pattern_match.h has the rules. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"

OVRA_BEGIN

/* As ovraMatchPattern4. Each report is an array of clusters: position, rotation, scale, score and
 * an array of the four corners and the first one again. Gradients are refused for a template whose
 * presets give key 0 the value 3. */
OVRA_API void GW_MatchPattern4(const GW_GRImage_struct* image,
                               const GW_GRImage_struct* templateImage, uint32_t algorithm,
                               int32_t requested, float minimumScore, GWHandle ranges,
                               const GW_ROI* roi, GWHandle options, GWHandle pixelReport,
                               GWHandle calibratedReport, int32_t* matchCount,
                               GW_Error_struct* error);

OVRA_END
