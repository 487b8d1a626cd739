/* The functions of ovra/colour_classifier.h for the sessions of gw/classification.h. No record may
 * be NULL. */
#pragma once

#include "gw/classification.h"
#include "ovra/colour_classifier.h"

OVRA_BEGIN

/* With `set` 0 this fills the record. Otherwise it stores it unchecked: a bad resolution fails the
 * training. */
OVRA_API void GW_ClassificationColorOptions(const ClassificationSessionNumber* session,
                                            ColorClassifierOptions_struct* options, uint8_t set,
                                            GW_Error_struct* error);

/* `mask` receives 520 int32_t: 1 for each feature that the trained session compares, else 0. */
OVRA_API void GW_ColorClassifierGetMask(const ClassificationSessionNumber* session, GWHandle mask,
                                        GW_Error_struct* error);

typedef struct GW_ClassLabel {
  GWHandle className;
  uint32_t label;
} GW_ClassLabel;

/* `labels` and `foundLabels` are lists of GW_ClassLabel. The region may be NULL, but `labelImage`
 * must name an image. */
OVRA_API void GW_SupervisedColorSegmentation(const ClassificationSessionNumber* session,
                                             const GW_GRImage_struct* source,
                                             GW_GRImage_struct* labelImage, const GW_ROI* roi,
                                             GWHandle labels, uint32_t maxDistance,
                                             uint32_t minimumScore,
                                             const ColorSegmentationOptions_struct* options,
                                             GWHandle foundLabels, GW_Error_struct* error);

OVRA_API void GW_GetColorSegmentationMaxDistance(const ClassificationSessionNumber* session,
                                                 const ColorSegmentationOptions_struct* options,
                                                 uint32_t mode, int32_t* maxDistance,
                                                 GW_Error_struct* error);

OVRA_END
