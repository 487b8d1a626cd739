/*
 * Tells whether a point lies in an annulus or a rectangle by arithmetic instead of drawing a mask.
 * MakeROIContourRegion checks the contour and picks the shape, whose constructor converts the
 * contour once, so that Contains works on stored numbers. A rectangle is first rewritten to start
 * at its topmost corner. Its two sides then become vectors, which Contains projects points onto
 * and GetRowSpan follows downwards. Rows grow downwards while angles grow counter-clockwise, hence
 * the changes of sign.
 */
#include "frame/regions/roi_regions.h"

#include <cmath>

#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// -90 degrees becomes 270, or about 4.712 radians, but 360 becomes 0, so a full turn cannot be
// recognised from the reduced angles alone.
double ReducedRadians(double degrees) { return WithinOneTurn(degrees) / 360 * kTwoPi; }

const ROIContour_struct* OnlyClosedContour(const ROI_struct* roi) {
  ThrowUnless(GetROIContourCount(roi) == 1, kBadRegion);
  ThrowUnless(ROIIsClosed(roi), kRegionNotClosed);
  return roi->first;
}

}  // namespace

std::shared_ptr<ROIContourRegion> MakeROIContourRegion(const ROI_struct* roi) {
  ThrowUnless(GetROIContourCount(roi) == 1, kBadRegion);
  const uint32_t kind = GetROIType(roi->first);
  if (kind == OVRA_CONTOUR_ANNULUS) return std::make_shared<AnnulusRegion>(roi);
  // Tested before construction, so an open line fails with kInternalError here and not with the
  // rectangle constructor's kRegionNotClosed.
  ThrowUnless(kind == OVRA_CONTOUR_RECT || kind == OVRA_CONTOUR_ROTATED_RECT, kInternalError);
  return std::make_shared<RotatedRectangularRegion>(roi);
}

AnnulusRegion::AnnulusRegion(const ROI_struct* roi) {
  const ROIContour_struct* contour = GetROIContour(roi, 0);
  ThrowUnless(contour, kBadRegion);
  ThrowIfError(ConvertContourToAnnulus(contour, &annulus_));
  start_ = ReducedRadians(annulus_.startAngle);
  end_ = ReducedRadians(annulus_.endAngle);
  constexpr double kNegligibleGap = 0.001;  // radians
  // The sweep is taken from the contour's own words, because reduced ends of 0 and 360 degrees are
  // equal. The second test closes gaps below 0.001 radians: an arc from 0 to 359.99 degrees leaves
  // 0.00017 and counts as full.
  fullCircle_ =
      AnnulusSweepDegrees(contour->words) == 360 || end_ - start_ > kTwoPi - kNegligibleGap;
}

bool AnnulusRegion::Contains(double x, double y) const {
  const double dx = x - annulus_.centre.x, dy = y - annulus_.centre.y;
  const double radius = std::sqrt(dx * dx + dy * dy);
  // Written as a negated acceptance so that a NaN coordinate, which fails both comparisons, is
  // outside.
  if (!(radius >= annulus_.innerRadius && radius <= annulus_.outerRadius)) return false;
  if (fullCircle_) return true;
  // dy is negated because rows grow downwards; negative results then move up by a turn to match
  // the range of start_ and end_.
  double angle = std::atan2(-dy, dx);
  if (angle < 0) angle += kTwoPi;
  // An arc with start_ > end_ passes through angle 0, as one from 270 to 90 degrees does, and then
  // either condition is enough.
  return start_ <= end_ ? start_ <= angle && angle <= end_ : start_ <= angle || angle <= end_;
}

void GetRotatedRectBoundingBox(std::span<const float, 5> rectangle, std::span<float, 4> box) {
  const double x = rectangle[0], y = rectangle[1];
  const double halfWidth = rectangle[2] / 2, halfHeight = rectangle[3] / 2;
  const ROIRotatedGeometry shape =
      ConvertToROIRotatedRectangle({x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight,
                                    rectangle[4] / kDecimalDegreesPerRadian});
  box[0] = float(shape.left);
  box[1] = float(shape.top);
  box[2] = float(shape.right - shape.left);
  box[3] = float(shape.bottom - shape.top);
}

RotatedRect RectFromTopmostCorner(const ROIContour_struct* contour) {
  RotatedRect rect;
  ThrowIfError(ConvertContourToRotatedRect(contour, &rect));
  const int32_t* box = contour->words;
  // Both kinds of contour keep their edges in the first four words. The angle comes from the
  // converted rectangle, and a contour that fails to convert has thrown before its words are read.
  const int32_t words[] = {box[0], box[1], box[2], box[3], AngleWord(rect.angle)};
  const ROIRotatedGeometry shape = ComputeInclusiveRotatedRectangle(words);

  struct Choice {
    int corner, turn;
  };
  // Each entry pairs a corner with the turn that makes the width start there. If two corners share
  // the top row, the earlier entry wins.
  for (const auto [corner, turn] : {Choice{1, 180}, {0, -90}, {2, 0}, {3, 90}}) {
    if (shape.corners[corner].y != shape.top) continue;
    const auto [left, top] = NearestPixel(shape.corners[corner]);
    // After a quarter turn the side that was the height runs where the width is expected.
    if (turn % 180 != 0) std::swap(rect.width, rect.height);
    return {top, left, rect.height, rect.width, rect.angle + turn};
  }
  throw kInternalError;  // not reached: the top is a corner's
}

// The length is widened before squaring, since 50000 * 50000 does not fit in an int.
RotatedRectangularRegion::Side::Side(int length, double degrees)
    : squaredLength(double(length) * length) {
  const PointDouble direction = ScreenDirection(degrees);
  vector = {length * direction.x, length * direction.y};
}

bool RotatedRectangularRegion::Side::Spans(double dx, double dy) const {
  constexpr double kTolerance = 1e-8;  // for a point on the side itself
  // The projection is left multiplied by the side's length, so it is compared with the squared
  // length: a side of 5 spans 0 to 25.
  const double projection = dx * vector.x + dy * vector.y;
  return projection >= -kTolerance && projection <= squaredLength;
}

// A side that drops by less than a row counts as level, and lies at its far end.
double RotatedRectangularRegion::Side::XAt(double dy, double margin) const {
  return std::abs(vector.y) < 1 ? vector.x : dy * (vector.x / vector.y) + margin;
}

RotatedRectangularRegion::RotatedRectangularRegion(const RotatedRect& rect,
                                                   const Rect_struct* window)
    : corner_{rect.left, rect.top},
      width_(rect.width, rect.angle),
      height_(rect.height, rect.angle + 90) {
  if (window) windowOrigin_ = {window->left, window->top};
}

RotatedRectangularRegion::RotatedRectangularRegion(const ROI_struct* roi)
    : RotatedRectangularRegion(RectFromTopmostCorner(OnlyClosedContour(roi))) {}

bool RotatedRectangularRegion::Contains(double x, double y) const {
  // Widened first, so that the subtraction cannot overflow an int.
  const double dx = x - (double(corner_.x) - windowOrigin_.x);
  const double dy = y - (double(corner_.y) - windowOrigin_.y);
  return width_.Spans(dx, dy) && height_.Spans(dx, dy);
}

RotatedRectangularRegion::Columns RotatedRectangularRegion::GetRowSpan(int row, int low, int high,
                                                                       double margin) const {
  // A corner at row -3 makes row 0 lie 3 rows down the shape; a corner at row 4 leaves row 0 as
  // the corner's own row.
  const double y = double(row) - std::min(corner_.y, 0), x = double(corner_.x) - windowOrigin_.x;
  // An edge follows its upper side to that side's end and then the lower one. With both sides 20
  // long at 45 degrees, the upper one drops 14.14 rows. In row 20 the left edge is at -14.14 +
  // 5.86 - 0.5 = -8.78 from the corner.
  const auto edge = [y](const Side& upper, const Side& lower, double outwards) {
    return y < upper.vector.y ? upper.XAt(y, outwards)
                              : upper.vector.x + lower.XAt(y - upper.vector.y, outwards);
  };
  return {Saturate<int32_t>(std::max<double>(low, edge(width_, height_, -margin) + x)),
          Saturate<int32_t>(std::min<double>(high, edge(height_, width_, margin) + x))};
}
