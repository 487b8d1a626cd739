/*
 * Turns whole images into the record that the row functions work on, and wraps that in the steps
 * which two-image and constant operations share. CombineImages first refuses unfit types, then
 * gives the destination its attributes, bit depth and size, and last builds a record with RecordOf
 * and hands it to the caller's row function. Errors are thrown inside and leave as a Status, so a
 * call refused late has already changed the destination. RecordUnderMask builds its record the
 * same way and then narrows it to what a mask covers.
 */
#include "operators/pixelwise/pixel_operation.h"

#include "platform/services/attachments/extra_info.h"
#include "platform/services/images/pixel_types.h"

namespace {

// Both sides must be 0: an image of 0 x 5 is not unset and takes part in the size check like any
// other.
bool IsUnset(const GRImage_struct* image) { return image->width == 0 && image->height == 0; }

// The step counts pixels, so the whole offset is scaled by the pixel size: x = 1, y = 2 and a step
// of 8 at 2 bytes a pixel give (2 * 8 + 1) * 2 = 34 bytes. Null stays null, which lets Part move a
// record that lacks an operand or a destination.
void* PixelAt(const void* origin, uint32_t type, std::ptrdiff_t step, int x, int y) {
  auto* bytes = static_cast<std::byte*>(const_cast<void*>(origin));
  return bytes ? bytes + (y * step + x) * BytesPerPixel(type) : nullptr;
}

// Of the result. An image of at most 8 bits, such as a mask, does not tell how deep the picture is
// that it selects from, nor does one without pixels.
uint32_t DepthOfBoth(const GRImage_struct* first, const GRImage_struct* second) {
  // A first image of depth 12 keeps 12 whatever the second has. One of type I16 and depth 8 beside
  // a second of type I16 and depth 12 gives 12, but beside a U8 image it stays at 8.
  const uint32_t depth = BitDepthOf(first);
  const bool isNarrow = first->type == OVRA_IMAGE_U8 || (depth > 0 && depth <= 8);
  if (!second || !(isNarrow || IsUnset(first))) return depth;
  return second->type == OVRA_IMAGE_U8 ? depth : BitDepthOf(second);
}

}  // namespace

// The float holds 24 significant bits, enough for three packed 8-bit channels but not for three of
// 16 bits; the integer keeps those whole.
PixelOperationRecord& PixelOperationRecord::SetConstant(double constant) {
  integerConstant = Saturate<int64_t>(constant);
  floatConstant = float(constant);
  return *this;
}

// Moves the three origins and leaves the steps as they are. Nothing is checked against the old
// size, so the caller must stay within it. With a step of 0 the top offset has no effect on that
// operand, though the left one has.
PixelOperationRecord PixelOperationRecord::Part(int left, int top, int partWidth,
                                                int partHeight) const {
  PixelOperationRecord part = *this;
  part.first = PixelAt(first, firstType, firstStep, left, top);
  part.second = PixelAt(second, secondType, secondStep, left, top);
  part.destination = PixelAt(destination, firstType, destinationStep, left, top);
  part.width = partWidth;
  part.height = partHeight;
  return part;
}

// The size is that of `first` alone, so the caller must have made sure that the others are as
// large. Constants and rounding keep their defaults until the caller sets them.
PixelOperationRecord RecordOf(PixelOperation operation, const GRImage_struct* first,
                              const GRImage_struct* second, GRImage_struct* destination) {
  return {.operation = operation,
          .firstType = first->type,
          .secondType = (second ? second : first)->type,
          .first = first->pixels,
          .second = second ? second->pixels : nullptr,
          .destination = destination ? BeginPixelWrite(destination) : nullptr,
          .firstStep = first->pixelsPerLine,
          .secondStep = second ? second->pixelsPerLine : 0,
          .destinationStep = destination ? destination->pixelsPerLine : 0,
          .width = first->width,
          .height = first->height};
}

PixelOperationRecord RecordUnderMask(const GRImage_struct* image, const GRImage_struct* mask,
                                     GRImage_struct* destination) {
  PixelOperationRecord record = RecordOf({}, image, nullptr, destination);
  if (!mask) return record;
  const MaskPart part = CalcMaskPart(*image, *mask);
  // Part moves by the offset within the image, while the mask has an offset of its own. The mask
  // is therefore put in afterwards, from its own origin.
  record = record.Part(part.imageX, part.imageY, part.width, part.height);
  record.secondType = mask->type;
  record.second = PixelAt(mask->pixels, mask->type, mask->pixelsPerLine, part.maskX, part.maskY);
  record.secondStep = mask->pixelsPerLine;
  record.isMasked = true;
  return record;
}

Status CombineImages(const GRImage_struct* first, const GRImage_struct* second,
                     GRImage_struct* destination, bool allowPromotion,
                     const PixelOperationRecord& request,
                     Status (*runRows)(const PixelOperationRecord&)) {
  return StatusOf([&] {
    const bool takesTwoImages = OperationTakesTwoImages(request.operation);
    ThrowUnless(second || !takesTwoImages, kNotAnImage);
    // A second type of equal rank does not promote; whether such a pair can be worked on is left
    // to `runRows`.
    const bool promotes = second && TypeRank(second->type) > TypeRank(first->type);
    ThrowUnless(allowPromotion || !promotes, kTypesDiffer);
    ThrowUnless(destination->type == (promotes ? second : first)->type, kTypesDiffer);

    const uint32_t depth = DepthOfBoth(first, second);  // read before a source is written
    ThrowIfError(CopyAttributes(first, destination));
    ThrowIfError(SetBitDepth(destination, depth));
    if (second && !SameSize(first, second)) {
      // The sizes differ here, so at most one of the two is unset, and the other is the one to
      // copy. The copy ends the call: no rows are run and no attachments are removed.
      ThrowUnless(IsUnset(first) || IsUnset(second), kSizesDiffer);
      return ThrowIfError(CopyImagePixels(IsUnset(first) ? second : first, destination));
    }
    // A destination that is also an operand has this size already, since the operands agree by
    // now.
    ThrowIfError(ResizeImage(destination, first->width, first->height));

    // The record takes its type from the first operand, and the destination has the richer type.
    // The swap comes after the attributes and depth were taken from the caller's first image, and
    // is right only where the order of operands does not matter.
    if (promotes) std::swap(first, second);
    PixelOperationRecord record = RecordOf(request.operation, first, second, destination);
    record.integerConstant = request.integerConstant;
    record.floatConstant = request.floatConstant;
    record.rounding = request.rounding;
    ThrowIfError(runRows(record));
    if (takesTwoImages) ThrowIfError(RemoveLumenoInfo2(destination, kInfoOfOneSource));
  });
}

// Red 1, green 2 and blue 3 in 8-bit channels give 1 * 65536 + 2 * 256 + 3 = 66051. The fourth
// channel is left out. Three 16-bit channels need 48 bits, which a double holds exactly.
double ConstantOf(const PixelValue& value, uint32_t type) {
  if (IsGrey(type)) return value.grey;
  const auto packed = [](const auto& colour) {
    constexpr int kBits = 8 * sizeof colour.blue;
    // Widened before the shift, because 16-bit channels move red up by 32 bits, too far for an
    // int.
    return double(colour.blue | int64_t{colour.green} << kBits | int64_t{colour.red} << 2 * kBits);
  };
  return type == OVRA_IMAGE_RGBU64 ? packed(value.rgbU64) : packed(value.rgb);
}
