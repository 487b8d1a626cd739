/*
 * Enlarges part of an image by repeating pixels, and wraps extraction and resampling so that
 * overlays and calibration fit the new geometry. Arguments are checked first; then WriteApart
 * supplies the target that the work is done on. ExpandImpl clips the part, adapts attributes and
 * overlays, resizes the target and fills its rows in parallel. The extracting and resampling
 * functions leave the pixels to another operator and pass it a callback that corrects calibration
 * and overlays.
 */
#include "operators/geometric/scaling.h"

#include <algorithm>
#include <cstring>

#include "calibration/view/invalidate.h"
#include "calibration/view/subimage.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/regions/rectangles.h"

namespace {

// The factor is a template argument, so the inner loop has a fixed length that the compiler can
// unroll.
template <size_t kFactor, class T>
KERNEL void RepeatByConstant(const T* in, size_t count, T* out) {
  LANES for (size_t x = 0; x < count; ++x) {
    for (size_t i = 0; i < kFactor; ++i) out[kFactor * x + i] = in[x];
  }
}

// Writes whole vectors; what one pixel spills over is overwritten by the next.
template <class T>
KERNEL void RepeatByAny(const T* in, size_t count, size_t factor, T* out) {
  using Vector [[gnu::vector_size(16)]] = T;
  constexpr size_t kLanes = sizeof(Vector) / sizeof(T);
  // A pixel spills at most kLanes - 1 elements past its own copies. With kLanes pixels kept back,
  // each at least one element wide, the spill still lands inside the row. Rows of no more than
  // kLanes pixels skip the vector loop altogether.
  const size_t lastPixels = std::min(count, kLanes);  // these could spill out of the row
  size_t x = 0;
  for (; x < count - lastPixels; ++x, out += factor) {
    // Adding a scalar to a zero vector copies it into every lane.
    const Vector copies = Vector{} + in[x];
    std::memcpy(out, &copies, sizeof copies);
    // Needed when a pixel's copies exceed one vector: bytes at factor 20 are written at 0 and 16,
    // and the 12 extra ones are overwritten later.
    for (size_t i = kLanes; i < factor; i += kLanes) std::memcpy(out + i, &copies, sizeof copies);
  }
  // Writes exactly `factor` elements per pixel, so the row ends where it should.
  for (; x < count; ++x) out = std::fill_n(out, factor, in[x]);
}

template <class T>
void RepeatPixels(const T* in, size_t count, size_t factor, T* out) {
  // Expects a factor of at least 1, which ExpandImpl ensures.
  switch (factor) {
    case 1:
      return void(std::copy_n(in, count, out));
    case 2:
      return RepeatByConstant<2>(in, count, out);
    case 3:
      return RepeatByConstant<3>(in, count, out);
    case 4:
      return RepeatByConstant<4>(in, count, out);
    default:
      return RepeatByAny(in, count, factor, out);
  }
}

template <class T>
void ExpandPixels(Plane<const T> in, Plane<T> out, int xFactor, int yFactor) {
  // The work is split by source rows. Each owns yFactor destination rows of its own, so threads
  // never write the same row; the second argument is the number of bytes written per source row.
  ParallelRows(in.height, out.width * sizeof(T) * yFactor, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      T* const first = out.row(y * yFactor);
      RepeatPixels(in.row(y), in.width, xFactor, first);
      // Pixels are repeated across once, and the finished row is then copied to those below it.
      for (int i = 1; i < yFactor; ++i) std::copy_n(first, out.width, first + i * out.step);
    }
  });
}

// Unlike an intersection, a rectangle beside the image keeps its extent along that side.
RectBounds ClipEachSide(const RectBounds& bounds, const ImageInfo* image) {
  // Right and bottom are clamped from the new left and top, so reversed bounds become empty
  // instead of negative. In a 10 x 10 image, columns 20 to 30 and rows 2 to 5 give width 0 and
  // height 3.
  const int left = std::clamp(bounds.left, 0, image->width);
  const int top = std::clamp(bounds.top, 0, image->height);
  return {left, top, std::clamp(bounds.right, left, image->width),
          std::clamp(bounds.bottom, top, image->height)};
}

int ExpandedLength(int length, int factor) {
  // Multiplied in 64 bits, since the int product could overflow before the comparison: 70000 *
  // 40000 is 2.8 billion, beyond INT32_MAX, and is refused.
  ThrowUnless(int64_t{length} * factor <= INT32_MAX, kOutOfMemory);
  return length * factor;
}

void Expand(const GRImage_struct* source, GRImage_struct* destination, const RectBounds& part,
            int xFactor, int yFactor) {
  // Both lengths are worked out before the destination is touched, so a result that is too large
  // changes nothing.
  const int width = ExpandedLength(part.right - part.left, xFactor);
  const int height = ExpandedLength(part.bottom - part.top, yFactor);
  ThrowIfError(CopyAttributes(source, destination));
  InvalidateCalibration(destination);
  // The shift is in source pixels and so comes before the scaling; in the other order it would
  // have to be multiplied by the factors.
  ThrowIfError(ShiftAndDuplicateImOverlays(destination, destination, {-part.left, -part.top}));
  ThrowIfError(ScaleImOverlays(destination, xFactor, yFactor));
  ThrowIfError(ResizeImage(destination, width, height));
  ForPixelSize(source->type, [&]<class P>(P) {
    if constexpr (sizeof(ValueOf<P>) > 4) {
      throw kTypeNotSupported;
    } else if (HasPixels(destination)) {
      ExpandPixels(PartOf(PixelsOf<P>(source), part), WritablePixelsOf<P>(destination), xFactor,
                   yFactor);
    }
  });
}

// A step of 2 halves the overlays; steps below 1 count as 1, which also avoids a division by zero.
void ThinOverlays(GRImage_struct* image, int xStep, int yStep) {
  ThrowIfError(ScaleImOverlays(image, 1.0 / std::max(xStep, 1), 1.0 / std::max(yStep, 1)));
}

bool IsCalibrated(const GRImage_struct* image) {
  int32_t present;
  ThrowIfError(IsLumenoInfoPresent(image, kInfoCalibration, &present));
  return present;
}

}  // namespace

Status ExpandImpl(const GRImage_struct* source, GRImage_struct* destination,
                  const RectBounds& bounds, int xFactor, int yFactor) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    WriteApart(source, destination, [&](GRImage_struct* target) {
      // The part is clipped to the source, and factors below 1 count as 1.
      Expand(source, target, ClipEachSide(bounds, source), std::max(xFactor, 1),
             std::max(yFactor, 1));
    });
  });
}

Status ExtractImageWithOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                const RectBounds& bounds, int xStep, int yStep) {
  return ExtractImageWithOverlays2(source, destination, bounds, xStep, yStep,
                                   /*keepCalibration=*/false);
}

Status ExtractImageWithOverlays2(const GRImage_struct* source, GRImage_struct* destination,
                                 const RectBounds& bounds, int xStep, int yStep,
                                 bool keepCalibration) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    // A calibration can be kept only if no pixels are skipped, that is with both steps at most 1.
    const bool keeps = keepCalibration && xStep <= 1 && yStep <= 1;
    const bool movesCalibration = keeps && IsCalibrated(source);
    // The first pixel taken, held inside the image. For an empty image the inner max keeps the
    // upper limit at 0, as std::clamp is undefined when its limits are reversed.
    const Point_struct corner = {std::clamp(bounds.left, 0, std::max(0, source->width - 1)),
                                 std::clamp(bounds.top, 0, std::max(0, source->height - 1))};
    WriteApart(source, destination, [&](GRImage_struct* target) {
      ThrowIfError(ExtractImpl(source, target, bounds, xStep, yStep, [&] {
        // Overlays need no thinning on this path, because both steps are at most 1 and the scale
        // would be 1.
        if (movesCalibration)
          return ThrowIfError(CopyCalibrationForSubimage(source, target, corner));
        // Skipped when keeping was asked for but the source has no calibration, so there is
        // nothing to drop.
        if (!keeps) InvalidateCalibration(target);
        ThinOverlays(target, xStep, yStep);
      }));
    });
  });
}

Status ResampleImageWithOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                 const RectBounds& bounds, int width, int height, uint32_t method,
                                 bool keepOverlays) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    // Bounds may reach beyond the source, and the overlay scale below is measured on the part
    // inside it. ResampleImpl still gets the bounds as they were passed.
    const RectBounds part = Intersection(bounds, BoundsOf(source));
    WriteApart(source, destination, [&](GRImage_struct* target) {
      ThrowIfError(ResampleImpl(source, target, &bounds, width, height, method, [&] {
        InvalidateCalibration(target);
        if (!keepOverlays) {
          (void)ForceImOverlayDisposeOnImageWrite(target);
        } else if (!IsEmpty(part) && width > 0 && height > 0) {
          // 50 source columns drawn 200 wide scale the overlays by 4. The conversion to double
          // keeps fractions, and the condition above rules out an empty part, whose width or
          // height would be a zero divisor.
          ThrowIfError(ScaleImOverlays(target, double(width) / (part.right - part.left),
                                       double(height) / (part.bottom - part.top)));
        }
      }));
    });
  });
}
