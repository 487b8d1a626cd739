#include "operators/pixelwise/mask.h"

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "operators/pixelwise/pixel_rows.h"

namespace {

void ClearOutside(GRImage_struct* image, const MaskPart& part) {
  const auto bytes = DestinationOf<uint8_t>(RecordOf({}, image, nullptr, image));
  if (bytes.empty()) return;
  const int pixelBytes = BytesPerPixel(image->type);
  for (int y = 0; y < bytes.height; ++y) {
    const auto row = bytes.line(y);
    if (y < part.imageY || y >= part.imageY + part.height) {
      std::ranges::fill(row, 0);
    } else {
      std::ranges::fill(row.first(part.imageX * pixelBytes), 0);
      std::ranges::fill(row.subspan((part.imageX + part.width) * pixelBytes), 0);
    }
  }
}

// `destination` may be the source, but not the mask.
void MaskInto(const GRImage_struct* source, const GRImage_struct* mask,
              GRImage_struct* destination) {
  const MaskPart part = CalcMaskPart(*source, *mask);
  PrepareDestination(source, destination);
  if (part.width < source->width || part.height < source->height) ClearOutside(destination, part);
  ThrowIfError(MaskImageRows(RecordUnderMask(source, mask, destination)));
}

}  // namespace

Status MaskImageRows(const PixelOperationRecord& record) {
  if (record.secondType != OVRA_IMAGE_U8) return kTypeNotSupported;
  return StatusOf([&] {
    ForPixelSize(record.firstType, [&]<class P>(P) {
      using T = ValueOf<P>;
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
  if (!mask || mask == source) return CopyImagePixels(source, destination);
  if (mask->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  const MaskPart part = CalcMaskPart(*source, *mask);
  const bool misses = part.width == 0 || part.height == 0;
  if (misses && destination != source && destination != mask) return kSuccess;
  return StatusOf([&] {
    if (destination != mask) return MaskInto(source, mask, destination);
    const AutoGRImage result(mask);
    MaskInto(source, mask, result);
    ThrowIfError(ReplaceImage(destination, result));
  });
}
