// The turn between two grey images, from the pixels on a circle in each.
#pragma once

#include "platform/services/images/images.h"

struct DetectedRotation {
  double degrees, radians;  // of the second image against the first, counter-clockwise
};

// `precision` is in degrees. A circle that leaves its image is kNoPixels. Throws.
DetectedRotation RotationDetectImpl(const GRImage_struct* first, const GRImage_struct* second,
                                    PointFloat firstCentre, PointFloat secondCentre, int32_t radius,
                                    int32_t precision);
