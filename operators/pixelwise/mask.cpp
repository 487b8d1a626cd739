/*
 * Copies source pixels under a U8 mask and zeroes the rest. MaskImpl settles the types and the
 * special cases, MaskInto clears what lies outside the mask, and MaskImageRows handles the
 * rectangle where mask and source overlap.
 */
#include "operators/pixelwise/mask.h"

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "operators/pixelwise/masked_transform.h"
#include "operators/pixelwise/pixel_rows.h"
#include "platform/services/regions/rectangles.h"

namespace {

// `destination` may be the source, but not the mask.
void MaskInto(const GRImage_struct* source, const GRImage_struct* mask,
              GRImage_struct* destination) {
  const RectBounds covered = CoveredBounds(CalcMaskPart(*source, *mask));
  PrepareDestination(source, destination);
  // Needs the destination at its final size, hence after PrepareDestination. Where the overlap is
  // empty this clears the whole image.
  ClearAround(covered, destination);
  ThrowIfError(MaskImageRows(RecordUnderMask(source, mask, destination)));
}

}  // namespace

Status MaskImageRows(const PixelOperationRecord& record) {
  if (record.secondType != OVRA_IMAGE_U8) return kTypeNotSupported;
  return StatusOf([&] {
    ForPixelSize(record.firstType, [&]<class P>(P) {
      using T = ValueOf<P>;
      // The mask byte becomes all ones or all zeros. Without `!= 0` a mask value of 64 would give
      // -64, and a pixel of 0x2B would lose its low six bits and become 0.
      if (record.width <= 0) return;
      ParallelMapPixels(
          DestinationOf<T>(record), [](T pixel, uint8_t keep) { return T(pixel & -T(keep != 0)); },
          FirstOf<T>(record), SecondOf<uint8_t>(record));
    });
  });
}

Status MaskImpl(const GRImage_struct* source, const GRImage_struct* mask,
                GRImage_struct* destination) {
  if (BytesPerPixel(source->type) == 0) return kTypeNotSupported;
  if (destination->type != source->type) return kTypesDiffer;
  // Comes before the check of the mask's type, so a source of any supported type may be its own
  // mask.
  if (!mask || mask == source) return CopyImagePixels(source, destination);
  if (mask->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  if (MissesImage(mask, source) && destination != source && destination != mask) return kSuccess;
  return StatusOf([&] {
    if (destination != mask) return MaskInto(source, mask, destination);
    // Preparing and clearing the destination would destroy a mask that is still to be read, so the
    // result is built apart and swapped in at the end.
    const AutoGRImage result(mask);
    MaskInto(source, mask, result);
    ThrowIfError(ReplaceImage(destination, result));
  });
}
