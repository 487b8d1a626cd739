// Sums of products of 8-bit pixels, by way of the transforms of their columns: what a correlation
// with a large pattern costs then grows with the pattern's width, not with its area.
#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"

// sums(x, y) = sum of pixels(x + i, y + j) * pattern(i, j), over the size of `sums`, on all cores.
// They are exact. Takes 16 bytes of memory for each pixel of a band that is up to 4 times as high
// as the pattern, and at least 128 rows.
void SumProducts(Plane<const uint8_t> pixels, Plane<const uint8_t> pattern, Plane<double> sums);
