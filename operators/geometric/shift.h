// Moves a picture by whole pixels.
#pragma once

#include <cstdint>

#include "platform/services/images/images.h"

// To the right and down; overlays follow, the calibration goes. What is uncovered gets `greyFill`,
// which in an integer image loses its fraction and wraps around, or the bytes of `colourFill`.
// The images are grey, RGB32 or HSL32, of one type, and may be the same.
Status ShiftImpl(const GRImage_struct* source, GRImage_struct* destination, int32_t dx, int32_t dy,
                 float greyFill, uint32_t colourFill);
