// Pixels between the geometry of the pictures and the rectified one. Failures are thrown.
#pragma once

#include "stereo/rig/rig.h"

namespace Stereo {

// As ovraLumeno3DBincocularStereoGetRectifiedImage. The destination may be the source.
void GetRectifiedImage(const StereoCalibrationData& rig, const GRImage_struct* source,
                       GRImage_struct* destination, uint32_t camera, uint32_t interpolation);

// Takes an I16 or float image of the rectified left camera back to the left picture, in place.
// What has no source, or is blended from a hole, becomes `invalid`.
void InverseRectifyImage(const StereoCalibrationData& rig, GRImage_struct* image, bool bilinear,
                         float invalid);

}  // namespace Stereo
