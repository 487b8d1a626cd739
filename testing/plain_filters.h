// Scenes and plain rules for the tests of the filters.
#pragma once

#include <cmath>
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

struct Disc {
  double x, y, radius;
};

inline TestImage DiscImage(int width, int height, const std::vector<Disc>& discs) {
  TestImage image(OVRA_IMAGE_U8, width, height, /*border=*/3);
  const auto pixels = WritablePixelsOf<PixelU8>(image);
  for (const auto [cx, cy, radius] : discs) {
    for (int y = std::max(int(cy - radius), 0); y <= cy + radius && y < height; ++y) {
      for (int x = std::max(int(cx - radius), 0); x <= cx + radius && x < width; ++x)
        pixels(x, y) |= std::hypot(x - cx, y - cy) <= radius;
    }
  }
  return image;
}

// side x side pairs with radii of 18 to 24 that overlap by 3 pixels, each in a square of its own.
constexpr int kPairPitch = 110;
inline std::vector<Disc> OverlappingPairs(int side, uint32_t seed = 1) {
  std::mt19937 random(seed);
  std::vector<Disc> discs;
  for (int i = 0; i < side * side; ++i) {
    const int column = i % side, row = i / side;
    const double angle = double(random() % 628) / 100;
    for (const int sign : {-1, 1}) {
      const double radius = double(18 + random() % 7), shift = sign * (radius - 1.5);
      discs.push_back({(column + 0.5) * kPairPitch + shift * std::cos(angle),
                       (row + 0.5) * kPairPitch + shift * std::sin(angle), radius});
    }
  }
  return discs;
}
