/* Pattern templates for the graphical environment; ovra/pattern_learning.h has the rules. Option
 * lists are arrays of AdvancedSetupDataOption_struct. */
#pragma once

#include "gw/types.h"
#include "ovra/pattern_learning.h"

OVRA_BEGIN

/* A failure does not reset the results. The sixth form needs the bit depth of a 16-bit image. */
OVRA_API void GW_LearnPattern4(GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                               uint32_t learnMode, const RotationAngleRange* angleRange,
                               GWHandle options, LearnPattern4Results* results,
                               GW_Error_struct* error);
OVRA_API void GW_LearnPattern5(GW_GRImage_struct* image, const GW_GRImage_struct* secondImage,
                               const GW_GRImage_struct* mask, uint32_t learnMode,
                               const RotationAngleRange* angleRange, GWHandle options,
                               LearnPattern4Results* results, GW_Error_struct* error);
OVRA_API void GW_LearnPattern6(GW_GRImage_struct* image, const GW_GRImage_struct* secondImage,
                               const GW_GRImage_struct* mask, uint32_t learnMode,
                               const RotationAngleRange* angleRange, GWHandle options,
                               LearnPattern4Results* results, GW_Error_struct* error);

OVRA_API void GW_GetTemplateInformation(const GW_GRImage_struct* image, GW_GRImage_struct* mask,
                                        int32_t kind, TemplateLevels* levels,
                                        TemplateOffsets* offsets, GW_Error_struct* error);
OVRA_API void GW_GetTemplateInformation2(const GW_GRImage_struct* image, GW_GRImage_struct* mask,
                                         GW_GRImage_struct* secondImage, int32_t kind,
                                         TemplateLevels* levels, TemplateOffsets* offsets,
                                         GW_Error_struct* error);
OVRA_API void GW_GetTemplateInformation3(const GW_GRImage_struct* image, GW_GRImage_struct* mask,
                                         GW_GRImage_struct* secondImage, int32_t kind,
                                         TemplateOffsets* offsets, GWHandle kindOptions,
                                         TemplateLevels* levels, GWHandle commonOptions,
                                         GW_Error_struct* error);

/* The lower and upper end of the learnt range of kind 2 or 3, or with 0 of the first that has one;
 * (0, 0) without. Other kinds give (0, 360). */
OVRA_API void GW_PrivGetPMTemplateLearnAngles(const GW_GRImage_struct* image, int32_t kind,
                                              int32_t angles[2], GW_Error_struct* error);

/* Shows what a gradient template would learn at this angle. Each of the levelCount images, at most
 * 10, in the array of GW_GRImage_struct becomes a float image of one level: the gradient magnitude
 * at the chosen points and 0 elsewhere. An edgePercentage below 1 goes by the level. */
OVRA_API void GW_PrivGetGradientPyramidInformation(const GW_GRImage_struct* image,
                                                   const GW_GRImage_struct* mask, int32_t degrees,
                                                   int32_t levelCount, GWHandle levelImages,
                                                   const int32_t* edgePercentage,
                                                   GW_Error_struct* error);

/* Answers 0. */
OVRA_API void GW_IsSIPMFeatureAvailable(uint32_t* available);

/* `list` is the algorithm less 1, or 3 for edge-point geometric options, whose ids are raised by
 * 300. */
OVRA_API void GW_SetPatternMatchingAdvancedOptions(GW_GRImage_struct* image, uint32_t list,
                                                   GWHandle options, GW_Error_struct* error);
OVRA_API void GW_SetPatternMatchPresetOptions(GW_GRImage_struct* image, uint32_t operation,
                                              GWHandle presets, GW_Error_struct* error);

/* Applies options to the setup bytes of feature-based geometric matching, in place. */
OVRA_API void GW_AdvancedSetupMatchPattern3_Private(GWHandle setupData, GWHandle options,
                                                    GW_Error_struct* error);

/* `mask` becomes the mask with which the sample points were learnt, or an empty U8 image. */
OVRA_API void GW_GetTemplateMask(const GW_GRImage_struct* templateImage, GW_GRImage_struct* mask,
                                 GW_Error_struct* error);

OVRA_END
