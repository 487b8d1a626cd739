/* Keypoints for the graphical environment; see ovra/keypoints.h. Lists of keypoints hold
 * PointFloat, and lists of descriptors hold arrays of 64 bytes. Images are only read. */
#pragma once

#include "gw/regions.h"
#include "ovra/keypoints.h"

OVRA_BEGIN

/* `strengths` receives doubles and `realWorldValid` int32_t, none without a calibration. */
OVRA_API void GW_FastDetection(const GW_GRImage_struct* image, const GW_ROI* roi, int32_t threshold,
                               int32_t nonMaxSuppression, GWHandle keypoints, GWHandle strengths,
                               GWHandle realWorldKeypoints, GWHandle realWorldValid,
                               GW_Error_struct* error);
OVRA_API void GW_CornerDetection(const GW_GRImage_struct* image, const GW_ROI* roi,
                                 const CornerDetectionOptions_struct* options,
                                 int32_t pyramidLevels, GWHandle keypoints, GWHandle strengths,
                                 GWHandle realWorldKeypoints, GWHandle realWorldValid,
                                 GW_Error_struct* error);

/* `keypoints` loses those that get no descriptor. */
OVRA_API void GW_FeatureDescription(const GW_GRImage_struct* image, GWHandle keypoints,
                                    int32_t descriptorType, GWHandle descriptors,
                                    GW_Error_struct* error);

/* `matches` receives FeatureMatch_struct, `distances` doubles and `transform` 3 x 3 doubles. With
 * no match the lists are empty, and the transform is the fit of all candidates or the identity. */
OVRA_API void GW_FeatureMatching(GWHandle keypoints1, GWHandle keypoints2, GWHandle descriptors1,
                                 GWHandle descriptors2, double distanceLimit, double tolerance,
                                 GWHandle matches, GWHandle distances, GWHandle transform,
                                 GW_Error_struct* error);

/* The numbers come in another order than in C. `features` receives floats. */
OVRA_API void GW_FeatureExtraction(const GW_GRImage_struct* image, const GW_ROI* roi,
                                   int32_t cellsX, int32_t cellsY, int32_t bins, int32_t method,
                                   GWHandle features, GW_Error_struct* error);

OVRA_END
