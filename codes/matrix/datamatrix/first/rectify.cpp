/*
 * Straightens the outline of a symbol into an upright picture. RepairSymbolCorners comes first and
 * rebuilds two bad corners from two good ones; RectifySymbolQuad then widens the quadrilateral by
 * a margin, as far as the image allows, and samples it. Corners run clockwise from the bottom
 * left.
 */
#include "codes/matrix/datamatrix/first/rectify.h"

#include "codes/matrix/datamatrix/first/pixels.h"
#include "codes/matrix/support/strip_sampler.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/regions/raster.h"

namespace {

PointDouble SideFrom(const Quadrilateral& corners, int corner) {
  return WayBetween(corners[corner % 4], corners[(corner + 1) % 4]);
}

// Compares squares, so the longer pair of sides must exceed the shorter by a factor of about 1.41:
// 100 by 150 is elongated (20000 < 22500), 100 by 140 is not.
bool IsElongated(const Quadrilateral& corners) {
  std::array<double, 4> squares;
  for (int i = 0; i < 4; ++i) squares[i] = SquaredLength(SideFrom(corners, i));
  std::ranges::sort(squares);
  return 2 * squares[1] < squares[2];
}

// Moves two corners in the direction from `from` to `to`, by as much of the margin as both can go.
void PushOut(GreyView image, Point_struct from, Point_struct to, Point_struct& a, Point_struct& b) {
  // Not 0, as RectifySymbolQuad has turned away equal corners; the divisions below rely on it.
  const int length = RoundedDistance(from, to);
  for (int margin = kRectifiedMargin; margin > 0; --margin) {
    // Whole pixels, cut towards zero: a margin of 10 along (30, 40), of length 50, shifts by (6,
    // 8).
    const Point_struct shift{margin * (to.x - from.x) / length, margin * (to.y - from.y) / length};
    if (!IsInside(image, MovedBy(a, shift)) || !IsInside(image, MovedBy(b, shift))) continue;
    a = MovedBy(a, shift);
    b = MovedBy(b, shift);
    return;
  }
}

}  // namespace

Quadrilateral RepairSymbolCorners(GreyView image, Quadrilateral corners, bool rectangular) {
  constexpr double kMostSkewOfRightAngle = 100;
  std::array<std::pair<double, int>, 4> skews;  // the dot product of its sides, and the corner
  for (int i = 0; i < 4; ++i)
    skews[i] = {std::abs(Dot(SideFrom(corners, i + 3), SideFrom(corners, i))), i};
  std::ranges::sort(skews);
  int first = skews[0].second, second = skews[1].second;
  // Makes `second` the next corner after `first`, also across the wrap: 0 and 3 become 3 and 0.
  // Opposite corners fail the test below.
  if ((second + 1) % 4 == first) std::swap(first, second);
  const PointDouble side = SideFrom(corners, first);
  const double sound = skews[1].first, skewed = skews[2].first;
  // Repairs when two neighbouring corners are nearly right angles and the other two clearly are
  // not. With a side of 100 pixels and a `sound` of 80, `skewed` must reach 300.
  if ((first + 1) % 4 != second || sound > kMostSkewOfRightAngle || 2 * sound > skewed ||
      skewed < 3 * std::round(PointLength(side))) {
    return corners;
  }
  // The turned side keeps its length, so the rebuilt shape is a square. An elongated symbol would
  // be spoilt by that where rectangles are allowed.
  if (!rectangular || !IsElongated(corners)) {
    corners[(first + 3) % 4] =
        NearestPixel(PixelCentre(corners[first]) + QuarterTurnClockwise(side));
    corners[(second + 1) % 4] =
        NearestPixel(PixelCentre(corners[second]) + QuarterTurnClockwise(side));
  }
  for (Point_struct& corner : corners) corner = ClampedInto(image, corner);
  return corners;
}

GreyPicture RectifySymbolQuad(GreyView image, Quadrilateral corners) {
  for (int i = 0; i < 4; ++i) {
    if (!IsInside(image, corners[i])) return {};
    for (int other = 0; other < i; ++other) {
      if (SamePixel(corners[i], corners[other])) return {};
    }
  }
  // The directions come from the corners as given, so that one push does not bend the next.
  const Quadrilateral given = corners;
  auto& [bottomLeft, topLeft, topRight, bottomRight] = corners;
  PushOut(image, given[3], given[0], bottomLeft, topLeft);
  PushOut(image, given[0], given[3], bottomRight, topRight);
  PushOut(image, given[1], given[0], bottomLeft, bottomRight);
  PushOut(image, given[0], given[1], topLeft, topRight);
  // Three corners define the area sampled. The top right one matters before that, by limiting how
  // far its two sides can be pushed.
  return StripSampler(image, bottomLeft, bottomRight, topLeft).SampleAll();
}
