/*
 * Checks pyramids, image rotation and some small helpers against results worked out by hand or by
 * a second route. The first test builds several pyramids from one image and compares them level by
 * level, which shows where the way of halving changes. Another alters settings that the whole
 * process shares, and ends with the defaults.
 */
#include "filters/window/diffusion.h"
#include "ovra.h"
#include "patternmatching/levels/pyramid.h"
#include "testing/pattern_templates.h"

using namespace PatternMatching;

namespace {

TEST(ImagePyramid, SmallReferencesEndTheGaussianLevels) {
  const TestImage image = RandomImage<PixelU8>(37, 21), small(OVRA_IMAGE_U8, 33, 33),
                  large(OVRA_IMAGE_U8, 34, 34);
  // The side 33 is halved to 16, which makes level 1 the last one smoothed in full. The side 34
  // gives 18 and then 10, so there it is level 2.
  const ImagePyramid free(image, nullptr, 3), early(image, small, 3), late(image, large, 3);
  EXPECT_EQ(std::pair(early[3]->width, early[3]->height), std::pair(5, 3));
  EXPECT_TRUE(SamePixels(early[1], free[1]));
  EXPECT_FALSE(SamePixels(early[2], free[2]));
  EXPECT_TRUE(SamePixels(late[2], free[2]));
  EXPECT_FALSE(SamePixels(late[3], free[3]));
}

TEST(ImagePyramid, SixteenBitLevelsAreRoundedOnce) {
  // Level 1 is 0.5 throughout; rounded first, it would make level 2 a 1 at the edge too.
  const TestImage stripes = GeneratedImage<PixelU16>(32, 32, [](int x, int) { return x % 2; });
  const ImagePyramid pyramid(stripes, nullptr, 2);
  EXPECT_EQ(PixelsOf<PixelU16>(pyramid[1])(5, 5), 1);
  EXPECT_EQ(PixelsOf<PixelU16>(pyramid[2])(0, 3), 0);
  const TestImage enlarged(OVRA_IMAGE_U16);
  ExpandPyramidLevel(pyramid[2], enlarged, 2);
  EXPECT_EQ(std::pair(enlarged->width, int(enlarged.at<PixelU16>(16, 16))), std::pair(32, 1));
}

TEST(ImagePyramid, DiffusionFollowsTheSettingsOfTheProcess) {
  const TestImage image(OVRA_IMAGE_U8, 0, 0, /*border=*/3), expected;
  ThrowIfError(CopyImagePixels(RandomImage<PixelU8>(24, 20), image));
  // The empty braces stand for the default settings. Coming last, they also leave the defaults in
  // force for later tests.
  for (const auto [rate, contrast, iterations] : {NonLinearPyramidSettings{0.05, 90, 3}, {}}) {
    EnableNonLinearFilterForPyramid(0, rate, contrast, iterations);
    const ImagePyramid pyramid(image, nullptr, 1, kDiffusionFilter);
    ThrowIfError(NonLinearFilterImpl(image, expected, rate, contrast, iterations, /*halves=*/true));
    EXPECT_TRUE(SamePixels(pyramid[1], expected)) << rate;
  }
}

TEST(TurnedImage, QuarterTurnsAreExactAndOthersBilinear) {
  const TestImage turned;
  // The turned 4 x 2 image lacks the column of 4 and 8, and the row left over gets the fill value
  // 300, which is 44 in 8 bits.
  RotateImageToBoundingBox(ImageOf<PixelU8>({{1, 2, 3, 4}, {5, 6, 7, 8}}), turned, -270, 300);
  EXPECT_TRUE(SamePixels(turned, ImageOf<PixelU8>({{3, 7}, {2, 6}, {1, 5}, {44, 44}})));

  const TestImage ramp = GeneratedImage<PixelU16>(201, 101,
                                                  [](int x, int y) { return 1 + 10 * x + 3 * y; }),
                  box(OVRA_IMAGE_U16);
  RotateImageToBoundingBox(ramp, box, 30, 0);
  ASSERT_EQ(std::pair(box->width, box->height), std::pair(225, 188));
  const double cosine = std::sqrt(0.75), sine = 0.5;
  const TestImage expected = GeneratedImage<PixelU16>(225, 188, [&](int column, int row) -> double {
    const double x = (column - 112) * cosine - (row - 93) * sine,
                 y = (column - 112) * sine + (row - 93) * cosine;
    const double beyond = std::max(std::abs(x) - 100, std::abs(y) - 50);
    // On the very edge of the ramp, rounding decides whether a pixel counts as inside, so the
    // box's own value is accepted there.
    if (std::abs(beyond) < 0.001) return box.at<PixelU16>(column, row);
    return beyond > 0 ? 0 : 1.5 + 10 * (x + 100) + 3 * (y + 50);
  });
  EXPECT_TRUE(NearPixels(box, expected, 1));
}

TEST(WorkImages, SmallFacts) {
  EXPECT_EQ(ComputeBorderMean(ImageOf<PixelU8>({{10, 20, 30}, {40, 50, 60}})), 35);
  EXPECT_EQ(GetImageValueRange(ImageOf<PixelI16>({{-5, 7}})), 12);
  std::vector<Point_struct> points;
  AppendForwardNeighbours({5, 5}, {6, 6}, {0, 0}, {10, 6}, points);
  AppendForwardNeighbours({9, 5}, {10, 5}, {0, 0}, {10, 10}, points);
  // Must hold before the first point is read; the second call adds none.
  ASSERT_EQ(points.size(), 1u);
  EXPECT_EQ(std::pair(points[0].x, points[0].y), std::pair(7, 6));
}

}  // namespace
