// Video frames and their fields: the even field holds rows 0, 2, 4, ..., the odd one the others.
//
// Fields have the frame's type; either may be null or the frame itself. The images that are written
// lose calibration and overlays when their write lock ends.
#pragma once

#include "platform/services/images/images.h"

// The frame covers what both fields have. A single field serves as both.
Status InterlaceCombineImpl(GRImage_struct* frame, const GRImage_struct* even,
                            const GRImage_struct* odd);
// The last row of a frame of odd height is dropped.
Status InterlaceSeparateImpl(const GRImage_struct* frame, GRImage_struct* even,
                             GRImage_struct* odd);
