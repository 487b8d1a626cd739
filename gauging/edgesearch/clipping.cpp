/*
 * Cuts segments to convex shapes in two ways. ClipSegmentToROI brings the first contour into the
 * form of corners with a known sense of turning, and ClipToPolygon narrows the part of the segment
 * that lies on the inner side of all sides at once. ClipSegmentToRectangle cuts one axis after the
 * other in place, which puts the cut coordinate exactly on the limit.
 */
#include "gauging/edgesearch/clipping.h"

#include "geometry/points.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

template <class Point>
PointDouble CornerAt(std::span<const Point> corners, size_t i) {
  // The index wraps, so that the side after the last corner leads back to the first.
  const Point& corner = corners[i % corners.size()];
  return {double(corner.x), double(corner.y)};
}

// `sense` is that of TestPolygonConvexity.
template <class Point>
bool ClipToPolygon(LineFloat& segment, std::span<const Point> corners, int sense) {
  const PointDouble start = ToDouble(segment.start), end = ToDouble(segment.end);
  double enters = 0, leaves = 1;
  for (size_t i = 0; i < corners.size(); ++i) {
    const PointDouble corner = CornerAt(corners, i), side = CornerAt(corners, i + 1) - corner;
    // The depth grows with the distance from the side and is positive inside; `sense` makes this
    // so for either way of turning.
    const double startDepth = sense * Cross(side, start - corner);
    const double endDepth = sense * Cross(side, end - corner);
    // Both ends beyond one side rule out the whole segment. Written with a negation, the test also
    // refuses NaN.
    if (!(startDepth >= 0 || endDepth >= 0)) return false;
    // The fraction of the segment at which it crosses the side: depths of -2 and 6 give -2 / -8 =
    // 0.25. The other depth is not negative here, so the divisor is not 0.
    if (startDepth < 0) enters = std::max(enters, startDepth / (startDepth - endDepth));
    if (endDepth < 0) leaves = std::min(leaves, startDepth / (startDepth - endDepth));
  }
  // An end that was not cut keeps its exact value instead of being computed again.
  const LineFloat clipped{enters == 0 ? segment.start : ToFloat(start + enters * (end - start)),
                          leaves == 1 ? segment.end : ToFloat(start + leaves * (end - start))};
  // `enters` exceeds `leaves` where the segment passes a corner outside; a mere touch leaves two
  // equal ends.
  if (enters > leaves || clipped.start == clipped.end) return false;
  if (!IsFinitePoint(clipped.start) || !IsFinitePoint(clipped.end)) return false;
  segment = clipped;
  return true;
}

bool ClipToClockwiseCorners(LineFloat& segment, std::initializer_list<PointDouble> corners) {
  return ClipToPolygon(segment, std::span(corners), /*sense=*/1);
}

// Cuts `axis` to [low, high]. `run` is the extent of the whole segment along that axis, `rise`
// along the other.
bool ClipAxis(LineFloat& segment, float PointFloat::*axis, float PointFloat::*other, float low,
              float high, double run, double rise) {
  const auto cut = [&](float limit, auto isBeyond) {
    const bool startBeyond = isBeyond(segment.start.*axis, limit);
    if (startBeyond == isBeyond(segment.end.*axis, limit)) return !startBeyond;
    PointFloat& beyond = startBeyond ? segment.start : segment.end;
    const PointFloat& within = startBeyond ? segment.end : segment.start;
    // Reckons from the end that stays, with the slope of the uncut segment. Cutting (-2, 0) to (8,
    // 5) at x = 0 gives y = 5 - 8 * 5 / 10 = 1.
    beyond.*other = float(within.*other - (within.*axis - limit) * rise / run);
    beyond.*axis = limit;
    return true;
  };
  return cut(low, std::less()) && cut(high, std::greater());
}

}  // namespace

bool ClipSegmentToROI(LineFloat& segment, const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return true;
  const ROIContour_struct* contour = roi->first;
  ThrowIfError(ValidateROIContour(contour));
  const int32_t* words = contour->words;
  if (contour->kind == OVRA_CONTOUR_RECT) {
    const double left = words[0], top = words[1], right = words[2], bottom = words[3];
    return ClipToClockwiseCorners(segment,
                                  {{left, top}, {right, top}, {right, bottom}, {left, bottom}});
  }
  if (contour->kind == OVRA_CONTOUR_ROTATED_RECT) {
    const ROIRotatedGeometry turned = ConvertToROIRotatedRectangle(ROIRotatedRectOf(words));
    const PointDouble* corners = turned.corners;
    // In this order the corners follow the outline, as the clipping needs.
    return ClipToClockwiseCorners(segment, {corners[0], corners[1], corners[3], corners[2]});
  }
  ThrowUnless(contour->kind == OVRA_CONTOUR_POLYGON, kBadRegion);
  std::span<const Point_struct> corners = ContourPoints(contour);
  // A repeated corner would make a side of no length, and the turn at the first corner would go
  // untested.
  if (!corners.empty() && SamePixel(corners.front(), corners.back()))
    corners = corners.first(corners.size() - 1);
  const int sense = TestPolygonConvexity(corners);
  ThrowUnless(sense != 0, kBadRegion);
  return ClipToPolygon(segment, corners, sense);
}

bool ClipSegmentToRectangle(LineFloat& segment, const ClipRectangle& rectangle) {
  const auto [low, high] = rectangle;
  const double dx = double{segment.end.x} - segment.start.x;
  const double dy = double{segment.end.y} - segment.start.y;
  // The sum is not finite if either extent is not, and the negated comparison refuses NaN limits
  // too.
  if (!std::isfinite(dx + dy) || !(low.x <= high.x && low.y <= high.y)) return false;
  if (!ClipAxis(segment, &PointFloat::x, &PointFloat::y, low.x, high.x, dx, dy)) return false;
  if (!ClipAxis(segment, &PointFloat::y, &PointFloat::x, low.y, high.y, dy, dx)) return false;
  // The second cut can undo the first by rounding.
  segment.start.x = Limited(segment.start.x, low.x, high.x);
  segment.end.x = Limited(segment.end.x, low.x, high.x);
  return true;
}

template <class Point>
int TestPolygonConvexity(std::span<const Point> corners) {
  bool turnsRight = false, turnsLeft = false;
  for (size_t i = 0; i < corners.size(); ++i) {
    const PointDouble corner = CornerAt(corners, i + 1);
    const double turn = Cross(corner - CornerAt(corners, i), CornerAt(corners, i + 2) - corner);
    turnsRight |= turn > 0;
    turnsLeft |= turn < 0;
  }
  // Turns both ways cancel to 0, and so does a polygon without any turn, such as one whose corners
  // lie on a line.
  return turnsRight - turnsLeft;
}

template int TestPolygonConvexity(std::span<const PointFloat>);
template int TestPolygonConvexity(std::span<const Point_struct>);
