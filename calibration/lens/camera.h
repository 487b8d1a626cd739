#pragma once

#include "calibration/data/data.h"

namespace Calibration {

inline constexpr double kLeastAngleSpread = 20;  // degrees, between the views of a camera model

// Estimates focal lengths and optical centre from the mappings of the views. The centre stays
// fixed at that of the image unless three or more views differ by over 20 degrees, and their planes
// by over 8. Focal lengths that the views do not tell are the image's longer side.
void EstimateCameraParameters(CalibrationData& data);

}  // namespace Calibration
