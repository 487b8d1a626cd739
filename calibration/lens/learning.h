// Learning a lens from all views of a model. These also write the camera and the mappings of the
// views; without a camera model their poses may stay as they were. Failures are thrown.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

void ComputePolynomialLens(CalibrationData& data);
void ComputeRationalLens(CalibrationData& data);

}  // namespace Calibration
