/*
 * Runs MapPixels with one plane as both input and output, and compares the whole buffer, including
 * the bytes around the plane.
 */
#include "platform/kernels/kernel.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <numeric>
#include <vector>

namespace {

TEST(MapPixels, InPlaceEveryPixelChangesOnceAndNothingElse) {
  // Widths below 16, from 16 to 63 and from 64 up take different loops, with overlapping last
  // blocks.
  for (int width = 0; width <= 200; ++width) {
    const int step = width + 3, height = 2;
    std::vector<uint8_t> pixels(step * height);
    std::iota(pixels.begin(), pixels.end(), 0);
    auto expected = pixels;
    for (int i = 0; i < step * height; ++i) expected[i] += i % step >= 1 && i % step <= width;
    const Plane<uint8_t> plane{pixels.data() + 1, step, width, height};
    const auto increment = [](uint8_t pixel) { return uint8_t(pixel + 1); };
    MapPixels(plane, increment, plane);
    ASSERT_EQ(pixels, expected) << "width " << width;
  }
}

}  // namespace
