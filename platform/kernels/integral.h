// Running sums over two dimensions: entry (x, y) is the sum of the pixels left of x and above y.
//
// The sums wrap at 32 bits. The difference of four entries is still the exact sum of their box, in
// an image of any size and for signed pixels too, as long as that sum fits. For the same reason the
// first row of entries may hold anything.
#pragma once

#include <cstdint>
#include <span>

// The entries below a row of pixels from those above it; both have one more than the row.
template <class T>
void IntegrateRow(std::span<const T> pixels, const uint32_t* above, uint32_t* below) {
  const size_t width = pixels.size();
  uint32_t sum = 0;
  below[0] = above[0];
#pragma GCC unroll 4
  for (size_t x = 0; x < width; ++x) {
    sum += uint32_t(pixels[x]);
    below[x + 1] = above[x + 1] + sum;
  }
}
