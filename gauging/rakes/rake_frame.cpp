/*
 * Works out where the search lines of a rake run. RegionOf reduces the first contour, whichever of
 * the three accepted shapes it is, to a corner, its two neighbours and two unit vectors.
 * ComputeRakeFrame picks from these the first line, the step to the next one and the extent to
 * cover. LineCount and Line then need just the frame; Line does not check its index, so callers
 * stay below LineCount.
 */
#include "gauging/rakes/rake_frame.h"

#include "gauging/edgesearch/segments.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// A rectangle by its first corner and the two corners next to it.
struct RakeRegion {
  Point_struct corner, right, below;
  // Signed for a plain rectangle: a reversed one can give a negative extent, which LineCount
  // refuses.
  double width, height;
  double rotation;
  PointDouble towardsRight, towardsBelow;  // of length 1
};

// Exact for a quarter turn, which the decimal constants miss by up to 3e-10 radians.
PointDouble SnappedDirection(double radians) {
  constexpr double kRounding = 1e-9;
  // The snapped x is exactly 0, which RegionOfRotatedRect relies on when it tests for an upright
  // region.
  const PointDouble direction{std::cos(radians), std::sin(radians)};
  return std::abs(direction.x) < kRounding ? PointDouble{0, direction.y < 0 ? -1.0 : 1.0}
                                           : direction;
}

RakeRegion RegionOfRect(const int32_t* words) {
  const int32_t left = words[0], top = words[1], right = words[2], bottom = words[3];
  return {{left, top}, {right, top}, {left, bottom}, double(right) - left, double(bottom) - top,
          0,           {1, 0},       {0, 1}};
}

// The difference of the squared diagonals is held against a fourth power, so hardly anything fails:
// only what is no more than a pixel wide.
bool IsNearlyRectangular(std::span<const Point_struct> corners) {
  const auto diagonal = [&](int i) {
    return SquaredLength(PixelCentre(corners[i]) - PixelCentre(corners[i + 2]));
  };
  const auto [shorter, longer] = std::minmax({diagonal(0), diagonal(1)});
  // For whole coordinates the squares are whole too. From a longer one of 2 upwards, 0.6 * 2 * 2 =
  // 2.4 covers even a shorter one of 0; 1 against 0 fails.
  return longer - shorter <= (longer < 12 ? 0.6 : 0.2) * longer * longer;
}

RakeRegion RegionOfQuad(std::span<const Point_struct> corners) {
  ThrowUnless(corners.size() == 5 && IsNearlyRectangular(corners), kBadRegion);
  const PointDouble top = PixelCentre(corners[1]) - PixelCentre(corners[0]);
  const PointDouble side = PixelCentre(corners[3]) - PixelCentre(corners[0]);
  // Corners may be listed either way round. For (0, 0), (10, 0), (10, -5), (0, -5) the cross
  // product is -50, so `sense` turns the step upwards, to the fourth corner.
  const double rotation = std::atan2(top.y, top.x), sense = Cross(top, side) >= 0 ? 1 : -1;
  const PointDouble along = SnappedDirection(rotation);
  return {corners[0],        corners[1], corners[3], PointLength(top),
          PointLength(side), rotation,   along,      sense * QuarterTurnClockwise(along)};
}

RakeRegion RegionOfRotatedRect(const int32_t* words) {
  const auto [left, top, right, bottom, angle] = ROIRotatedRectOf(words);
  const PointDouble along = SnappedDirection(-angle), down = QuarterTurnClockwise(along);
  // The added half makes the truncation in cornerAt round to the nearest pixel.
  const PointDouble centre{(left + right) / 2 + 0.5, (top + bottom) / 2 + 0.5};
  const double width = std::abs(left - right), height = std::abs(top - bottom);
  const auto cornerAt = [&](double x, double y) {
    return TruncatedPixel(centre + x * width * along + y * height * down);
  };
  RakeRegion region{cornerAt(-0.5, -0.5),
                    cornerAt(0.5, -0.5),
                    cornerAt(-0.5, 0.5),
                    width,
                    height,
                    -angle,
                    along,
                    down};
  // Upright, the sides are measured again between the truncated corners, so that the line count
  // fits the pixels. The width now runs along y.
  if (along.x == 0) {
    region.width = std::abs(double(region.right.y) - region.corner.y);
    region.height = std::abs(double(region.below.x) - region.corner.x);
  }
  return region;
}

RakeRegion RegionOf(const ROI_struct* roi) {
  ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
  const ROIContour_struct* contour = roi->first;
  // Must come before the words are read, because RegionOfRect indexes them without a check of its
  // own.
  ThrowIfError(ValidateROIContour(contour));
  if (contour->kind == OVRA_CONTOUR_RECT) return RegionOfRect(contour->words);
  if (contour->kind == OVRA_CONTOUR_POLYGON) return RegionOfQuad(ContourPoints(contour));
  ThrowUnless(contour->kind == OVRA_CONTOUR_ROTATED_RECT, kBadRegion);
  return RegionOfRotatedRect(contour->words);
}

}  // namespace

RakeFrame ComputeRakeFrame(const ROI_struct* roi, uint32_t direction, double spacing) {
  const RakeRegion region = RegionOf(roi);
  RakeFrame frame{region.height,
                  spacing,
                  spacing * region.towardsBelow,
                  {region.corner, region.right},
                  region.rotation};
  // Directions up to this one run along the top side and step down; the later ones run along the
  // left side and step right. Odd ones swap the ends.
  if (direction > OVRA_RIGHT_TO_LEFT) {
    frame.extent = region.width;
    frame.step = spacing * region.towardsRight;
    frame.first.end = region.below;
  }
  if (direction % 2 == 1) std::swap(frame.first.start, frame.first.end);
  return frame;
}

// An extent of 20 with a spacing of 6 gives 4.33, so four lines, at 0, 6, 12 and 18.
uint32_t RakeFrame::LineCount() const { return CheckedPathCount(extent / spacing + 1); }

RasterLine RakeFrame::Line(uint32_t index) const {
  // Multiplied out from the first line, so rounding does not add up from line to line.
  const auto moved = [&](Point_struct point) {
    return TruncatedPixel(PixelCentre(point) + index * step + PointDouble{0.5, 0.5});
  };
  return {moved(first.start), moved(first.end)};
}

uint32_t CheckedPathCount(double count) {
  // Written so that NaN fails as well. Both tests precede the cast, which is undefined for values
  // that uint32_t cannot hold.
  ThrowUnless(count >= 1, kBadRegion);
  ThrowUnless(count <= 1 << 20, kCountTooLarge);
  return uint32_t(count);
}
