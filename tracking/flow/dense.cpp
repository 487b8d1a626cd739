/*
 * Holds the steps that surround the solving in a dense flow method: checking types, choosing the
 * rectangle, sizing and clearing the velocity images, converting vectors to and from polar form,
 * and taking derivatives row by row. RunDenseMethod is the outer shell, where a failure is caught,
 * the velocities are emptied and the status is thrown on. VelocitiesIn views pixels as floats, so
 * the type check and the sizing come before it.
 */
#include "tracking/flow/dense.h"

#include "frame/parallel.h"
#include "platform/services/regions/roi.h"

namespace Tracking {
namespace {

template <class T>
KERNEL void Derive(Plane<const T> previous, const T* current, int y, DerivativeRow out) {
  const T *const above = previous.row(std::max(y - 1, 0)), *const row = previous.row(y);
  const T* const below = previous.row(std::min(y + 1, previous.height - 1));
  // For 16-bit pixels the sums reach at most 4 * 65535 = 262140, below 2^24, so a float holds them
  // exactly.
  const auto derive = [=](std::ptrdiff_t left, std::ptrdiff_t x, std::ptrdiff_t right) {
    const int falling = below[right] - above[left], rising = above[right] - below[left];
    out.x[x] = float(falling + rising + 2 * (row[right] - row[left]));
    out.y[x] = float(falling - rising + 2 * (below[x] - above[x]));
    out.time[x] = float(current[x] - row[x]);
  };
  const int last = previous.width - 1;
  // The end columns stand in for their missing neighbours. With a width of 1 both calls write
  // column 0, where x gets 0 and y gets 4 * (below - above).
  derive(0, 0, std::min(1, last));
  LANES for (std::ptrdiff_t x = 1; x < last; ++x) derive(x - 1, x, x + 1);
  derive(std::max(last - 1, 0), last, last);
}

void ConvertVectors(VelocityField field, PointFloat (*convert)(float, float)) {
  constexpr size_t kBytesWorthAPixel = 128;
  ParallelRows(field.x.height, field.x.width * kBytesWorthAPixel, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      for (int x = 0; x < field.x.width; ++x) {
        // Both components are read before either is written, as the conversion works in place.
        const PointFloat converted = convert(field.x(x, y), field.y(x, y));
        field.x(x, y) = converted.x, field.y(x, y) = converted.y;
      }
    }
  });
}

}  // namespace

void RunDenseMethod(const DenseFlowImages& images, FunctionRef<void()> method) {
  const Status status = StatusOf(method);
  if (status == kSuccess) return;
  for (GRImage_struct* velocity : {images.velocityX, images.velocityY}) {
    const bool isFrame = velocity == images.previous || velocity == images.current;
    // The result of the resize is dropped, so the caller gets the method's own status.
    if (!isFrame && status != kOutOfMemory) (void)ResizeImage(velocity, 0, 0);
  }
  throw status;
}

void RequireFrameTypes(const DenseFlowImages& images) {
  const uint32_t type = images.previous->type;
  ThrowUnless(IsInteger(type) && images.current->type == type, kTypeNotSupported);
}

void RequireVelocityTypes(const GRImage_struct* x, const GRImage_struct* y) {
  ThrowUnless(x->type == OVRA_IMAGE_FLOAT && y->type == OVRA_IMAGE_FLOAT, kTypeNotSupported);
}

RectBounds ProcessingRectangle(const GRImage_struct* frame, const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return BoundsOf(frame);
  // The first contour's kind decides, and then the whole bounding box counts, whatever the shape.
  // A box of (10, -5, 70, 50) in a frame of 80 by 60 gives (10, 0, 70, 50).
  const uint32_t kind = roi->first->kind;
  ThrowUnless(kind == OVRA_CONTOUR_RECT || kind == OVRA_CONTOUR_POLYGON ||
                  kind == OVRA_CONTOUR_ROTATED_RECT,
              kBadRegion);
  return Intersection(roi->bounds, BoundsOf(frame));
}

void SizeVelocities(const DenseFlowImages& images) {
  for (GRImage_struct* velocity : {images.velocityX, images.velocityY})
    ThrowIfError(ResizeImage(velocity, images.previous->width, images.previous->height));
}

void ClearVelocitiesAround(const RectBounds& rectangle, const DenseFlowImages& images) {
  for (GRImage_struct* velocity : {images.velocityX, images.velocityY})
    ClearAround(rectangle, velocity);
}

VelocityField VelocitiesIn(const DenseFlowImages& images, const RectBounds& rectangle) {
  return {PartOf(WritablePixelsOf<PixelFloat32>(images.velocityX), rectangle),
          PartOf(WritablePixelsOf<PixelFloat32>(images.velocityY), rectangle)};
}

void VelocityToPolar(VelocityField field) {
  // (3, 4) becomes length 5 and angle 0.927 in radians.
  ConvertVectors(field, [](float u, float v) {
    return PointFloat{std::sqrt(u * u + v * v), std::atan2(v, u)};
  });
}

void VelocityFromPolar(VelocityField field) {
  ConvertVectors(field, [](float length, float angle) {
    return PointFloat{length * std::cos(angle), length * std::sin(angle)};
  });
}

void ComputeDerivatives(const DenseFlowImages& images, const RectBounds& rectangle, int y,
                        DerivativeRow out) {
  ForIntegerType(images.previous->type, [&]<class P>(P) {
    // Both frames are cut to the rectangle first, so Derive repeats the rectangle's edges and
    // reads no pixel outside it.
    Derive(PartOf(PixelsOf<P>(images.previous), rectangle),
           PartOf(PixelsOf<P>(images.current), rectangle).row(y), y, out);
  });
}

}  // namespace Tracking
