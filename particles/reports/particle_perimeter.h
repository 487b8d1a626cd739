// The length of a boundary, estimated from the chain of pixels along it.
#pragma once

#include "platform/services/images/images.h"

// Both follow the non-zero pixels of a U8 image, whose border they do not read, and measure in its
// calibrated units. Tiny shapes come out too short, even below 0: callers set a lower limit.

// `first` is the leftmost pixel of the particle's top row. 0 for a single pixel.
float TraceParticlePerimeter(const GRImage_struct* image, Point_struct first, bool eightConnected);

// `first` is the leftmost pixel of the hole's top row; from any other pixel the walk may never end.
// Of a hole whose parts meet only at corners, this is the perimeter of the first part.
float TraceHolePerimeter(const GRImage_struct* image, Point_struct first);
