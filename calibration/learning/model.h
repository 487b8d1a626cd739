// Learning a model from views of a target; ovra/calibration_learning.h tells what each does.
// Failures are thrown, and leave the calibration and its views as they were.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

struct TargetView {
  std::span<const PointDouble> pixels, real;
  uint32_t unit, width, height;
  const GRImage_struct* picture;  // null: the view gets no thumbnail
};

void LearnPerspectiveCalibrationImpl(GRImage_struct* image, const TargetView& view);
void LearnMicroPlaneCalibrationImpl(GRImage_struct* image, const TargetView& view);

struct LensRequest {
  DistortionOptions options;
  bool estimateCamera, computeNow, pixelUnits;
};
CameraParameters_struct LearnCameraModelImpl(GRImage_struct* image, const TargetView& view,
                                             const LensRequest& request);

}  // namespace Calibration
