/* The first generation of pattern matching; ovra/first_patterns.h has the rules. Setups are byte
 * arrays, and an empty one stands for the defaults. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

OVRA_API void GW_SetupLearnPattern(GWHandle setup, uint32_t learnMode, GW_Error_struct* error);
/* The default is to learn for shifted matches. */
OVRA_API void GW_LearnPattern(GW_GRImage_struct* image, GWHandle setup, GW_Error_struct* error);

/* `mode` is 0 for shifted matches and 1 for turned ones. A failure empties the setup. */
OVRA_API void GW_SetupMatchPattern(GWHandle setup, uint32_t mode, int32_t minimumContrast,
                                   int32_t subpixel, GWHandle angleRanges, GW_Error_struct* error);
/* `rectangle` holds left, top, right and bottom, or else is the whole image. `matches` is as for
 * GW_MatchPattern4, and emptied before the search. */
OVRA_API void GW_MatchPattern(const GW_GRImage_struct* image, GWHandle rectangle,
                              const GW_GRImage_struct* templateImage, GWHandle setup,
                              int32_t requested, float minimumScore, GWHandle matches,
                              int32_t* matchCount, GW_Error_struct* error);

OVRA_API void GW_SaveTemplateImage(const char* path, const GW_GRImage_struct* image,
                                   GW_Error_struct* error);
OVRA_API void GW_LoadTemplateImage(const char* path, GW_GRImage_struct* image,
                                   GW_Error_struct* error);

OVRA_END
