/*
 * Weaves two fields into the even and odd rows of a frame, or takes a frame apart into them. Both
 * entry points check the types, set aside a copy of the frame where it is also a field, resize
 * their destinations, drop the calibration and overlays of these, and then copy whole rows in
 * parallel. The copy has to come before the resizing, which may change the rows still to be read.
 */
#include "operators/interlace.h"

#include <algorithm>
#include <optional>

#include "calibration/invalidate.h"
#include "frame/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/pixel_types.h"

namespace {

void CheckFields(const GRImage_struct* frame, const GRImage_struct* even,
                 const GRImage_struct* odd) {
  ThrowUnless(frame, kNotAnImage);
  for (const auto* field : {even, odd})
    ThrowUnless(!field || field->type == frame->type, kTypesDiffer);
}

// For a frame that is one of its own fields, and so is resized before it has been read.
const GRImage_struct* SpareCopy(const GRImage_struct* frame, std::optional<AutoGRImage>& spare) {
  // The caller's optional owns the copy and has to live as long as the returned pointer is used.
  ThrowIfError(CopyImagePixels(frame, spare.emplace(frame->type)));
  return *spare;
}

// Both run through the frame once, from top to bottom.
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
  // The last row of a frame with an odd height goes to neither field: 5 rows give 2 and 2.
  ParallelRows(frame.height / 2, 4 * sizeof(T) * frame.width, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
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
    if (!even && !odd) return;
    // A single field serves as both, so each of its rows appears twice.
    if (!even || !odd) even = odd = even ? even : odd;

    std::optional<AutoGRImage> spare;
    if (even == frame || odd == frame) {
      const GRImage_struct* copy = SpareCopy(frame, spare);
      if (even == frame) even = copy;
      if (odd == frame) odd = copy;
    }

    // The smaller field sets the size: heights of 5 and 7 give 10 rows. Doubling in 64 bits lets
    // the limit be checked before the conversion to int.
    const int64_t height = 2 * int64_t{std::min(even->height, odd->height)};
    ThrowUnless(height <= INT32_MAX, kOutOfMemory);
    ThrowIfError(ResizeImage(frame, std::min(even->width, odd->width), int(height)));
    InvalidateCalibrationAndOverlays(frame);
    if (!HasPixels(frame)) return;
    ForPixelSize(frame->type, [&]<class P>(P) {
      Combine(PixelsOf<P>(even), PixelsOf<P>(odd), WritablePixelsOf<P>(frame));
    });
  });
}

Status InterlaceSeparateImpl(const GRImage_struct* frame, GRImage_struct* even,
                             GRImage_struct* odd) {
  return StatusOf([&] {
    CheckFields(frame, even, odd);
    std::optional<AutoGRImage> spare;
    if (even == frame || odd == frame) frame = SpareCopy(frame, spare);
    for (GRImage_struct* field : {even, odd}) {
      if (!field) continue;
      ThrowIfError(ResizeImage(field, frame->width, frame->height / 2));
      InvalidateCalibrationAndOverlays(field);
    }
    if (!HasPixels(frame)) return;
    ForPixelSize(frame->type, [&]<class P>(P) {
      const auto rowsOf = [](GRImage_struct* field) {
        // An empty matrix for a missing field makes Separate copy no pixels to it.
        return field ? WritablePixelsOf<P>(field) : image_matrix<P>{};
      };
      Separate(PixelsOf<P>(frame), rowsOf(even), rowsOf(odd));
    });
  });
}
