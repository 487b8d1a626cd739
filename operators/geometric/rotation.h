// Turns a picture about its centre.
#pragma once

#include <cstdint>

#include "platform/services/images/images.h"

// Counter-clockwise on the screen; overlays follow, the calibration goes. An `interpolation` of 0
// takes the nearest pixel, any other blends four and clears the alpha channel. Without `keepSize`
// the destination gets the size of the whole turned picture. Fills and images are as for ShiftImpl.
//
// 0, 180 and 360 degrees, and without `keepSize` all multiples of 90, copy pixels exactly. For
// other angles sine and cosine have 9 bits, so a pixel may lie up to 1/256 of its distance from the
// centre off its place. An angle that is not finite is kBadAngleRange.
Status RotateImpl(const GRImage_struct* source, GRImage_struct* destination, float degrees,
                  float greyFill, uint32_t colourFill, uint32_t interpolation, int32_t keepSize);
