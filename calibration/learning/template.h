// Learning a calibration of the first generation, as ovraLearnCalibrationGrid and
// ovraLearnCalibrationPoints do.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

struct ReferencePoints {
  std::span<const PointFloat> pixels, real;
  uint32_t unit;
};

// Without pixels in `points` it looks for dots. Returns the quality; failures are thrown.
double LearnCalibrationTemplateImpl(GRImage_struct* image, const ROI_struct* roi,
                                    const ReferencePoints& points, const AxisInfo& axis,
                                    const CalibrationLearnOptions& options,
                                    const CalibrationGridRecord& grid);

}  // namespace Calibration
