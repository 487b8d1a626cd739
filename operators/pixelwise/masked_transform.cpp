#include "operators/pixelwise/masked_transform.h"

#include "frame/objects/image_holder.h"

void TransformUnderMask(const GRImage_struct* source, const GRImage_struct* mask,
                        GRImage_struct* destination,
                        FunctionRef<void(const PixelOperationRecord&)> transform) {
  ThrowUnless(destination->type == source->type, kTypesDiffer);
  ThrowUnless(!mask || mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
  if (mask == destination) {
    const AutoGRImage result(destination);
    TransformUnderMask(source, mask, result, transform);
    return ThrowIfError(ReplaceImage(destination, result));
  }

  const PixelOperationRecord covered = RecordUnderMask(source, mask);
  const bool coversAll = covered.width == source->width && covered.height == source->height;
  ThrowIfError(CopyAttributes(source, destination));
  ThrowIfError(coversAll ? ResizeImage(destination, source->width, source->height)
                         : CopyImagePixels(source, destination));
  if (HasPixels(source) && !MissesImage(mask, source))
    transform(RecordUnderMask(source, mask, destination));
}

bool MissesImage(const GRImage_struct* mask, const GRImage_struct* image) {
  return mask && CalcMaskPart(*image, *mask).width == 0;
}
