// Separable interpolation of a whole rectangle, for ResampleImpl.
#pragma once

#include "platform/services/images/images.h"

// Fills `target`, which has the source's type, from the pixels inside `bounds`. `taps` neighbours
// count along each axis: 2 for a line, 3 for a parabola, 4 for a cubic spline. Throws.
void InterpolateImage(const GRImage_struct* source, const RectBounds& bounds, int taps,
                      GRImage_struct* target);
