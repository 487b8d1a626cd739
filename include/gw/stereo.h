/* Binocular stereo for the graphical environment; ovra/stereo.h describes it. Sessions are named by
 * the numbers 1 to 256. `confidence` and `depthError` are optional. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/stereo.h"

OVRA_BEGIN

OVRA_API void GW_3DLumenoCreateBinocularStereoSession(uint32_t* session, GW_Error_struct* error);
/* Also when an error comes in. Sets the number to 0. */
OVRA_API void GW_3DLumenoDisposeBincocularStereoSession(uint32_t* session, GW_Error_struct* error);
/* A number that names no session is replaced by that of a new one, or by 0 after a failure. */
OVRA_API void GW_3DLumenoReadBincocularStereoFile(uint32_t* session, GWHandle path,
                                                  GWHandle description, GW_Error_struct* error);
/* A description of more than 255 bytes is refused. */
OVRA_API void GW_3DLumenoWriteBincocularStereoFile(const uint32_t* session, GWHandle path,
                                                   uint32_t unused, GWHandle description,
                                                   GW_Error_struct* error);

/* `scaling` may lie anywhere from 0 to 1. */
OVRA_API void GW_Lumeno3DLearnBincocularStereoCalibration(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    uint32_t buildTables, uint32_t unrectifiedGeometry, float scaling,
    double* maxReprojectionDistance, double* reprojectionScore, double* maxEpipolarDistance,
    double* epipolarScore, GW_Error_struct* error);
/* `T` is a list of doubles, the others are tables. The regions are replaced. */
OVRA_API void GW_Lumeno3DBincocularGetCalibrationInfo(const uint32_t* session, GWHandle R,
                                                      GWHandle T, GWHandle E, GWHandle F,
                                                      GWHandle Q, GW_ROI* leftRegion,
                                                      GW_ROI* rightRegion, GW_Error_struct* error);
OVRA_API void GW_Lumeno3DBincocularStereoGetRectifiedImage(const uint32_t* session,
                                                           const GW_GRImage_struct* source,
                                                           GW_GRImage_struct* destination,
                                                           uint32_t camera, uint32_t interpolation,
                                                           GW_Error_struct* error);

/* The forms without 2 never keep the left band. Their semi-global confidence has one scale, that
 * of a window of 7 and five paths, whatever the options. */
OVRA_API void GW_Lumeno3DBinocularStereoCorrespondenceUsingBM(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    GW_GRImage_struct* disparity, GW_GRImage_struct* confidence, uint32_t unused,
    const PrefilterOptions_struct* prefilter, const BlockMatchingOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, GW_Error_struct* error);
OVRA_API void GW_Lumeno3DBinocularStereoCorrespondenceUsingBM2(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    GW_GRImage_struct* disparity, GW_GRImage_struct* confidence, uint32_t unused,
    const PrefilterOptions_struct* prefilter, const BlockMatchingOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, uint32_t keepLeftBand,
    GW_Error_struct* error);
OVRA_API void GW_Lumeno3DBinocularStereoCorrespondenceUsingSGBM(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    GW_GRImage_struct* disparity, GW_GRImage_struct* confidence, uint32_t unused,
    uint32_t preFilterCap, const SGBMOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, GW_Error_struct* error);
OVRA_API void GW_Lumeno3DBinocularStereoCorrespondenceUsingSGBM2(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    GW_GRImage_struct* disparity, GW_GRImage_struct* confidence, uint32_t unused,
    uint32_t preFilterCap, const SGBMOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, uint32_t keepLeftBand,
    GW_Error_struct* error);

OVRA_API void GW_Lumeno3DBincocularStereoGetDepthImage(
    const uint32_t* session, const GW_GRImage_struct* disparity, GW_GRImage_struct* depth,
    GW_GRImage_struct* depthError, uint32_t unused, float invalid, double minDepth, double maxDepth,
    GW_Error_struct* error);
OVRA_API void GW_Lumeno3DBincocularStereoGetDepthPlanes(const uint32_t* session,
                                                        const GW_GRImage_struct* disparity,
                                                        GW_GRImage_struct* x, GW_GRImage_struct* y,
                                                        GW_GRImage_struct* z, uint32_t unused,
                                                        float invalid, double minDepth,
                                                        double maxDepth, GW_Error_struct* error);
/* The lists hold PointFloat, StereoPoint and int32_t. Converting the single position leaves them
 * alone; a failure with a list of positions may empty them. */
OVRA_API void GW_Lumeno3DBincocularConvertPixelTo3DCoordinates(
    const uint32_t* session, const GW_GRImage_struct* disparity, uint32_t unused,
    const StereoPoint* translation, const StereoPoint* angles, const PointFloat* position,
    GWHandle positions, float invalid, StereoPoint* point, GWHandle points, int32_t* status,
    GWHandle statuses, double minDepth, double maxDepth, GW_Error_struct* error);

/* ---- Without a session ---- */

/* These match two U8 images of one size that are rectified already. */
OVRA_API void GW_BinocularStereoCorrespondenceUsingBM(
    const GW_GRImage_struct* left, const GW_GRImage_struct* right, GW_GRImage_struct* disparity,
    GW_GRImage_struct* confidence, uint32_t unused, const PrefilterOptions_struct* prefilter,
    const BlockMatchingOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    GW_Error_struct* error);
OVRA_API void GW_BinocularStereoCorrespondenceUsingBM2(
    const GW_GRImage_struct* left, const GW_GRImage_struct* right, GW_GRImage_struct* disparity,
    GW_GRImage_struct* confidence, uint32_t unused, const PrefilterOptions_struct* prefilter,
    const BlockMatchingOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    uint32_t keepLeftBand, GW_Error_struct* error);
OVRA_API void GW_BinocularStereoCorrespondenceUsingSGBM(
    const GW_GRImage_struct* left, const GW_GRImage_struct* right, GW_GRImage_struct* disparity,
    GW_GRImage_struct* confidence, uint32_t unused, uint32_t preFilterCap,
    const SGBMOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    GW_Error_struct* error);
OVRA_API void GW_BinocularStereoCorrespondenceUsingSGBM2(
    const GW_GRImage_struct* left, const GW_GRImage_struct* right, GW_GRImage_struct* disparity,
    GW_GRImage_struct* confidence, uint32_t unused, uint32_t preFilterCap,
    const SGBMOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    uint32_t keepLeftBand, GW_Error_struct* error);

/* The first form leaves the left band alone. */
OVRA_API void GW_InterpolateDisparityImage(const GW_GRImage_struct* source,
                                           GW_GRImage_struct* destination, int32_t step,
                                           uint32_t degree, int32_t minDisparity,
                                           int32_t numberOfDisparities, float invalid,
                                           GW_Error_struct* error);
OVRA_API void GW_InterpolateDisparityImage2(const GW_GRImage_struct* source,
                                            GW_GRImage_struct* destination, int32_t step,
                                            uint32_t degree, int32_t minDisparity,
                                            int32_t numberOfDisparities, float invalid,
                                            uint32_t interpolateLeftBand, GW_Error_struct* error);

/* `Q` is a table of doubles. */
OVRA_API void GW_GetMaxDisparityFromMinDepth(GWHandle Q, double minDepth, int32_t width,
                                             int32_t* maxDisparity, double* depth,
                                             GW_Error_struct* error);
/* By how many degrees each of two parallel cameras must turn inwards, so that what both see within
 * so many disparities (16 or more) begins at `minDepth`. Width and focal lengths are in pixels. */
OVRA_API void GW_GetTiltAngleForSettingFromMinDepth(int32_t width, double leftFocalLength,
                                                    double rightFocalLength,
                                                    int32_t numberOfDisparities, double baseline,
                                                    double minDepth, double* leftTilt,
                                                    double* rightTilt, GW_Error_struct* error);

/* Checks the arithmetic of rotations on this machine. `stage` is the last check begun, 0 to 3. A
 * check that fails is no error. */
OVRA_API void SelfTest_StereoUtils(uint32_t* passed, uint32_t* stage, GW_Error_struct* error);

OVRA_END
