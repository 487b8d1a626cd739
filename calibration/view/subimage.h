// Giving one image the calibration of another. The two then share it.
#pragma once

#include "platform/services/images/images.h"

// As an offset: that of the source, between images of one size.
inline constexpr Point_struct kNoCalibrationOffset = {-1, -1};

// `offset` is where the destination's pixel (0, 0) lies in the image that was calibrated, wherever
// the source's own lies, or kNoCalibrationOffset. Fails with kNotCalibrated or kSizesDiffer.
Status CopyCalibrationInfoImpl(const GRImage_struct* source, GRImage_struct* destination,
                               Point_struct offset);

// Gives `destination` the source's calibration, moved so that its pixel (0, 0) is `corner` of the
// source, which may lie outside. Without a calibration nothing happens.
Status CopyCalibrationForSubimage(const GRImage_struct* source, GRImage_struct* destination,
                                  Point_struct corner);
