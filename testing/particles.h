// Images of particles, with the border that some functions ask for.
#pragma once

#include <cmath>

#include "testing/images.h"

// One disc with a radius of 8 to 20 pixels in each square of 48.
inline TestImage Discs(int width, int height) {
  return WithBorder(GeneratedImage<PixelU8>(width, height, [](int x, int y) {
    return std::hypot(x % 48 - 24, y % 48 - 24) <= 8 + (x / 48 * 5 + y / 48 * 7) % 13;
  }));
}

// `percent` of the pixels hold a random value other than 0.
template <class P = PixelU8>
TestImage Speckles(int width, int height, int percent) {
  const TestImage chance = RandomImage<PixelU16>(width, height);
  const TestImage values = RandomImage<P>(width, height, 2);
  return WithBorder(GeneratedImage<P>(width, height, [&](int x, int y) {
    const ValueOf<P> value = PixelsOf<P>(values)(x, y);
    return PixelsOf<PixelU16>(chance)(x, y) % 100 >= percent ? 0 : value ? value : 1;
  }));
}

// A particle of one pixel wherever both coordinates are even.
template <class P = PixelU8>
TestImage Dots(int columns, int rows) {
  return WithBorder(
      GeneratedImage<P>(2 * columns, 2 * rows, [](int x, int y) { return (x | y) % 2 == 0; }));
}
