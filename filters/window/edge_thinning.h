#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"

// Thins the ridges of an image of edge strengths, in which every pixel is 0 or at least
// `threshold`. The outermost pixels stay; line ends next to the right and the bottom ones may be
// left as threshold - 1.
void ThinEdges(Plane<uint8_t> strengths, uint8_t threshold);
