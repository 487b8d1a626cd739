/*
 * Resamples a located symbol into an upright image and converts its pixels, whatever their
 * supported type, to unsigned 16-bit levels. The image is written first and the levels are then
 * read from it, so both describe the same symbol once the call succeeds.
 */
#include "codes/matrix/sampling/sampling_images.h"

#include "geometry/sampling/quadrilateral.h"

namespace {

template <class T>
KERNEL_INLINE uint16_t LevelAboveLowest(T pixel) {
  if constexpr (std::is_integral_v<T>) {
    return uint16_t(pixel - kLowest<T>);
  } else if constexpr (std::is_same_v<T, HSL_struct>) {
    return pixel.lightness;
  } else {
    // The sum is formed as int and cannot overflow; the mean is rounded down.
    return uint16_t((pixel.red + pixel.green + pixel.blue) / 3);
  }
}

}  // namespace

void LevelGrid::Load(const GRImage_struct* image) {
  Resize(image->height, image->width);
  // Must match the offset that LevelAboveLowest subtracts, or `level` would not restore the pixel
  // value: -2 is stored as 32766.
  lowest = image->type == OVRA_IMAGE_I16 ? kLowest<int16_t> : 0;
  span = IsOneOf<PixelI16, PixelRGBU64>(image->type) ? kHighest<uint16_t> : kHighest<uint8_t>;
  ForPixelType<PixelU8, PixelI16, PixelRGB32, PixelHSL32, PixelRGBU64>(
      image->type, [&]<class P>(P) {
        MapPixels(
            plane(), [](ValueOf<P> pixel) { return LevelAboveLowest(pixel); }, PixelsOf<P>(image));
      });
}

SymbolCorners CornerPixelCentres(const SymbolCorners& outline, int height, int width) {
  const auto [p0, p1, p2, p3] = outline;
  // Both dimensions must be at least 2. For a side 49 long and a width of 50, the shift is 49 / 98
  // = 0.5.
  const float across = 1 / float(2 * width - 2), down = 1 / float(2 * height - 2);
  const PointFloat top = across * (p1 - p0), bottom = across * (p2 - p3);
  const PointFloat left = down * (p3 - p0), right = down * (p2 - p1);
  return {p0 + top + left, p1 - top + right, p2 - bottom - right, p3 + bottom - left};
}

void ResampleSymbolRegion(const SymbolCorners& outline, const GRImage_struct* source,
                          SymbolSamplingImages& images, int height, int width, int frameWidth) {
  const SymbolCorners centres = CornerPixelCentres(outline, height, width);
  ThrowIfError(ResampleQuadrilateral(source, images.work, centres.data(), kBilinear, width, height,
                                     frameWidth));
  images.levels.Load(images.work);
}
