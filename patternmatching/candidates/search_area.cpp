/*
 * Turns a search region into the part of an image at a given level, where each level halves the
 * coordinates. The constructor scales the region's first contour to the level, cuts it to the
 * image and, for a rotated rectangle, also keeps the turned shape. SeedColumns and Admits then
 * take image coordinates and shift them to the window's corner, the origin of that shape.
 */
#include "patternmatching/candidates/search_area.h"

#include <cmath>

#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace PatternMatching {
namespace {

RectBounds ScaleBoxToLevel(const RectBounds& box, int level) {
  // Rounds outwards so that nothing at the rim is lost: at level 1 the span 5 to 11 becomes 2 to
  // 6. The negation is done in 64 bits, as the lowest 32-bit value has no positive counterpart.
  const auto up = [=](int64_t value) { return int32_t(-(-value >> level)); };
  return {box.left >> level, box.top >> level, up(box.right), up(box.bottom)};
}

RotatedRect ScaleRectToLevel(const RotatedRect& rect, int level) {
  const Rect_struct scaled =
      RectOf(ScaleBoxToLevel(BoundsOf({rect.top, rect.left, rect.height, rect.width}), level));
  return {scaled.top, scaled.left, scaled.height, scaled.width, rect.angle};
}

RectBounds NarrowedToCorners(const RectBounds& extents, const ROIContour_struct* rotatedRectangle) {
  const ROIRotatedGeometry shape = ComputeInclusiveRotatedRectangle(rotatedRectangle->words);
  const auto whole = [](double value) { return Saturate<int32_t>(value + 0.5); };
  return Intersection(
      extents, {whole(shape.left), whole(shape.top), whole(shape.right), whole(shape.bottom)});
}

}  // namespace

const ROIContour_struct* SearchContourOf(const ROI_struct* roi) {
  if (!roi || GetROIContourCount(roi) == 0) return nullptr;
  ThrowUnless(ROIIsClosed(roi), kRegionNotClosed);
  const ROIContour_struct* contour = GetROIContour(roi, 0);
  ThrowUnless(contour, kBadRegion);
  const bool rotated = GetROIType(contour) == OVRA_CONTOUR_ROTATED_RECT;
  ThrowUnless(rotated || GetROIType(contour) == OVRA_CONTOUR_RECT, kBadSearchRegionContour);
  return contour;
}

SearchArea::SearchArea(const ImageInfo* image, const ROI_struct* roi, int level)
    : bounds_(BoundsOf(image)) {
  const ROIContour_struct* contour = SearchContourOf(roi);
  if (!contour) return;
  const bool rotated = GetROIType(contour) == OVRA_CONTOUR_ROTATED_RECT;
  RectBounds extents;
  ThrowIfError(CalcROIContourExtents(contour, &extents));
  if (rotated) extents = NarrowedToCorners(extents, contour);
  const RectBounds window = Intersection(ScaleBoxToLevel(extents, level), bounds_);
  // A region that misses the image leaves the whole image as the window.
  if (!IsEmpty(window)) bounds_ = window;
  if (!rotated) return;

  const RotatedRect rect = RectFromTopmostCorner(contour);
  ThrowUnless(rect.width >= 0 && rect.height >= 0, kBadRegion);
  const Rect_struct origin = RectOf(bounds_);
  region_.emplace(ScaleRectToLevel(rect, level), &origin);
}

RotatedRectangularRegion::Columns SearchArea::SeedColumns(int y) const {
  const int lastColumn = bounds_.right - bounds_.left - 1;
  if (!region_) return {bounds_.left, bounds_.left + lastColumn};
  const auto [first, last] = region_->GetRowSpan(y - bounds_.top, 0, lastColumn, /*margin=*/0);
  // Both ends are inclusive, so this stands for a row without columns.
  if (first > last) return {0, -1};
  return {bounds_.left + first, bounds_.left + last};
}

bool SearchArea::Admits(double x, double y) const {
  // Without a rotated shape every position is admitted, even one outside the window.
  return !region_ || region_->Contains(std::trunc(x - bounds_.left), std::trunc(y - bounds_.top));
}

}  // namespace PatternMatching
