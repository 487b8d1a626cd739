/*
 * Turns grey pixels outside a closed range into 0 and keeps those inside or gives them one new
 * value. The arguments are checked before the destination is prepared, then one instance for the
 * grey type maps all pixels in parallel. Only a replacement refits the bit depth afterwards.
 */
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
  // Limited once here, so that the rules compare in the pixel's own type: on U8 a range of 300 to
  // 400 becomes 255 to 255 and still holds 255.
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
    // Returns before the types are compared, so an empty source empties a destination of another
    // type too.
    if (source->width == 0 && source->height == 0) return ResizeImage(destination, 0, 0);
    ThrowUnless(destination->type == source->type, kTypesDiffer);

    PrepareDestination(source, destination);
    ForGreyType(source->type, [&]<class P>(P) {
      ThresholdPixels(PixelsOf<P>(source), WritablePixelsOf<P>(destination), range);
    });
    return range.useNewValue ? FitBitDepthToValue(destination, range.newValue) : kSuccess;
  });
}

Status FitBitDepthToValue(GRImage_struct* image, float value) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    const bool isI16 = image->type == OVRA_IMAGE_I16;
    if (!isI16 && image->type != OVRA_IMAGE_U16) return;
    const int stored = isI16 ? Saturate<int16_t>(value) : Saturate<uint16_t>(value);
    if (stored == 0 || (isI16 && BitDepthOf(image) == 0)) return;
    // The sign takes no part: -300 counts as 300 and needs 9 bits, while 70 needs 7 and is raised
    // to 8.
    const int bits = std::bit_width(uint32_t(std::abs(stored)));
    ThrowIfError(SetBitDepth(image, uint32_t(std::max(8, bits))));
  });
}
