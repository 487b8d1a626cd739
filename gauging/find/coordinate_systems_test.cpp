/*
 * Checks origins and angles on small sets of points, and the move of a region between two
 * coordinate systems on contours whose new places are easy to work out.
 */
#include "gauging/find/coordinate_systems.h"

#include "testing/checks.h"
#include "testing/regions.h"

namespace {

TEST(CoordinateSystems, OriginAndAngleComeFromTheFirstThreePoints) {
  struct Case {
    std::vector<Point_struct> points;
    Point_struct origin;
    float degrees;
  };
  for (const auto& [points, expected, angle] : {
           // Two points give the first as origin, more give the foot of the third; a fourth is
           // ignored. In the last case the products exceed 32 bits.
           Case{{{10, 10}, {10, 0}}, {10, 10}, 90},
           Case{{{10, 10}, {0, 10}}, {10, 10}, 180},
           Case{{{0, 0}, {10, 10}, {0, 10}, {99, 0}}, {5, 5}, -45},
           Case{{{0, 0}, {-3, -1}, {-1, -1}}, {-1, 0}, 161.56505f},
           Case{{{1000, 5000}, {9000, 5000}, {7000, 100}}, {7000, 5000}, 0},
       }) {
    Point_struct origin;
    float degrees;
    ASSERT_EQ(BuildCoordinateSystemImpl(points, &origin, nullptr, &degrees), kSuccess);
    EXPECT_TRUE(SamePixel(origin, expected)) << angle;
    EXPECT_FLOAT_EQ(degrees, angle);
  }
  // Three points ask for a foot, which an axis without length does not have.
  const Point_struct noAxis[] = {{3, 3}, {3, 3}, {7, 1}};
  Point_struct origin;
  EXPECT_EQ(BuildCoordinateSystemImpl(noAxis, &origin, nullptr, nullptr), kTooFewPoints);
  EXPECT_EQ(BuildCoordinateSystemImpl({noAxis, 1}, &origin, nullptr, nullptr), kTooFewPoints);
}

TEST(CoordinateSystems, EveryContourOfARegionFollowsAndTheBoundsWithIt) {
  const AutoROI source = RegionOf({{OVRA_CONTOUR_POINT, {30, 20}}, {OVRA_CONTOUR_POINT, {20, 25}}});
  const AutoROI moved;
  // The first point lies 10 to the right of the old origin. A quarter turn counter-clockwise puts
  // it 10 above the new one, at (50, 50); the second goes from 5 below to 5 to the right.
  ASSERT_EQ(TransformROIImpl(source, {{20, 20}, 0, 0}, {{50, 60}, 90, 0}, moved), kSuccess);
  EXPECT_EQ(WordsOf(moved->first), (std::vector{50, 50}));
  EXPECT_EQ(WordsOf(moved->last), (std::vector{55, 60}));
  // The right and bottom bounds are one past the last pixel.
  EXPECT_EQ(WordsOf(moved->bounds), (std::vector{50, 50, 56, 61}));
  EXPECT_EQ(WordsOf(source->first), (std::vector{30, 20}));
}

}  // namespace
