/*
 * Checks the point tests and row spans at the places where rounding or a wrong case would show:
 * edges, ends of arcs, each topmost corner and the window's origin. Shape goes through the
 * factory, while the rectangle tests construct their region directly to reach GetRowSpan or a
 * chosen RotatedRect. Rotated rectangles are compared with drawn masks, the other expectations are
 * worked out by hand.
 */
#include "frame/regions/roi_regions.h"

#include <cmath>

#include "testing/checks.h"
#include "testing/regions.h"

namespace {

std::shared_ptr<ROIContourRegion> Shape(TestContour contour) {
  return MakeROIContourRegion(RegionOf({contour}));
}

TEST(RoiRegions, AnnuliIncludeTheirEdges) {
  for (const int end : {0, 360000, 359990}) {
    const auto ring = Shape({OVRA_CONTOUR_ANNULUS, {0, 0, 5, 10, 0, end}});
    // (-6, 8) is exactly 10 from the centre. (7, 1e-4) lies just below the axis, in the gap that
    // an end of 359.99 degrees leaves.
    EXPECT_TRUE(ring->Contains(-6, 8) && ring->Contains(7, 1e-4));
    EXPECT_FALSE(ring->Contains(5 - 1e-12, 0) || ring->Contains(NAN, 0));
  }
  // Reduced, the arc runs from 270 to 90 degrees, so its start exceeds its end. The points
  // straight below and above the centre are its two ends.
  const auto throughZero = Shape({OVRA_CONTOUR_ANNULUS, {0, 0, 5, 10, -90000, 90000}});
  EXPECT_TRUE(throughZero->Contains(7, 0) && throughZero->Contains(0, 7) &&
              throughZero->Contains(0, -7));
  EXPECT_FALSE(throughZero->Contains(-0.01, 7) || throughZero->Contains(-7, 0));
}

TEST(RoiRegions, RectanglesFollowTheirMaskWhicheverCornerIsTopmost) {
  for (int angle = -180; angle <= 360; angle += 15) {
    const auto rect = [&](int grown) {
      return RegionOf({{OVRA_CONTOUR_ROTATED_RECT,
                        {20 - grown, 30 - grown, 60 + grown, 46 + grown, angle * 1000}}});
    };
    const RotatedRectangularRegion region(rect(0));
    // The corner is a whole pixel, and the sides are measured from its centre.
    const TestImage surely = MaskOf(rect(-1), 80, 80), possibly = MaskOf(rect(2), 80, 80);
    for (int y = 0; y < 80; ++y) {
      for (int x = 0; x < 80; ++x) {
        // Together the two bounds say that a pixel of the smaller mask must be inside and one
        // outside the larger mask must not be.
        ASSERT_GE(region.Contains(x, y), surely.at<PixelU8>(x, y)) << angle;
        ASSERT_LE(region.Contains(x, y), possibly.at<PixelU8>(x, y)) << angle;
      }
    }
  }
  const RotatedRectangularRegion upright(RotatedRect{20, 10, 5, 5, 0});
  // The projection is -5e-9 here, within the tolerance of 1e-8; at the far end 25 + 5e-9 exceeds
  // 25, where there is no tolerance.
  EXPECT_TRUE(upright.Contains(10 - 1e-9, 18));
  EXPECT_FALSE(upright.Contains(15 + 1e-9, 18));
}

TEST(RoiRegions, PointsAndRowSpansCountFromTheWindow) {
  const Rect_struct window{4, 5, 30, 40};
  const RotatedRectangularRegion diamond({4, 25, 20, 20, 225}, &window);
  EXPECT_TRUE(diamond.Contains(20, 1));
  // The corner is in column 20 of the window. Row 5 gives 14.5 to 25.5, of which the fractions are
  // dropped; row 14 is cut to 8 and 30; row 20 lies on the lower sides.
  for (const auto& [row, first, last] : {std::tuple{5, 14, 25}, {14, 8, 30}, {20, 11, 28}}) {
    const auto columns = diamond.GetRowSpan(row, 8, 30, /*margin=*/0.5);
    EXPECT_EQ(std::pair(columns.first, columns.last), std::pair(first, last)) << row;
  }
}

TEST(RoiRegions, OtherRegionsAreRefused) {
  const TestContour line{OVRA_CONTOUR_LINE, {0, 0, 1, 1}};
  EXPECT_EQ(StatusOf([] { MakeROIContourRegion(nullptr); }), kBadRegion);
  EXPECT_EQ(StatusOf([&] { Shape(line); }), kInternalError);
  EXPECT_EQ(StatusOf([] { Shape({OVRA_CONTOUR_RECT, {1, 2}}); }), kBadRegion);
  EXPECT_EQ(StatusOf([&] { RotatedRectangularRegion region(RegionOf({line})); }), kRegionNotClosed);
}

}  // namespace
