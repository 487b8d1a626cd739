// Grey and RGB pixels as plain numbers, for references that cover all of these types at once.
#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "testing/images.h"

inline int ChannelCount(uint32_t type) { return IsGrey(type) ? 1 : 4; }

// A grey level stands for every channel.
inline double ChannelAt(const GRImage_struct* image, int x, int y, int channel) {
  double value = 0;
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelRGBU64>(
      image->type, [&]<class P>(P) {
        const auto pixel = PixelsOf<P>(image)(x, y);
        if constexpr (IsGrey(P::kType)) {
          value = pixel;
        } else {
          const int channels[] = {pixel.blue, pixel.green, pixel.red, pixel.alpha};
          value = channels[channel];
        }
      });
  return value;
}

// Every channel is exactly expected(x, y, channel); NaN equals NaN.
template <class Reference>
testing::AssertionResult ChannelsAre(const GRImage_struct* image, Reference expected) {
  for (int y = 0; y < image->height; ++y) {
    for (int x = 0; x < image->width; ++x) {
      for (int k = 0; k < ChannelCount(image->type); ++k) {
        const double is = ChannelAt(image, x, y, k), shouldBe = expected(x, y, k);
        if (is == shouldBe || (std::isnan(is) && std::isnan(shouldBe))) continue;
        return testing::AssertionFailure() << "channel " << k << " of (" << x << ", " << y
                                           << ") is " << is << ", not " << shouldBe;
      }
    }
  }
  return testing::AssertionSuccess();
}

// Half of the channels are random; the others are small or at the end of some range, so that two
// such images hold zeros, equal pixels, ties and overflows.
inline TestImage AwkwardImage(uint32_t type, int width, int height, uint32_t seed) {
  TestImage image = RandomImage(type, width, height, seed);
  const auto sprinkle = [&]<class T>(T) {
    constexpr int kValues[] = {0, 0, 1, 2, 3, 6, -1, -2, -7, 255, 256, 32767, -32768, 65535};
    for (int y = 0; y < height; ++y) {
      T* row = static_cast<T*>(image->pixels) + y * image->pixelsPerLine * ChannelCount(type);
      for (int x = 0; x < width * ChannelCount(type); ++x) {
        seed = seed * 1664525 + 1013904223;
        if (seed >> 31) row[x] = T(kValues[(seed >> 16) % std::size(kValues)]);
      }
    }
  };
  if (type == OVRA_IMAGE_FLOAT) {
    sprinkle(float{});
  } else if (BytesPerPixel(type) == ChannelCount(type)) {
    sprinkle(uint8_t{});
  } else {
    sprinkle(uint16_t{});
  }
  return image;
}
