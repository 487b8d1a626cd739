// Halving and doubling with the 5 x 5 Gaussian weights 1 4 6 4 1. Nothing outside `in` is read, and
// `in` and `out` must not overlap. 8-bit results are rounded with halves up.
#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"

// out(x, y) is centred on in(2x, 2y); `out` has half the size, rounded up. To the left and above,
// `in` is mirrored (-1 is 0, -2 is 1); to the right and below, its last pixel is repeated. Only
// the rows [begin, end) of `out` are written.
void HalveRows(Plane<const uint8_t> in, Plane<uint8_t> out, int begin, int end);
void HalveRows(Plane<const int16_t> in, Plane<float> out, int begin, int end);
void HalveRows(Plane<const uint16_t> in, Plane<float> out, int begin, int end);
void HalveRows(Plane<const float> in, Plane<float> out, int begin, int end);
// The same with an odd number of other weights, in 32768ths. Sums over a row are first rounded to
// 256ths. It allocates.
void HalveRows(Plane<const uint8_t> in, Plane<uint8_t> out, std::span<const int16_t> taps,
               int begin, int end);

// out(2x, 2y) is centred on in(x, y); `out` has twice the size. Edge pixels are repeated.
void EnlargePixels(Plane<const uint8_t> in, Plane<uint8_t> out);
void EnlargePixels(Plane<const float> in, Plane<float> out);
