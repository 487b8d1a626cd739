/*
 * Estimates a value range from a grid of samples, then moves and scales the image to fill 8 bits.
 * The cost of the estimate does not grow with the image, as at most 2500 pixels are read. Images
 * that already fit, or whose bit depth is below 8, skip the scaling and are just cast.
 */
#include "operators/access/percentile_stretch.h"

#include <algorithm>
#include <array>

#include "frame/calls/results.h"
#include "frame/objects/image_holder.h"
#include "operators/access/cast.h"
#include "operators/pixelwise/arithmetic.h"
#include "platform/services/images/pixel_types.h"

namespace {

constexpr int kGridSide = 50, kSamples = kGridSide * kGridSide;
// In the sorted samples these are indexes 125 and 2375, so 125 samples lie before the low one and
// 124 after the high one.
constexpr int kLowRank = kSamples / 20, kHighRank = kSamples - kLowRank;
constexpr int kNoShift = -1;

int GridLine(int index, int size) {
  const int step = std::max(1, size / kGridSide);
  // Centres the grid. For size 149 the step is 2 and the lines run from 24 to 122; for size 30
  // they would run from -10 to 39, so the outer ones repeat the border pixels.
  return Limited(index * step + (size - kGridSide * step) / 2, 0, size - 1);
}

}  // namespace

RobustRange GetRobustImageRange(const GRImage_struct* image) {
  std::array<int32_t, kSamples> samples{};
  ForIntegerType(image->type, [&]<class P>(P) {
    const auto pixels = PixelsOf<P>(image);
    // An empty image leaves the samples at 0, which gives the range 0 to 0.
    for (int i = 0; i < kSamples && !pixels.empty(); ++i) {
      samples[i] =
          pixels(GridLine(i % kGridSide, pixels.width), GridLine(i / kGridSide, pixels.height));
    }
  });
  const auto low = samples.begin() + kLowRank, high = samples.begin() + kHighRank;
  std::nth_element(samples.begin(), high, samples.end());
  // Searches just the part before `high`, where the first call has put the smaller samples, so
  // `*high` stays in place.
  std::nth_element(samples.begin(), low, high);
  return {*low, *high};
}

Status ConvertTo8BitByPercentiles(const GRImage_struct* source, GRImage_struct* destination,
                                  int32_t* range) {
  return StatusOf([&] {
    if (!IsOneOf<PixelI16, PixelU16>(source->type)) return kSuccess;
    const auto [low, high] = GetRobustImageRange(source);
    const bool fits = high - low <= 255 && high <= 255;
    SetIfGiven(range, fits ? 255 : high - low);
    const uint32_t depth = BitDepthOf(source);
    if (fits || (depth > 0 && depth < 8))
      return CastImageImpl(destination, source, OVRA_IMAGE_U8, {}, kNoShift);

    const AutoImage stretched(source->type);
    // Equal ends would divide by zero; with 1 the values are merely shifted down by `low`.
    const double factor = high == low ? 1 : 255.0 / (high - low);
    ThrowIfError(
        ImageArithmeticImpl(source, nullptr, stretched, low, PixelOperation::kSubtractConstant));
    ThrowIfError(ImageArithmeticImpl(stretched, nullptr, stretched, factor,
                                     PixelOperation::kMultiplyConstant));
    return CastImageImpl(destination, stretched, OVRA_IMAGE_U8, {}, kNoShift);
  });
}
