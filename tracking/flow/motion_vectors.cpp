/*
 * Draws an arrow for each sampled vector of a velocity field, given either as x and y components
 * or as length and angle. Types, sizes and step are checked before KeepOriginal, so a bad argument
 * throws before anything is drawn.
 */
#include "gauging/find/find_overlays.h"
#include "geometry/points.h"
#include "tracking/flow/dense.h"

namespace Tracking {

void OverlayMotionVectorsImpl(GRImage_struct* image, const GRImage_struct* velocityX,
                              const GRImage_struct* velocityY, bool polar,
                              const MotionVectorStyle& style) {
  if (style.scale == 0) return;
  RequireVelocityTypes(velocityX, velocityY);
  ThrowUnless(SameSize(image, velocityX) && SameSize(image, velocityY), kSizesDiffer);
  ThrowUnless(style.step >= 1, kBadStepSize);

  KeepOriginal(image);  // all arrows, or none
  const auto first = PixelsOf<PixelFloat32>(velocityX), second = PixelsOf<PixelFloat32>(velocityY);
  // The 64-bit counters let a huge step run past the edge without overflow.
  for (int64_t y = 0; y < first.height; y += style.step) {
    for (int64_t x = 0; x < first.width; x += style.step) {
      const float a = first(int(x), int(y)), b = second(int(x), int(y));
      const float length = polar ? a : std::sqrt(a * a + b * b);
      // The test is negated so that a NaN length is skipped too.
      if (!(length > style.threshold)) continue;
      const float angle = polar ? b : std::atan2(b, a);
      const PointFloat sampled{float(x), float(y)};
      // A vector (3, 4) with scale 2 ends at (x + 6, y + 8); a negative scale puts the end on the
      // opposite side.
      const PointFloat end{sampled.x + length * std::cos(angle) * style.scale,
                           sampled.y + length * std::sin(angle) * style.scale};
      if (IsFinitePoint(end))  // the head sits at the sampled pixel
        OverlayArrowLine(image, {end, sampled}, style.colour, {}, style.group);
    }
  }
}

}  // namespace Tracking
