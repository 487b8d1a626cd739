/*
 * Turns an annulus into the grid that unwraps it. The angles are put in order first, since the
 * column count, the radians and the step all derive from them.
 */
#include "geometry/sampling/annulus_geometry.h"

#include <cmath>
#include <numbers>

#include "geometry/points.h"
#include "platform/services/regions/angles.h"
#include "platform/services/runtime/status.h"

AnnulusUnwrapGeometry::AnnulusUnwrapGeometry(const Annulus& annulus, uint32_t orientation)
    : outwards(orientation == 1),
      startAngle(annulus.startAngle),
      endAngle(annulus.endAngle),
      radialStep(outwards ? 1 : -1),
      firstRadius(outwards ? annulus.innerRadius : annulus.outerRadius - 1.0),
      centre(PixelCentre(annulus.centre)) {
  using std::numbers::pi;
  ThrowUnless(orientation <= 1, kBadOrientation);
  // From 10 to 400 becomes 10 to 40. For -350 and 350 fmod changes nothing, and the end drops to
  // -10.
  if (std::abs(endAngle - startAngle) > 360) {
    startAngle = std::fmod(startAngle, 360);
    endAngle = std::fmod(endAngle, 360);
    if (endAngle - startAngle > 360) endAngle -= 360;  // their signs differ
  }
  // Two turns always do, unless the angles are so large that a turn is lost in them.
  for (int turn = 0; turn < 2 && endAngle - startAngle < kSameAngle; ++turn) endAngle += 360;

  const double inner = annulus.innerRadius, outer = annulus.outerRadius;
  // Radii 10 and 20 over 90 degrees give 23.56, so 23 columns, and 11 rows.
  const double length = (inner + outer) * (endAngle - startAngle) * pi / 360;
  const double depth = outer - inner + 1;
  // Must precede the casts, which are undefined out of range; NaN fails the comparisons too.
  ThrowUnless(length >= 1 && length <= INT32_MAX && depth >= 1 && depth <= INT32_MAX, kBadRegion);
  columns = int32_t(length);
  rows = int32_t(depth);

  startRadians = ToRadians(360 - startAngle);
  endRadians = ToRadians(360 - endAngle);
  arc = startRadians - endRadians;
  step = arc / columns;
}
