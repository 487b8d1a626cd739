// Smoothing that keeps edges: anisotropic diffusion in the manner of Perona and Malik.
#pragma once

#include "platform/services/images/images.h"

// In each pass a neighbour that differs by d moves a pixel by d * rate / (1 + (d / threshold)^2).
// The source is U8, I16 or U16, at least 4 x 4, with a border of 3. The destination has its type
// and gets none of its attributes, even in place. `halves` keeps the even columns and rows.
Status NonLinearFilterImpl(const GRImage_struct* source, GRImage_struct* destination, double rate,
                           int threshold, int passes, bool halves);
