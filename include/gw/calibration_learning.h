/* Learning a calibration; ovra/calibration_learning.h describes the functions of like names. */
#pragma once

#include "gw/calibration.h"
#include "ovra/calibration_learning.h"

OVRA_BEGIN

typedef struct GW_ReferencePoints {
  GWHandle pixels, realWorld; /* PointFloat */
  uint32_t unit;
} GW_ReferencePoints;

/* ovraLearnCalibrationPoints or, without pixels, ovraLearnCalibrationGrid. */
OVRA_API void GW_LearnCalibrationTemplate(const GW_GRImage_struct* image, const GW_ROI* roi,
                                          const GW_ReferencePoints* points,
                                          const CoordinateSystem* system,
                                          const GW_CalibrationLearnOptions* options,
                                          const GW_CalibrationGrid* grid, float* quality,
                                          GW_Error_struct* error);

typedef struct GW_CalibrationPoints {
  GWHandle pixels, realWorld; /* PointDouble */
  uint32_t unit, width, height;
} GW_CalibrationPoints;

/* A `grey` that names no image is set to `dots`. */
OVRA_API void GW_CalibrationTargetToPoints(const GW_GRImage_struct* dots, const GW_ROI* roi,
                                           const CalibrationGrid* grid, const DotWindow* window,
                                           GW_CalibrationPoints* points, GW_Error_struct* error);
OVRA_API void GW_CalibrationTargetToPoints2(const GW_GRImage_struct* dots, GW_GRImage_struct* grey,
                                            const GW_ROI* roi, const CalibrationGrid* grid,
                                            const DotWindow* window, GW_CalibrationPoints* points,
                                            GW_Error_struct* error);

/* Lays a pattern of single pixels, 0 at the bottom right and 255 beside it, over a U8 image: with
 * mode 0 over the pixels that are 0, else over the others while those become 255. */
OVRA_API void GW_Chessboard(const GW_GRImage_struct* image, int32_t mode, GW_Error_struct* error);

/* Without a `picture` the view gets no thumbnail. */
OVRA_API void GW_LearnPerspectiveCalibration(const GW_GRImage_struct* image,
                                             const GW_GRImage_struct* picture,
                                             const GW_CalibrationPoints* points,
                                             GW_Error_struct* error);
OVRA_API void GW_LearnMicroPlaneCalibration(const GW_GRImage_struct* image,
                                            const GW_GRImage_struct* picture,
                                            const GW_CalibrationPoints* points,
                                            GW_Error_struct* error);

/* The common forms stand for those without a number (`version` 0) and those that end in 2 (1). */
OVRA_API void GW_LearnCameraModelCommon(const GW_GRImage_struct* image,
                                        const GW_GRImage_struct* picture,
                                        const GW_CalibrationPoints* points,
                                        const DistortionOptions* options, int32_t computeNow,
                                        uint8_t version, CameraParameters_struct* camera,
                                        GW_Error_struct* error);
OVRA_API void GW_LearnCameraModel(const GW_GRImage_struct* image, const GW_GRImage_struct* picture,
                                  const GW_CalibrationPoints* points,
                                  const DistortionOptions* options, int32_t computeNow,
                                  CameraParameters_struct* camera, GW_Error_struct* error);
OVRA_API void GW_LearnCameraModel2(const GW_GRImage_struct* image, const GW_GRImage_struct* picture,
                                   const GW_CalibrationPoints* points,
                                   const DistortionOptions* options, int32_t computeNow,
                                   CameraParameters_struct* camera, GW_Error_struct* error);
OVRA_API void GW_LearnDistortionModelCommon(const GW_GRImage_struct* image,
                                            const GW_GRImage_struct* picture,
                                            const GW_CalibrationPoints* points,
                                            const DistortionOptions* options, int32_t computeNow,
                                            uint8_t version, GW_Error_struct* error);
OVRA_API void GW_LearnDistortionModel(const GW_GRImage_struct* image,
                                      const GW_GRImage_struct* picture,
                                      const GW_CalibrationPoints* points,
                                      const DistortionOptions* options, int32_t computeNow,
                                      GW_Error_struct* error);
OVRA_API void GW_LearnDistortionModel2(const GW_GRImage_struct* image,
                                       const GW_GRImage_struct* picture,
                                       const GW_CalibrationPoints* points,
                                       const DistortionOptions* options, int32_t computeNow,
                                       GW_Error_struct* error);

/* Read view `index` of a model, or with -1 that of its plane. `flags` holds three int32_t, or else
 * nothing is done; each that is above 0 asks for one result:
 *   `projected`  the target's points as undistorted pixels, by the view's own perspective;
 *   `modelled`   the view's pixels, undistorted, or none without a lens; in the second function the
 *                target's points as the view's pose and a polynomial lens show them;
 *   `angles`     the view's turns about x, y and z in degrees, if there is a camera model. */
OVRA_API void GW_PrivCalibrationGetImageSampleInfo(const GW_GRImage_struct* image,
                                                   const int32_t* index, GWHandle flags,
                                                   GW_CalibrationPoints* points, GWHandle projected,
                                                   GWHandle modelled, double angles[3],
                                                   GW_Error_struct* error);
OVRA_API void GW_PrivCalibrationGetImageSampleInfoUsingRT(const GW_GRImage_struct* image,
                                                          const int32_t* index, GWHandle flags,
                                                          GW_CalibrationPoints* points,
                                                          GWHandle projected, GWHandle modelled,
                                                          double angles[3], GW_Error_struct* error);

OVRA_END
