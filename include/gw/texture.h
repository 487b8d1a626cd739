/* The functions of ovra/texture.h and ovra/texture_defects.h. Records have no defaults here, and a
 * region may be NULL. Lists of bands and of features hold int32_t. */
#pragma once

#include "gw/classification.h"
#include "ovra/texture_defects.h"

OVRA_BEGIN

/* `matrix` is a table of doubles, and `featureValues` a list of them. */
OVRA_API void GW_CooccurrenceMatrix(const GW_GRImage_struct* image, const GW_ROI* roi,
                                    int32_t levels, const Point_struct* displacement,
                                    GWHandle features, GWHandle matrix, GWHandle featureValues,
                                    GW_Error_struct* error);

/* Tables of floats. A band that is not asked for stays as it is, but LL is filled with any band
 * that is made from it; one that is not chosen by its energy becomes empty. */
OVRA_API void GW_ExtractWaveletBanks(const GW_GRImage_struct* image, GWHandle ll, GWHandle lh,
                                     GWHandle hl, GWHandle hh, GWHandle llll, GWHandle lllh,
                                     GWHandle llhl, GWHandle llhh,
                                     const WaveletOptions_struct* options, GWHandle bands,
                                     GW_Error_struct* error);

/* An empty list of bands receives the chosen ones. `features` is a table of doubles. */
OVRA_API void GW_ExtractTextureFeatures(const GW_GRImage_struct* image, const GW_ROI* roi,
                                        const WindowOptions_struct* windowOptions,
                                        const WaveletOptions_struct* waveletOptions, GWHandle bands,
                                        const CooccurrenceOptions_struct* cooccurrenceOptions,
                                        uint8_t sliding, GWHandle features, GW_Error_struct* error);

OVRA_API void GW_ClassificationTextureDefectOptions(const ClassificationSessionNumber* session,
                                                    WindowOptions_struct* windowOptions,
                                                    WaveletOptions_struct* waveletOptions,
                                                    GWHandle bands,
                                                    CooccurrenceOptions_struct* cooccurrenceOptions,
                                                    uint8_t set, GW_Error_struct* error);

/* An empty destination means in place. */
OVRA_API void GW_DetectTextureDefect(const ClassificationSessionNumber* session,
                                     const GW_GRImage_struct* source,
                                     GW_GRImage_struct* destination, const GW_ROI* roi,
                                     int32_t coarseStep, int32_t fineStep, uint8_t defectValue,
                                     double minimumScore, GW_Error_struct* error);

OVRA_END
