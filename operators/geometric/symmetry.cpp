/*
 * Mirrors and transposes images. SymmetryImpl looks its axis up in a table of orientations, while
 * TransposeImpl uses one fixed orientation and exchanges width and height. Both pass through
 * RedrawSameType to ReorientPixels, which combines flipped views of the planes with a single pass
 * over the pixels.
 */
#include "operators/geometric/symmetry.h"

#include <iterator>

#include "operators/geometric/redraw.h"
#include "platform/kernels/mirror.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/images/rows.h"

namespace {

// By FlipAxis_enum.
constexpr PixelOrientation kSymmetries[] = {
    {.bottomUp = true},
    {.rightToLeft = true},
    {.rightToLeft = true, .bottomUp = true},
    {.transposed = true},
    {.transposed = true, .rightToLeft = true, .bottomUp = true}};

template <class T>
void Reorient(Plane<const T> in, Plane<T> out, PixelOrientation orientation) {
  const size_t bytesPerRow = 2 * sizeof(T) * out.width;
  // Writing into an upside-down view saves a second pass. It is flipped before the rows are shared
  // out, so begin and end count flipped rows.
  if (orientation.bottomUp) out = UpsideDown(out);
  if (orientation.transposed) {
    // Source rows become columns, so reversing them mirrors the result: 12 over 34 transposes to
    // 13 over 24, but from reversed rows to 31 over 42.
    if (orientation.rightToLeft) in = UpsideDown(in);
    ParallelRows(out.height, bytesPerRow, [&](int begin, int end) {
      // Rows begin to end of the result are the same-numbered columns of the source.
      TransposePixels(in.part(begin, 0, end - begin, in.height), out.rows(begin, end));
    });
  } else if (orientation.rightToLeft) {
    ParallelRows(out.height, bytesPerRow, [&](int begin, int end) {
      MirrorRows(in.rows(begin, end), out.rows(begin, end));
    });
  } else {
    CopyRows(in, out);
  }
}

}  // namespace

void ReorientPixels(const GRImage_struct* source, GRImage_struct* target,
                    PixelOrientation orientation) {
  ForPixelSize(source->type, [&]<class P>(P) {
    const auto out = WritablePixelsOf<P>(target);
    if (!out.empty()) Reorient(PixelsOf<P>(source), out, orientation);
  });
}

Status SymmetryImpl(const GRImage_struct* source, GRImage_struct* destination, uint32_t axis) {
  return StatusOf([&] {
    RequireGreyOrPacked(source);
    // Must precede the next line, which indexes the table with axis.
    ThrowUnless(axis < std::size(kSymmetries), kBadSymmetryAxis);
    // The target keeps the source's width and height, so a transposed picture fits only if they
    // are equal.
    ThrowUnless(!kSymmetries[axis].transposed || source->width == source->height, kSizesDiffer);
    RedrawSameType(source, destination, source->width, source->height, [&](auto* target) {
      // The overlays get the bare axis number, so the order of the table has to agree with what it
      // means there.
      ThrowIfError(SymmetryAndDuplicateImOverlays(source, target, axis));
      ReorientPixels(source, target, kSymmetries[axis]);
    });
  });
}

Status TransposeImpl(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    ThrowUnless(source, kNotAnImage);
    ThrowUnless(!IsOneOf<PixelU16, PixelRGBU64>(source->type), kTypeNotSupported);
    RedrawSameType(source, destination, source->height, source->width,
                   [&](auto* target) { ReorientPixels(source, target, {.transposed = true}); });
    InvalidateCalibrationAndOverlays(destination);
  });
}
