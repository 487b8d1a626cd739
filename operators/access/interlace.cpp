/*
 * Weaves two fields into a frame and takes them apart again, row by row in parallel. Both entry
 * points check types first, then deal with a field that is the frame itself, then drop calibration
 * and resize, and copy pixels last. The copying depends on pixel size alone, so ForPixelSize
 * serves types of equal size with the same code.
 */
#include "operators/access/interlace.h"

#include <algorithm>
#include <array>
#include <optional>

#include "calibration/view/invalidate.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace {

void CheckFields(const GRImage_struct* frame, const GRImage_struct* even,
                 const GRImage_struct* odd) {
  ThrowUnless(frame, kNotAnImage);
  for (const auto* field : {even, odd})
    ThrowUnless(!field || field->type == frame->type, kTypesDiffer);
}

// Like Separate, runs through the frame once.
template <class T>
void Combine(Plane<const T> even, Plane<const T> odd, Plane<T> frame) {
  ParallelRows(frame.height, 2 * sizeof(T) * frame.width, [&](int begin, int end) {
    for (int y = begin; y < end; ++y)
      std::copy_n((y % 2 ? odd : even).row(y / 2), frame.width, frame.row(y));
  });
}

// An empty field is left out.
template <class T>
void Separate(Plane<const T> frame, Plane<T> even, Plane<T> odd) {
  ParallelRows(frame.height / 2, 4 * sizeof(T) * frame.width, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      // An empty field has width 0, so nothing is copied for it.
      std::copy_n(frame.row(2 * y), even.width, even.row(y));
      std::copy_n(frame.row(2 * y + 1), odd.width, odd.row(y));
    }
  });
}

}  // namespace

Status InterlaceCombineImpl(GRImage_struct* frame, const GRImage_struct* even,
                            const GRImage_struct* odd) {
  return StatusOf([&] {
    CheckFields(frame, even, odd);
    // With no field at all the call succeeds and the frame stays unchanged.
    if (!even && !odd) return;
    if (!even) even = odd;
    if (!odd) odd = even;
    TakeBitDepth(even, frame);

    std::optional<AutoGRImage> spareEven, spareOdd;
    // Compared before `even` may be replaced by a spare, after which the pointers would differ.
    // One spare then serves both fields.
    const bool oneField = even == odd;
    // The frame is resized and overwritten below, so a field that is also the frame has to be read
    // from a spare image.
    even = ApartFrom(frame, even, spareEven);
    odd = oneField ? even : ApartFrom(frame, odd, spareOdd);

    // Doubled in 64 bits, as two fields of 2^30 rows would overflow an int.
    const int64_t height = 2 * int64_t{std::min(even->height, odd->height)};
    ThrowUnless(height <= INT32_MAX, kOutOfMemory);
    InvalidateCalibrationAndOverlays(frame);
    ThrowIfError(ResizeImage(frame, std::min(even->width, odd->width), int(height)));
    if (HasPixels(frame)) {
      ForPixelSize(frame->type, [&]<class P>(P) {
        Combine(PixelsOf<P>(even), PixelsOf<P>(odd), WritablePixelsOf<P>(frame));
      });
    }
  });
}

Status InterlaceSeparateImpl(const GRImage_struct* frame, GRImage_struct* even,
                             GRImage_struct* odd) {
  return StatusOf([&] {
    CheckFields(frame, even, odd);
    // If a field is the frame, its rows go to `target` first, because writing them straight into
    // the frame would destroy rows still to be read. Otherwise the lambda writes to the given
    // fields directly.
    WriteApart(frame, even == frame ? even : odd, [&](GRImage_struct* target) {
      std::array fields{even, odd};
      const bool replacesFrame = even == frame || odd == frame;
      // `target` takes the frame's place, so it needs the frame's attributes as well.
      if (replacesFrame) ThrowIfError(CopyAttributes(frame, target));
      for (GRImage_struct*& field : fields) {
        if (!field) continue;
        if (field == frame) {
          field = target;
        } else if (replacesFrame) {
          KeepOriginal(field);
        }
        TakeBitDepth(frame, field);
        InvalidateCalibrationAndOverlays(field);
        // Both fields get the rounded-down half: 5 rows give 2 and 2.
        ThrowIfError(ResizeImage(field, frame->width, frame->height / 2));
      }
      if (HasPixels(frame)) {
        ForPixelSize(frame->type, [&]<class P>(P) {
          const auto rowsOf = [](GRImage_struct* field) {
            return field ? WritablePixelsOf<P>(field) : image_matrix<P>{};
          };
          Separate(PixelsOf<P>(frame), rowsOf(fields[0]), rowsOf(fields[1]));
        });
      }
    });
  });
}
