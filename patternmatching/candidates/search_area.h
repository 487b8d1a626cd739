// Where a template is sought on one pyramid level.
#pragma once

#include <optional>

#include "frame/regions/roi_regions.h"

namespace PatternMatching {

// The first contour, a plain or rotated rectangle; null for a null or empty region. Throws
// kRegionNotClosed, kBadSearchRegionContour and kBadRegion.
const ROIContour_struct* SearchContourOf(const ROI_struct* roi);

class SearchArea {
 public:
  // `image` is that of the level. `roi` is at full resolution, and null or empty for all of it. Its
  // first contour counts, a plain or rotated rectangle; one that misses the image leaves the bounds
  // those of the image.
  SearchArea(const ImageInfo* image, const ROI_struct* roi, int level);

  // Positions in whole pixels lie within these, and their scores compare no pixel outside them.
  const RectBounds& bounds() const { return bounds_; }
  // The positions of a row of the bounds at which a search starts.
  RotatedRectangularRegion::Columns SeedColumns(int y) const;
  // False only outside a rotated rectangle.
  bool Admits(double x, double y) const;

 private:
  RectBounds bounds_;
  std::optional<RotatedRectangularRegion> region_;
};

}  // namespace PatternMatching
