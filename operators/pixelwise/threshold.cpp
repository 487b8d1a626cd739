#include "operators/pixelwise/threshold.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace {

// The rules join their comparisons with & and |, which need no branch.
template <class T>
void ThresholdPixels(Plane<const T> in, Plane<T> out, const ThresholdRange& range) {
  const T low = Saturate<T>(range.rangeMin), high = Saturate<T>(range.rangeMax);
  const T value = Saturate<T>(range.newValue);
  const auto replace = [=](T pixel) { return (pixel >= low) & (pixel <= high) ? value : T{0}; };
  const auto keep = [=](T pixel) { return (pixel < low) | (pixel > high) ? T{0} : pixel; };
  if (range.useNewValue) {
    ParallelMapPixels(out, replace, in);
  } else {
    ParallelMapPixels(out, keep, in);
  }
}

}  // namespace

Status ThresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                     const ThresholdRange& range) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(IsGrey(source->type), kTypeNotSupported);
    if (source->width == 0 && source->height == 0) return ResizeImage(destination, 0, 0);
    ThrowUnless(destination->type == source->type, kTypesDiffer);

    PrepareDestination(source, destination);
    ForGreyType(source->type, [&]<class P>(P) {
      ThresholdPixels(PixelsOf<P>(source), WritablePixelsOf<P>(destination), range);
      if constexpr (IsOneOf<PixelI16, PixelU16>(P::kType)) {
        const int32_t newValue = range.useNewValue ? Saturate<ValueOf<P>>(range.newValue) : 0;
        ThrowIfError(FitBitDepthToValue(destination, newValue));
      }
    });
    return kSuccess;
  });
}

Status FitBitDepthToValue(GRImage_struct* image, int32_t value) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(IsOneOf<PixelI16, PixelU16>(image->type), kTypeNotSupported);
    if (value == 0 || (BitDepthOf(image) == 0 && image->type == OVRA_IMAGE_I16)) return;
    const auto magnitude = uint32_t(std::abs(int64_t{value}));
    ThrowIfError(SetBitDepth(image, std::max<uint32_t>(8, std::bit_width(magnitude))));
  });
}
