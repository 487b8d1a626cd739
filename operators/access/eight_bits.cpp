/*
 * Both conversions first measure the source's values, then choose between plain limiting and a
 * linear mapping, which NarrowPixels applies to the pixels in parallel. They measure differently:
 * by range uses the true extremes and the bit depth, by percentiles a full histogram from which
 * RangeWithoutStrays cuts both ends. Sources that are neither I16 nor U16 return early with
 * success and leave the destination as it is.
 */
#include "operators/access/eight_bits.h"

#include "frame/calls/results.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "operators/access/cast.h"
#include "operators/statistics/histogram.h"
#include "operators/statistics/pixel_range.h"
#include "platform/services/images/pixel_types.h"

namespace {

constexpr int kPixelsPerStray = 1000, kMostStrays = 50;  // fewer than a part of 8 x 8 pixels has
constexpr int kNoShift = -1;  // is limited to 0; a 0 itself would ask for the bit depth's scaling

struct IntegerRange {
  int low, high;
};

IntegerRange RangeWithoutStrays(const GRImage_struct* image) {
  constexpr int kLevels = 1 << 16;
  const int lowest = image->type == OVRA_IMAGE_I16 ? -kLevels / 2 : 0;
  const int highest = lowest + kLevels - 1;
  HistogramReport report;
  // There is one level for each 16-bit value, so a level's index plus `lowest` is the value
  // itself.
  ThrowIfError(
      ComputeHistogramImpl(image, nullptr, kLevels, {float(lowest), float(highest)}, report));
  if (report.numPixels == 0) return {0, 0};

  const std::span<const int32_t> counts(report.histogram);
  const int strays = std::min(report.numPixels / kPixelsPerStray, kMostStrays);
  int low = 0, high = kLevels - 1;
  // Walks inwards until more pixels than `strays` have been seen. Of 3000 pixels 3 may be skipped:
  // three at 32000 are passed over, and the next value with pixels becomes the end. As `strays` is
  // below the number of pixels, the walk stops inside the array.
  for (int64_t seen = counts[low]; seen <= strays; seen += counts[low]) ++low;
  for (int64_t seen = counts[high]; seen <= strays; seen += counts[high]) --high;
  return {lowest + low, lowest + high};
}

// The sizes are equal. `narrow` gives the U8 value of a pixel.
void NarrowPixels(const GRImage_struct* source, GRImage_struct* destination, const auto& narrow) {
  ForPixelType<PixelI16, PixelU16>(source->type, [&]<class P>(P) {
    ParallelMapPixels(WritablePixelsOf<PixelU8>(destination), narrow, PixelsOf<P>(source));
  });
}

}  // namespace

Status ConvertTo8BitByRange(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    if (!IsOneOf<PixelI16, PixelU16>(source->type)) return;
    const auto [least, greatest] = PixelValueRangeOf(source);
    const uint32_t depth = BitDepthOf(source);
    // An unset depth or one above 16 counts as 16, giving 8 surplus bits; a depth below 8 gives a
    // negative surplus, and the values are just limited.
    const int surplus = (depth == 0 || depth > 16 ? 16 : int(depth)) - 8;
    const bool fits = greatest <= 255 && greatest - least <= 255;
    float factor = 1;
    int greyOfZero = 0;
    if (!fits && surplus >= 0) {
      const bool isSigned = source->type == OVRA_IMAGE_I16;
      // Signed values lose one bit more, to make room for both signs around 128. At depth 16 the
      // factor is 1/512, so 32767 becomes 63 + 128 = 191 and -1000 becomes -1 + 128 = 127.
      factor = std::ldexp(1.f, -(surplus + isSigned));
      greyOfZero = isSigned ? 128 : 0;
    }
    PrepareDestination(source, destination);
    NarrowPixels(source, destination, [factor, greyOfZero](auto value) {
      return Saturate<uint8_t>(int(value * factor) + greyOfZero);
    });
  });
}

Status ConvertTo8BitByPercentiles(const GRImage_struct* source, GRImage_struct* destination,
                                  int32_t* range) {
  return StatusOf([&] {
    if (!IsOneOf<PixelI16, PixelU16>(source->type)) return kSuccess;
    const auto [low, high] = RangeWithoutStrays(source);
    // Negative values do not fit here, however narrow their span: -100 to 20 is stretched and
    // reported as 120.
    const bool fits = low >= 0 && high <= 255;
    SetIfGiven(range, fits ? 255 : high - low);
    if (fits) return CastImageImpl(source, destination, OVRA_IMAGE_U8, {}, kNoShift);

    ThrowIfError(ResizeImage(destination, source->width, source->height));
    // The lower bound of 1 avoids a division by zero when all counted pixels are equal; they then
    // become 0.
    const float factor = 255 / float(std::max(high - low, 1));
    NarrowPixels(source, destination, [factor, black = low](auto value) {
      return Saturate<uint8_t>(float(value - black) * factor + 0.5f);
    });
    return kSuccess;
  });
}
