// The pixels of a corrected image.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

struct Resampling {
  Point_struct corner;  // the pixel of the whole corrected image that the destination starts with
  PointDouble shift;    // of the source in the calibrated image; 0 if the table has its sources
  bool bilinear;
  float greyFill;
  uint32_t colourFill;
  Region roi;  // in the calibrated image
};

// Writes all of `destination`, which lies within the table and is not the source. Both are of one
// type: grey, RGB32 or HSL32.
void ResampleCorrected(const CalibrationData& data, const Resampling& resampling,
                       const GRImage_struct* source, GRImage_struct* destination);

}  // namespace Calibration
