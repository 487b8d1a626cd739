// Scenes and plain rules for the tests of the filters.
#pragma once

#include <random>

#include "testing/images.h"

// About `share` of the pixels are object, with values from 1 to 255.
inline TestImage Speckled(int width, int height, double share, uint32_t seed = 1) {
  std::mt19937 random(seed);
  const auto pixel = [&](int, int) {
    return random() % 1000 < share * 1000 ? random() % 255 + 1 : 0;
  };
  return WithBorder(GeneratedImage<PixelU8>(width, height, pixel), 4);
}

// The pixel, or beyond the edge the nearest one.
template <class P>
ValueOf<P> NearestPixelOf(const GRImage_struct* image, int x, int y) {
  return PixelsOf<P>(image)(std::clamp(x, 0, image->width - 1),
                            std::clamp(y, 0, image->height - 1));
}

// Pixel by pixel rule(images...).
template <class P, class Rule, class... More>
TestImage Combined(Rule rule, const TestImage& first, const More&... more) {
  return GeneratedImage<P>(first->width, first->height, [&](int x, int y) {
    return rule(PixelsOf<P>(first)(x, y), PixelsOf<P>(more)(x, y)...);
  });
}
