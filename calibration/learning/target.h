#pragma once

#include "calibration/data/data.h"

namespace Calibration {

// As ovraCalibrationTargetToPoints2; `grey` may be null. Failures are thrown.
PointPairList CalibrationTargetToPointsImpl(const GRImage_struct* image, const GRImage_struct* grey,
                                            const ROI_struct* roi, const CalibrationGrid& grid,
                                            DotWindow window);

}  // namespace Calibration
