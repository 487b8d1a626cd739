/* Spatial calibration. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* Between the pixels of an image and those of its corrected image. */
OVRA_API void Priv_PixelPointToCorrectedPixel(const GW_GRImage_struct* image,
                                              const PointDouble* pixel, PointDouble* corrected,
                                              GW_Error_struct* error);
OVRA_API void Priv_CorrectedPixelToPixelPoint(const GW_GRImage_struct* image,
                                              const PointDouble* corrected, PointDouble* pixel,
                                              GW_Error_struct* error);

/* 0 for a first-generation calibration, 1 for a model. */
OVRA_API void Priv_GetCalibrationVersion(const GW_GRImage_struct* image, int32_t* version,
                                         GW_Error_struct* error);

OVRA_END
