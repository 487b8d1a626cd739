// Smoothing that keeps edges: anisotropic diffusion in the manner of Perona and Malik.
#pragma once

#include "platform/services/images/images.h"

// In each pass a neighbour that differs by d moves a pixel by d * rate / (1 + (d / threshold)^2):
// most where d is the threshold, and hardly any more across an edge. With a rate of 0.2 and a
// threshold of 30, a 100 among 110s becomes 107.
//
// The source is U8, I16 or U16, at least 4 x 4, with a border of 3. The destination has its type
// and gets only the bit depth of its attributes, even in place. `halves` keeps the even columns and
// rows alone.
Status NonLinearFilterImpl(const GRImage_struct* source, GRImage_struct* destination, double rate,
                           int threshold, int passes, bool halves);
