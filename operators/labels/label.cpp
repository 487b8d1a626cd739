/*
 * Finds the particles of an integer image as runs, then writes their numbers into another image or
 * back into the same one. Failed checks are thrown on the way, and LabelImpl turns them into a
 * status.
 */
#include "operators/labels/label.h"

#include "frame/objects/image_holder.h"
#include "platform/services/images/pixel_types.h"

LabelledRuns LabelParticlesCore(GRImage_struct* source, bool eightConnected) {
  ThrowUnless(source, kNotAnImage);
  ThrowUnless(IsInteger(source->type), kTypeNotSupported);
  ThrowUnless(source->border >= BorderNeeded(eightConnected), kBorderTooSmall);
  ThrowIfError(ClearBorder(source));
  return {source, eightConnected};
}

Status LabelImpl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected,
                 int32_t& count) {
  // Zeroed before the checks, so a refused call leaves a count of 0.
  count = 0;
  return StatusOf([&] {
    // The runs are taken before the destination is resized and painted, so it can be the source.
    const LabelledRuns particles = LabelParticlesCore(source, eightConnected);
    ThrowIfError(ResizeImage(destination, source->width, source->height));
    ThrowUnless(IsInteger(destination->type), kTypesDiffer);

    const bool wide = destination->type != OVRA_IMAGE_U8;
    if (wide && destination->border >= BorderNeeded(eightConnected))
      ThrowIfError(ClearBorder(destination));
    particles.Paint(destination, wide ? UINT16_MAX : UINT8_MAX);
    ForgetDeepGreys(destination);
    count = particles.count();
  });
}
