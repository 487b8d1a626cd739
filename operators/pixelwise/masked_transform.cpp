/*
 * Lets a callback transform the pixels in the rectangle under the mask and copies those around it
 * from the source. Without a mask the callback gets the whole image.
 */
#include "operators/pixelwise/masked_transform.h"

#include "frame/objects/image_holder.h"
#include "platform/services/regions/rectangles.h"

void TransformUnderMask(const GRImage_struct* source, const GRImage_struct* mask,
                        GRImage_struct* destination,
                        FunctionRef<void(const PixelOperationRecord&)> transform) {
  ThrowUnless(destination->type == source->type, kTypesDiffer);
  ThrowUnless(!mask || mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
  // Writing straight into the mask would change it while it is being read. The call on the
  // temporary image does not come back here, as `result` is not the mask.
  if (mask == destination) {
    const AutoGRImage result(destination);
    TransformUnderMask(source, mask, result, transform);
    return ThrowIfError(ReplaceImage(destination, result));
  }

  PrepareDestination(source, destination);
  if (!HasPixels(source)) return;
  if (!MissesImage(mask, source)) transform(RecordUnderMask(source, mask, destination));
  // In place, the pixels around the mask already have their values.
  if (!mask || source == destination) return;
  const RectBounds covered = CoveredBounds(CalcMaskPart(*source, *mask));
  ForPartsAround(covered, BoundsOf(source), [&](const RectBounds& part) {
    ThrowIfError(CopyImageRect(source, part, destination, {part.left, part.top}));
  });
}

bool MissesImage(const GRImage_struct* mask, const GRImage_struct* image) {
  return mask && CalcMaskPart(*image, *mask).width == 0;
}
