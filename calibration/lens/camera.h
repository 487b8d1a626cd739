#pragma once

#include "calibration/data/data.h"

namespace Calibration {

// Estimates focal lengths and optical centre from the mappings of the views. The centre stays
// fixed at that of the image unless three or more views differ by over 20 degrees; focal lengths
// that the views do not tell may be infinite.
void EstimateCameraParameters(CalibrationData& data);

}  // namespace Calibration
