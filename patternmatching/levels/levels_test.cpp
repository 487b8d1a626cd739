#include "filters/linear/diffusion.h"
#include "ovra.h"
#include "patternmatching/levels/level_points.h"
#include "patternmatching/levels/pyramid.h"
#include "testing/pattern_templates.h"

using namespace PatternMatching;

namespace {

TEST(ImagePyramid, SmallReferencesEndTheGaussianLevels) {
  const TestImage image = RandomImage<PixelU8>(37, 21), small(OVRA_IMAGE_U8, 33, 33),
                  large(OVRA_IMAGE_U8, 34, 34);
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
  for (const auto [rate, contrast, iterations] : {NonLinearPyramidSettings{0.05, 90, 3}, {}}) {
    EnableNonLinearFilterForPyramid(0, rate, contrast, iterations);
    const ImagePyramid pyramid(image, nullptr, 1, kDiffusionFilter);
    ThrowIfError(NonLinearFilterImpl(image, expected, rate, contrast, iterations, /*halves=*/true));
    EXPECT_TRUE(SamePixels(pyramid[1], expected)) << rate;
  }
}

TEST(TurnedImage, QuarterTurnsAreExactAndOthersBilinear) {
  const TestImage turned;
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
    if (std::abs(beyond) < 0.001) return box.at<PixelU16>(column, row);
    return beyond > 0 ? 0 : 1.5 + 10 * (x + 100) + 3 * (y + 50);
  });
  EXPECT_TRUE(NearPixels(box, expected, 1));
}

TEST(Gradients, AgreeWithThePlainRuleInAnyPart) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    for (const auto& [width, left, count] :
         {std::tuple(1, 0, 1), {2, 1, 1}, {75, 0, 75}, {75, 3, 40}, {75, 70, 5}}) {
      const TestImage image = RandomImage<P>(width, 3);
      std::vector<GradientPair> pairs(3 * count);
      ComputeGradientPairs(image, {left, 0}, {pairs.data(), count, count, 3});
      for (int i = 0; i < 3 * count; ++i) {
        const auto p = [&](int dx, int dy) {
          return double(image.at<P>(std::clamp(left + i % count + dx, 0, width - 1),
                                    std::clamp(i / count + dy, 0, 2)));
        };
        const double gx = p(1, -1) + 2 * p(1, 0) + p(1, 1) - p(-1, -1) - 2 * p(-1, 0) - p(-1, 1);
        const double gy = p(-1, 1) + 2 * p(0, 1) + p(1, 1) - p(-1, -1) - 2 * p(0, -1) - p(1, -1);
        EXPECT_NEAR(pairs[i].x, std::trunc(32767 * gx / std::hypot(gx, gy) + 0.5), 1);
        EXPECT_NEAR(pairs[i].y, std::trunc(32767 * gy / std::hypot(gx, gy) + 0.5), 1);
      }
    }
  });
}

TEST(LevelFeatures, ThresholdIsThatOfASort) {
  ForEachType<PixelU8, PixelU16>([]<class P>(P) {
    const TestImage image = RandomImage<P>(50, 20), magnitudes(OVRA_IMAGE_FLOAT, 50, 20);
    const TestImage mask = GeneratedImage<PixelU8>(50, 20, [](int x, int) { return x >= 40; });
    ComputeGradientMagnitudes(image, WritablePixelsOf<PixelFloat32>(magnitudes));
    std::vector<float> edges;
    for (int y = 1; y < 19; ++y)
      std::ranges::copy_if(PixelsOf<PixelFloat32>(magnitudes).line(y).subspan(1, 38),
                           std::back_inserter(edges), [](float m) { return m > 5; });
    std::ranges::sort(edges);
    for (const int percentage : {0, 30, 100}) {
      const TemplateLevel level = SelectLevelFeatures(image, mask, percentage, 3);
      EXPECT_EQ(level.threshold,
                edges[std::min(edges.size() * (100 - percentage) / 100, edges.size() - 1)]);
      EXPECT_EQ(level.sampleCount, edges.end() - std::ranges::lower_bound(edges, level.threshold));
    }
  });
}

TEST(LevelFeatures, ThreePercentOfStrongEdgesStandAlone) {
  // The line has three columns of strong gradients but for the middle one: 2 of 67.
  const TestImage image =
      GeneratedImage<PixelU8>(67, 10, [](int x, int y) { return x == 30 ? 250 : y * y / 4; });
  const TestImage mask(OVRA_IMAGE_U8, 67, 10);
  EXPECT_EQ(SelectLevelFeatures(image, mask, 30, 2).sampleCount, 16u);
  EXPECT_GT(SelectLevelFeatures(image, mask, 30, 3).sampleCount, 100u);
}

TEST(WorkImages, SmallFacts) {
  EXPECT_EQ(ComputeBorderMean(ImageOf<PixelU8>({{10, 20, 30}, {40, 50, 60}})), 35);
  EXPECT_EQ(GetImageValueRange(ImageOf<PixelI16>({{-5, 7}})), 12);
  std::vector<Point_struct> points;
  AppendForwardNeighbours({5, 5}, {6, 6}, {0, 0}, {10, 6}, points);
  AppendForwardNeighbours({9, 5}, {10, 5}, {0, 0}, {10, 10}, points);
  ASSERT_EQ(points.size(), 1u);
  EXPECT_EQ(std::pair(points[0].x, points[0].y), std::pair(7, 6));
}

}  // namespace
