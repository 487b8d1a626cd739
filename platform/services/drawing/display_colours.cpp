/*
 * Maps pixels of different types to RGB32 for display. LevelRangeOf picks the values that count as
 * darkest and brightest, Levels scales a value between them to one of 256 steps, and
 * ToDisplayColours looks that step up in the palette. Images that need neither range nor palette
 * are handed to ConvertPixels instead.
 */
#include "platform/services/drawing/display_colours.h"

#include <bit>

#include "platform/services/images/convert.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/rows.h"

namespace {

KERNEL_INLINE float Magnitude(float value) { return value; }
KERNEL_INLINE float Magnitude(Complex_struct z) {
  return std::sqrt(z.real * z.real + z.imaginary * z.imaginary);
}

template <class T>
LevelRange RangeOfPixels(Plane<const T> pixels) {
  // Starts inside out, so the first finite pixel sets both ends. If no pixel is finite, low stays
  // above high.
  LevelRange range{kHighest<float>, kLowest<float>};
  for (int y = 0; y < pixels.height; ++y) {
    for (const T& pixel : pixels.line(y)) {
      const float value = Magnitude(pixel);
      if (std::isfinite(value)) range = {std::min(range.low, value), std::max(range.high, value)};
    }
  }
  return range;
}

// With the range 0 to 4095, 2048 gives 2048 * 255 / 4095 + 0.5 = 128.03, so level 128. Equal ends
// get the scale 0, which avoids a division by zero and puts finite values on one level.
struct Levels {
  explicit Levels(LevelRange range)
      : low(range.low), scale(range.high == range.low ? 0 : 255 / (range.high - range.low)) {}
  KERNEL_INLINE uint32_t operator()(float value) const {
    return Saturate<uint8_t>((value - low) * scale + 0.5f);
  }
  float low, scale;
};

}  // namespace

LevelRange LevelRangeOf(const GRImage_struct* image) {
  LevelRange range{0, image->type == OVRA_IMAGE_RGBU64 ? 65535.f : 255.f};
  // A recorded depth wins over type and content: 12 bits give 0 to 4095 even if the pixels use
  // less of it.
  if (const uint32_t depth = BitDepthOf(image)) return {0, std::exp2(float(depth)) - 1};
  if (image->type == OVRA_IMAGE_U8 || IsColour(image->type)) return range;
  ForPixelType<PixelI16, PixelU16, PixelFloat32, PixelComplex>(
      image->type, [&]<class P>(P) { range = RangeOfPixels(PixelsOf<P>(image)); });
  return range;
}

void ToDisplayColours(const GRImage_struct* image, LevelRange range, const FullPalette& palette,
                      GRImage_struct* colours) {
  ThrowIfError(ResizeAndCastImage(colours, image->width, image->height, OVRA_IMAGE_RGB32));
  const auto out = WritablePixelsOf<PixelBits<uint32_t>>(colours);
  const Levels level(range);
  uint32_t table[256];
  // Packs the palette once, so that a pixel costs only a lookup.
  for (int i = 0; i < 256; ++i) table[i] = std::bit_cast<uint32_t>(ColourOf(palette[i]));

  if (IsOneOf<PixelRGB32, PixelHSL32>(image->type) ||
      (image->type == OVRA_IMAGE_U8 && palette == GreyPalette()))
    return ThrowIfError(ConvertPixels(image, colours));
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelComplex, PixelRGBU64>(
      image->type, [&]<class P>(P) {
        // Holds a pointer to `table`, so it must not be used after this function returns.
        const auto colourOf = [level, entries = +table](ValueOf<P> pixel) {
          if constexpr (P::kType == OVRA_IMAGE_U8) {
            // The pixel is the index itself; the range has no part in it.
            return entries[pixel];
          } else if constexpr (P::kType == OVRA_IMAGE_RGBU64) {
            // Each channel is scaled by the same range and the palette is left out. Levels 16, 32
            // and 48 become 0x102030.
            return level(pixel.red) << 16 | level(pixel.green) << 8 | level(pixel.blue);
          } else {
            return entries[level(Magnitude(pixel))];
          }
        };
        SpreadPixels(out, colourOf, PixelsOf<P>(image));
      });
}
