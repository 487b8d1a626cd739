// Extracting contours in tests and comparisons.
#pragma once

#include "ovra.h"
#include "testing/outlines.h"
#include "testing/owned.h"
#include "testing/regions.h"

inline AutoROI BoxRegion(int left, int top, int right, int bottom) {
  return RegionOf({{OVRA_CONTOUR_RECT, {left, top, right, bottom}}});
}
// From and to these angles, in degrees; equal ones give the whole ring.
inline AutoROI RingRegion(Point_struct centre, int inner, int outer, int from = 0, int to = 0) {
  return RegionOf(
      {{OVRA_CONTOUR_ANNULUS, {centre.x, centre.y, inner, outer, 1000 * from, 1000 * to}}});
}

// The points of the contour; none after a failure.
inline std::vector<PointDouble> Extract(GRImage_struct* image, ROI_struct* roi, uint32_t direction,
                                        uint32_t selection = OVRA_CONTOUR_NEAREST,
                                        const std::vector<ConnectionConstraint>& constraints = {},
                                        GRImage_struct* destination = nullptr) {
  const auto result = Owned(ovraExtractContour(image, roi, direction, nullptr, constraints.data(),
                                               constraints.size(), selection, destination));
  return result ? std::vector(result->points, result->points + result->pointCount)
                : std::vector<PointDouble>();
}

// With its longest contour.
inline TestImage WithContour(TestImage image) {
  Extract(image, BoxRegion(0, 0, image->width, image->height), OVRA_CONTOUR_LEFT_TO_RIGHT,
          OVRA_CONTOUR_LONGEST);
  return image;
}
