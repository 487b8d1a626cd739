// A rig from the camera models of two images. Failures are thrown.
#pragma once

#include "calibration/storage/attached.h"
#include "ovra/stereo.h"
#include "stereo/rig/rig.h"

namespace Stereo {

struct LearnOptions {
  bool buildTables, unrectifiedGeometry;
  double alpha;
};

// The image's calibration, which must have a camera model.
Calibration::ImageCalibration CameraModelOf(const GRImage_struct* image);

// From the poses in the first view of each.
StereoCalibrationData LearnStereoCalibration(const Calibration::ImageCalibration& left,
                                             const Calibration::ImageCalibration& right,
                                             ImageSize size, const LearnOptions& options,
                                             StereoCalibrationQuality& quality);

}  // namespace Stereo
