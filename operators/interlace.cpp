#include "operators/interlace.h"

#include <algorithm>
#include <optional>

#include "calibration/invalidate.h"
#include "frame/image_holder.h"
#include "platform/services/pixel_types.h"

namespace {

void CheckFields(const GRImage_struct* frame, const GRImage_struct* even,
                 const GRImage_struct* odd) {
  ThrowUnless(frame, kNotAnImage);
  for (const auto* field : {even, odd})
    ThrowUnless(!field || field->type == frame->type, kTypesDiffer);
}

template <class P>
void CopyRow(const GRImage_struct* source, int from, GRImage_struct* destination, int to) {
  if (source == destination && from == to) return;
  std::copy_n(PixelsOf<P>(source).row(from), destination->width,
              WritablePixelsOf<P>(destination).row(to));
}

}  // namespace

Status InterlaceCombineImpl(GRImage_struct* frame, const GRImage_struct* even,
                            const GRImage_struct* odd) {
  return StatusOf([&] {
    CheckFields(frame, even, odd);
    if (!even && !odd) return;
    if (!even || !odd) even = odd = even ? even : odd;

    std::optional<AutoGRImage> spare;  // resizing the frame would clear a field that it is
    if (even == frame || odd == frame) {
      ThrowIfError(CopyImagePixels(frame, spare.emplace(frame->type)));
      if (even == frame) even = *spare;
      if (odd == frame) odd = *spare;
    }

    const int64_t height = 2 * int64_t{std::min(even->height, odd->height)};
    ThrowUnless(height <= INT32_MAX, kOutOfMemory);
    ThrowIfError(ResizeImage(frame, std::min(even->width, odd->width), int(height)));
    ForPixelSize(frame->type, [&]<class P>(P) {
      if (!HasPixels(frame)) return;
      for (int y = 0; y < height; ++y) CopyRow<P>(y % 2 ? odd : even, y / 2, frame, y);
    });
    InvalidateCalibrationAndOverlays(frame);
  });
}

Status InterlaceSeparateImpl(const GRImage_struct* frame, GRImage_struct* even,
                             GRImage_struct* odd) {
  return StatusOf([&] {
    CheckFields(frame, even, odd);
    const int width = frame->width, height = frame->height / 2;
    GRImage_struct* const fields[] = {even, odd};
    for (auto* field : fields) {
      if (field && field != frame) ThrowIfError(ResizeImage(field, width, height));
    }
    // From the top down, so that a frame that is its own field is read before it is overwritten.
    ForPixelSize(frame->type, [&]<class P>(P) {
      if (!HasPixels(frame)) return;
      for (int y = 0; y < 2 * height; ++y) {
        if (auto* field = fields[y % 2]) CopyRow<P>(frame, y, field, y / 2);
      }
    });
    for (auto* field : fields) {
      if (!field) continue;
      ThrowIfError(ResizeImage(field, width, height));
      InvalidateCalibrationAndOverlays(field);
    }
  });
}
