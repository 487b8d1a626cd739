/* The second generation of pattern matching for the graphical environment; ovra/sample_matching.h
 * has the rules. A setup is an array of bytes; an empty one stands for the defaults, and a function
 * that fails to write one leaves it empty. Matches are clusters as for GW_MatchPattern4. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"

OVRA_BEGIN

OVRA_API void GW_SetupLearnPattern2(GWHandle setup, uint32_t learnMode, GW_Error_struct* error);

/* The lists hold AdvancedSetupDataOption_struct. The ids count the fields of
 * LearnPatternShiftOptions and LearnPatternRotationOptions from 0. The private form takes one more
 * in each list: 0 there leaves the numbers of samples unrounded. */
OVRA_API void GW_AdvancedSetupLearnPattern2(GWHandle setup, GWHandle shiftOptions,
                                            GWHandle rotationOptions, GW_Error_struct* error);
OVRA_API void GW_AdvancedSetupLearnPattern2_Private(GWHandle setup, GWHandle shiftOptions,
                                                    GWHandle rotationOptions,
                                                    GW_Error_struct* error);

OVRA_API void GW_LearnPattern2(GW_GRImage_struct* image, GWHandle setup, GW_Error_struct* error);
OVRA_API void GW_LearnPattern3(GW_GRImage_struct* image, GWHandle setup,
                               const GW_GRImage_struct* mask, GW_Error_struct* error);

/* `mode` is 0 for shifted and 1 for turned matches; `ranges` holds RotationAngleRange. */
OVRA_API void GW_SetupMatchPattern2(GWHandle setup, uint32_t mode, int32_t minimumContrast,
                                    int32_t subpixel, GWHandle ranges, GW_Error_struct* error);

/* A list with entries also sets its mode; with rotation options the shift options are ignored.
 *
 *   shift     0 minimum contrast, 1 sub-pixel, 2 its steps, 3 its tolerance, 4 candidates,
 *             5 reduction factor, 6 window, 7 keep what ovraCalculateDefectMap needs
 *   rotation  0 and 1 alike, 2 search level, 3 to 7 as 2 to 6 above, 8 angle step, 9 and 10 as 7
 *
 * In the private form, rotation option 9 is a value from 0 to 1000 without effect. A search that
 * finds nothing keeps nothing, so the defect maps are then still those of an earlier one. */
OVRA_API void GW_AdvancedSetupMatchPattern2(GWHandle setup, GWHandle shiftOptions,
                                            GWHandle rotationOptions, GW_Error_struct* error);
OVRA_API void GW_AdvancedSetupMatchPattern2_Private(GWHandle setup, GWHandle shiftOptions,
                                                    GWHandle rotationOptions,
                                                    GW_Error_struct* error);

/* `rectangle` holds left, top, right and bottom; any other number of values means the image. */
OVRA_API void GW_MatchPattern2(const GW_GRImage_struct* image, GWHandle rectangle,
                               const GW_GRImage_struct* templateImage, GWHandle setup,
                               int32_t requested, float minimumScore, GWHandle matches,
                               int32_t* matchCount, GW_Error_struct* error);
OVRA_API void GW_MatchPattern3(const GW_GRImage_struct* image, const GW_ROI* roi,
                               const GW_GRImage_struct* templateImage, GWHandle setup,
                               int32_t requested, float minimumScore, GWHandle matches,
                               int32_t* matchCount, GW_Error_struct* error);
OVRA_API void GW_RefineMatches(const GW_GRImage_struct* image,
                               const GW_GRImage_struct* templateImage, GWHandle setup,
                               GWHandle matches, GWHandle refined, const void* unused,
                               GW_Error_struct* error);

OVRA_END
