// Normalised cross-correlation of an 8-bit image with a pattern.
#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"

// out = 255 sum(I T) / sqrt(sum(I I) sum(T T)), truncated, and 0 where the root is 0. The sums are
// exact, so a perfect match gives 255. Pattern entry (width / 2, height / 2) lies on the pixel.
// Over the size of `out`, which is apart from `in`; the border of `in` is filled as far as the
// pattern reaches. The pattern is not empty. `products` may give sum(I T) for each pixel of `out`,
// which spares most of the work.
void Correlate(Plane<const uint8_t> in, Plane<const uint8_t> pattern, Plane<uint8_t> out,
               Plane<const double> products = {});
