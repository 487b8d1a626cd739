#pragma once

#include "platform/services/images/images.h"

namespace Stereo {

struct HoleFilling {
  int32_t step;
  uint32_t degree;
  int32_t minDisparity, numberOfDisparities;
  float invalid;
  bool leftBand;
};

// As ovraInterpolateDisparityImage2. The destination may be the source. Failures are thrown.
void InterpolateDisparityImage(const GRImage_struct* source, GRImage_struct* destination,
                               const HoleFilling& filling);

}  // namespace Stereo
