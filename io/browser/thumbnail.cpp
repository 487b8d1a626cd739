/*
 * Draws an image, scaled up or down with its proportions kept, into an area of 32-bit pixels.
 * DrawThumbnail picks the centred part of the area, works out beforehand which source columns and
 * rows the target pixels read, and converts source pixels to 0x00RRGGBB before mixing them, so
 * palettes and value ranges are applied ahead of the blending. Blending weights are fixed-point
 * numbers with 10 fractional bits.
 */
#include "io/browser/thumbnail.h"

#include <bit>
#include <vector>

#include "operators/statistics/pixel_range.h"
#include "platform/services/images/colour.h"
#include "platform/services/images/pixel_types.h"

namespace {

constexpr int kWeightBits = 10, kWhole = 1 << kWeightBits;

// Rounded if it has more.
uint32_t InEightBits(int value, int bitDepth) {
  // Values outside the declared depth are clamped: negative ones to 0, and those of 1 << bitDepth
  // or more to 255.
  if (value < 0) return 0;
  if (value >> bitDepth) return 255;
  if (bitDepth <= 8) return value << (8 - bitDepth);
  // One bit more than needed is kept for rounding. At 12 bits, 4095 gives (511 + 1) >> 1 = 256,
  // which is why the minimum is taken.
  return std::min(((value >> (bitDepth - 9)) + 1) >> 1, 255);
}

class ThumbnailColours {
 public:
  ThumbnailColours(const GRImage_struct* image, const FullPalette& palette)
      : palette_(palette),
        bitDepth_(image->type == OVRA_IMAGE_FLOAT ? 0 : std::min(BitDepthOf(image), 16u)) {
    // A declared depth fixes the mapping, so the pixels are scanned for their range just when
    // there is none, and then for the 16-bit grey and float types alone.
    if (bitDepth_ > 0 || !IsOneOf<PixelI16, PixelU16, PixelFloat32>(image->type)) return;
    const auto [minimum, maximum] = PixelValueRangeOf(image);
    if (minimum == maximum) return;
    scale_ = 255 / (double(maximum) - minimum);
    // Maps the minimum to 0 and the maximum to 255: for values from -1 to 2 the scale is 85 and
    // the offset 85.
    offset_ = -minimum * scale_;
  }

  uint32_t operator()(uint8_t level) const {
    return std::bit_cast<uint32_t>(ColourOf(palette_[level]));
  }
  uint32_t operator()(float value) const {
    return (*this)(Saturate<uint8_t>(value * scale_ + offset_));
  }
  uint32_t operator()(int value) const {
    return bitDepth_ ? (*this)(uint8_t(InEightBits(value, bitDepth_))) : (*this)(float(value));
  }
  uint32_t operator()(RGB_struct pixel) const { return std::bit_cast<uint32_t>(pixel) & 0xFFFFFF; }
  uint32_t operator()(HSL_struct pixel) const { return (*this)(ConvertHSLtoRGB(pixel)); }
  uint32_t operator()(RGBU64_struct pixel) const {
    const int bits = bitDepth_ ? bitDepth_ : 16;
    return InEightBits(pixel.red, bits) << 16 | InEightBits(pixel.green, bits) << 8 |
           InEightBits(pixel.blue, bits);
  }

 private:
  const FullPalette& palette_;
  int bitDepth_;
  double scale_ = 0, offset_ = 128;  // one grey, for an image of one value
};

struct Tap {
  int first, second, weight;  // of the second
  int Nearest() const { return weight >= kWhole / 2 ? second : first; }
};

// The position is summed, not multiplied: the last bit of the weights depends on that.
std::vector<Tap> TapsOf(int sourceLength, int length) {
  // The first and last target pixels land on the first and last source pixels: 6 to 3 gives a step
  // of 2.5 and positions 0, 2.5 and 5. A length of 1 reads source pixel 0.
  const double step = length > 1 ? double(sourceLength - 1) / (length - 1) : 0;
  std::vector<Tap> taps(length);
  for (double position = 0; Tap & tap : taps) {
    const int first = std::min(int(position), sourceLength - 1);
    tap = {first, std::min(first + 1, sourceLength - 1), int((position - first) * kWhole)};
    position += step;
  }
  return taps;
}

uint32_t Blend(const std::array<uint32_t, 4>& corners, int xWeight, int yWeight) {
  // The result stays scaled by 1024. After two passes it is at most 255 * 2^20, which still fits
  // in an int.
  const auto between = [](int a, int b, int weight) { return (b - a) * weight + a * kWhole; };
  uint32_t colour = 0;
  for (const int shift : {0, 8, 16}) {
    const auto channel = [&](int corner) { return int(corners[corner] >> shift & 0xFF); };
    const int top = between(channel(0), channel(1), xWeight),
              bottom = between(channel(2), channel(3), xWeight);
    colour |= between(top, bottom, yWeight) >> 2 * kWeightBits << shift;
  }
  return colour;
}

Plane<uint32_t> Fitted(const ImageInfo* image, Plane<uint32_t> area) {
  const double xScale = double(area.width) / image->width,
               yScale = double(area.height) / image->height;
  // The direction with the smaller scale fills the area and the other is rounded: 1000 by 200 in
  // 150 by 112 has scales of 0.15 and 0.56 and becomes 150 by 30.
  const int width = xScale > yScale ? int(image->width * yScale + 0.5) : area.width;
  const int height = yScale > xScale ? int(image->height * xScale + 0.5) : area.height;
  return area.part((area.width - width) / 2, (area.height - height) / 2, width, height);
}

}  // namespace

void DrawThumbnail(const GRImage_struct* image, const FullPalette& palette, Plane<uint32_t> area) {
  // Has to come first, because Fitted divides by the image's width and height.
  if (!HasPixels(image) || area.empty()) return;
  const Plane<uint32_t> out = Fitted(image, area);
  const ThumbnailColours colours(image, palette);
  const std::vector<Tap> columns = TapsOf(image->width, out.width),
                         rows = TapsOf(image->height, out.height);
  const bool blends =
      image->type != OVRA_IMAGE_HSL32 && (image->width > out.width || image->height > out.height);
  ForGreyOrColourType(image->type, [&]<class P>(P) {
    const auto at = [&colours, pixels = PixelsOf<P>(image)](int x, int y) {
      return colours(pixels(x, y));
    };
    for (int j = 0; j < out.height; ++j) {
      for (int i = 0; i < out.width; ++i) {
        const Tap &x = columns[i], &y = rows[j];
        out(i, j) = blends ? Blend({at(x.first, y.first), at(x.second, y.first),
                                    at(x.first, y.second), at(x.second, y.second)},
                                   x.weight, y.weight)
                           : at(x.Nearest(), y.Nearest());
      }
    }
  });
}
