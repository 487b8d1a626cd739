/* Colour pattern matching; ovra/colour_patterns.h has the rules. Setups are byte arrays, which a
 * failure empties. Unless told below, a value out of range gives its default, WHICH FOR THE FEATURE
 * MODE IS COLOURS ALONE, and an empty setup has all defaults. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* `colorsToIgnore` is a table of doubles with 58 columns. */
OVRA_API void GW_SetupLearnColorPattern(GWHandle setup, uint32_t learnMode, uint32_t featureMode,
                                        uint32_t ignoreMode, GWHandle colorsToIgnore,
                                        uint32_t saturationThreshold, GW_Error_struct* error);
OVRA_API void GW_LearnColorPattern(GW_GRImage_struct* image, GWHandle setup,
                                   GW_Error_struct* error);

/* `mode` and `strategy` count from 0 here. A mode of 2 fails, and `minimumContrast` is limited
 * to 0 to 255. */
OVRA_API void GW_SetupMatchColorPattern(GWHandle setup, uint32_t mode, uint32_t featureMode,
                                        uint32_t sensitivity, uint32_t strategy, int16_t subpixel,
                                        int32_t minimumContrast, float colorWeight,
                                        GWHandle angleRanges, GW_Error_struct* error);
/* As GW_MatchPattern, but a failure leaves the matches as they were. */
OVRA_API void GW_MatchColorPattern(const GW_GRImage_struct* image, GWHandle rectangle,
                                   const GW_GRImage_struct* templateImage, GWHandle setup,
                                   int32_t requested, float minimumScore, GWHandle matches,
                                   int32_t* matchCount, GW_Error_struct* error);

OVRA_END
