/*
 * Samples a character of any size on a fixed grid and packs the result into words. ComputeRunGrid
 * takes 25 rows and then 25 columns through the same SampleLines, with the roles of the two
 * strides exchanged, and DrawMaskWords turns such words back into an image.
 */
#include "ocr/reading/masks.h"

#include <algorithm>

#include "platform/services/images/pixel_types.h"

namespace Ocr {
namespace {

// The offsets of kCount places along a side, `stride` apart for each pixel. The first lies one step
// inside; steps have 10 fractional bits.
template <int kCount>
std::array<ptrdiff_t, kCount> PlacesAlong(int length, ptrdiff_t stride) {
  const int64_t step = int64_t{length} * 1024 / kCount;
  std::array<ptrdiff_t, kCount> offsets;
  for (int i = 0; i < kCount; ++i) {
    // For 50 pixels and 32 places the step is 1600, which gives 1, 3, 4, 6 and so on. `length`
    // must be at least 1, or the offsets become negative.
    offsets[i] = std::min<int64_t>(length - 1, (i + 1) * step >> 10) * stride;
  }
  return offsets;
}

KERNEL void SampleLines(const uint8_t* pixels, const std::array<ptrdiff_t, kMaskLines>& lines,
                        const std::array<ptrdiff_t, kMaskSamples>& samples, GreyRange range,
                        uint32_t* words) {
  uint8_t levels[kMaskLines][kMaskSamples];
  for (int k = 0; k < kMaskLines; ++k) {
    const uint8_t* line = pixels + lines[k];
#pragma GCC unroll 8
    for (int i = 0; i < kMaskSamples; ++i) levels[k][i] = line[samples[i]];
  }
  for (int k = 0; k < kMaskLines; ++k) {
    uint32_t word = 0;
    for (int i = 0; i < kMaskSamples; ++i) word |= uint32_t{range.Holds(levels[k][i])} << i;
    // Each set bit also sets the next one; what sample 31 would add is shifted out.
    words[k] = word | word << 1;
  }
}

}  // namespace

Masks ComputeRunGrid(GreyPlane character, GreyRange range) {
  const auto [first, step, width, height] = character;
  Masks masks;
  SampleLines(first, PlacesAlong<kMaskLines>(height, step), PlacesAlong<kMaskSamples>(width, 1),
              range, &masks[0]);
  SampleLines(first, PlacesAlong<kMaskLines>(width, 1), PlacesAlong<kMaskSamples>(height, step),
              range, &masks[kMaskLines]);
  return masks;
}

void DrawMaskWords(HalfMasks words, GRImage_struct* image) {
  ThrowIfError(ResizeImage(image, kMaskSamples, kMaskLines));
  const auto pixels = WritablePixelsOf<PixelU8>(image);
  for (int y = 0; y < kMaskLines; ++y) {
    // Bit 0 is the leftmost pixel.
    for (int x = 0; x < kMaskSamples; ++x) pixels(x, y) = words[y] >> x & 1 ? 255 : 0;
  }
}

}  // namespace Ocr
