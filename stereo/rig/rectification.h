#pragma once

#include "stereo/rig/rig.h"

namespace Stereo {

// Turns both cameras so that their rows, or their columns, lie along the baseline. From the
// cameras' matrices and lenses, R, T, the size and alpha it sets the rotations, the projections,
// the valid regions, Q and the rectified size. T must not be 0.
void ComputeStereoRectification(StereoCalibrationData& rig);

}  // namespace Stereo
