/*
 * Straightens a four-cornered region into an upright image. The corners come from a region's
 * contour or from a list of points, and both overloads of TetragonOf bring them into one order
 * round the outline. The distances between them give the result's size where the options leave it
 * at 0, and ResampleQuadrilateral does the sampling.
 */
#include "geometry/sampling/tetragon.h"

#include <array>
#include <cmath>

#include "frame/objects/image_holder.h"
#include "geometry/points.h"
#include "geometry/sampling/quadrilateral.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

using Tetragon = std::array<PointFloat, 4>;

Tetragon TetragonOf(const ROIContour_struct* contour) {
  ThrowUnless(contour, kBadRegion);
  const std::span<const int32_t> words = ContourWords(contour);
  if (contour->kind == OVRA_CONTOUR_RECT && words.size() >= 4) {
    // The right and bottom edges lie outside, so a rectangle from 0 to 10 has its corners at 0 and
    // 9. Subtracting a double cannot overflow an int.
    const float left = float(words[0]), right = float(words[2] - 1.0);
    const float top = float(words[1]), bottom = float(words[3] - 1.0);
    return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
  }
  if (contour->kind == OVRA_CONTOUR_ROTATED_RECT && words.size() >= 5) {
    const ROIRotatedGeometry rect = ComputeInclusiveRotatedRectangle(words.data());
    const auto corner = [&](int i) { return ToFloat(rect.corners[i]); };
    // The last two are swapped to go round the outline, because p[0] to p[1] and p[3] to p[2] must
    // be opposite sides.
    return {corner(0), corner(1), corner(3), corner(2)};
  }
  // Four corners and the closing point.
  ThrowUnless(contour->kind == OVRA_CONTOUR_POLYGON && words.size() == 10, kBadRegion);
  const auto corner = [&](int i) {
    return PointFloat{float(words[2 * i]), float(words[2 * i + 1])};
  };
  return {corner(0), corner(1), corner(2), corner(3)};
}

Tetragon TetragonOf(std::span<const PointFloat> points) {
  ThrowUnless(points.size() >= 4, kTooFewCorners);
  // Further points are ignored, finite or not.
  ThrowUnless(std::ranges::all_of(points.first(4), IsFinitePoint), kBadRegion);
  return {points[0], points[1], points[2], points[3]};
}

// A pixel apart, both ends included.
uint32_t PixelsAlong(PointFloat from, PointFloat to) {
  const float dx = to.x - from.x, dy = to.y - from.y;
  // One for the second end and a half for rounding: a distance of 9 gives 10 pixels.
  return Saturate<int32_t>(std::sqrt(dx * dx + dy * dy) + 1.5);
}

}  // namespace

void ExtractTetragonImpl(const GRImage_struct* source, GRImage_struct* destination,
                         const ROI_struct* roi, std::span<const PointFloat> corners,
                         const ExtractTetragonOptions& options) {
  const Tetragon p = roi ? TetragonOf(GetROIContour(roi, 0)) : TetragonOf(corners);
  ThrowUnless(source, kNullPointer);
  // The longer of two opposite sides decides, so sides of 10 and 20 pixels give 20 and the longer
  // one loses no detail.
  const uint32_t width =
      options.width ? options.width : std::max(PixelsAlong(p[0], p[1]), PixelsAlong(p[3], p[2]));
  const uint32_t height =
      options.height ? options.height : std::max(PixelsAlong(p[0], p[3]), PixelsAlong(p[1], p[2]));
  const auto resampleInto = [&](GRImage_struct* target) {
    ThrowIfError(ResampleQuadrilateral(source, target, p.data(), options.interpolation, width,
                                       height, /*frameWidth=*/0, options.fill));
  };

  // Resampling reads the source while it writes, so working in place needs a separate image.
  if (destination == source) {
    const AutoGRImage straightened(source->type);
    resampleInto(straightened);
    ThrowIfError(CopyImagePixels(straightened, destination));
  } else {
    resampleInto(destination);
  }
  TakeBitDepth(source, destination);
}
