// The step of a defect map that calibration/ defines.
#pragma once

#include <array>

#include "platform/services/images/images.h"

using PointTriple = std::array<PointDouble, 3>;

// Calibrates `map` so that its `mapPixels` lie in the real world where `imagePixels` of the
// calibrated `image` do; under a lens or a tilted plane, of a turned match only the first does.
// Both are three corners in a row. The image's own calibration stays as it is.
Status CalibrateDefectMap(const GRImage_struct* image, const PointTriple& imagePixels,
                          GRImage_struct* map, const PointTriple& mapPixels);
