// Discs in a binary image, as the peaks of its distance map; ovra/binary.h has the rules.
#pragma once

#include "frame/objects/typed_array.h"
#include "ovra/binary.h"
#include "platform/services/images/images.h"

// `keepsRejected` lists the circles outside the range too, with their radii negated.
Status FindCirclesImpl(const GRImage_struct* source, GRImage_struct* destination,
                       float minimumRadius, float maximumRadius,
                       TypedArray1D<DetectedCircle_struct>& circles, bool keepsRejected);
