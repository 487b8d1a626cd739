// How a region is searched for a contour: from which side, and along which lines.
#pragma once

#include "geometry/points.h"
#include "ovra/contours.h"
#include "platform/function_ref.h"
#include "platform/services/regions/roi.h"

namespace GeometricMatching {

// Whether it is a rectangle, rotated rectangle or annulus.
bool HasSearchLines(const ROIContour_struct* contour);
// Throws kBadRegion unless the region is one such contour.
void CheckSearchRegion(const ROI_struct* roi);

class SearchPath {
 public:
  // `direction` is a ContourDirection_enum. Throws as CheckSearchRegion, or kContourBadDirection.
  SearchPath(const ROI_struct* roi, uint32_t direction);

  // In pixels, the way the search goes.
  double DistanceFromSide(PointDouble point) const;
  // Grows along the starting side, in no fixed unit.
  double PositionAlongSide(PointDouble point) const;

  // Radians that the region is turned by; the start angle of an annulus.
  double ReferenceAngle() const { return referenceAngle_; }
  // Whether the search goes along the region's reference direction or round the ring.
  bool IsSideways() const;

  // Walks lines that start at least `step` apart, pixel by pixel; `index` counts from the start of
  // each. Points well outside the image may be left out. The step is 1 or more.
  using SeedSink = FunctionRef<void(PointDouble point, uint64_t index)>;
  void ForEachSeed(int step, const ImageInfo& image, SeedSink sink) const;

 private:
  bool IsStraight() const { return direction_ < OVRA_CONTOUR_OUTWARDS; }
  bool IsRadial() const { return !IsStraight() && direction_ <= OVRA_CONTOUR_INWARDS; }
  double StartingRadius() const;

  void ForEachStraightSeed(int step, const ImageInfo& image, SeedSink sink) const;
  void ForEachRadialSeed(int step, const ImageInfo& image, SeedSink sink) const;
  void ForEachCircularSeed(int step, const ImageInfo& image, SeedSink sink) const;

  uint32_t direction_;
  double referenceAngle_ = 0;
  // Of a rectangle: the corners beside the start and the end of the first line, and the far end of
  // the starting side. Of an annulus, `origin_` is the centre.
  PointDouble origin_{}, lineEnd_{}, sideEnd_{};
  Annulus annulus_{};
  double sweep_ = 0;  // radians
};

}  // namespace GeometricMatching
