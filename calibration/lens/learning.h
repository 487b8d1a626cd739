// Learning a lens from all views of a model. These also write the camera, and the mappings and
// poses of the views. Failures are thrown.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

void ComputePolynomialLens(CalibrationData& data);
void ComputeRationalLens(CalibrationData& data);

}  // namespace Calibration
