/*
 * Checks the gradients and the choice of edge points against plain, slow versions of the same
 * rules. The gradient test recomputes Sobel sums with clamped coordinates, the threshold test
 * sorts the magnitudes, and the last test builds an image in which the automatic share applies.
 */
#include "patternmatching/pyramidal/template/level_points.h"

#include "testing/pattern_templates.h"

using namespace PatternMatching;

namespace {

TEST(Gradients, AgreeWithThePlainRuleInAnyPart) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    // These reach the single column, the right edge alone, the full width, an inner part with
    // overlapping blocks, and a part too short for a block.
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
    // The mask starts at column 40 and its widening takes column 39, so columns 1 to 38 stay free.
    for (int y = 1; y < 19; ++y)
      std::ranges::copy_if(PixelsOf<PixelFloat32>(magnitudes).line(y).subspan(1, 38),
                           std::back_inserter(edges), [](float m) { return m > 5; });
    std::ranges::sort(edges);
    for (const int percentage : {0, 30, 100}) {
      // Level 3 is too high for the automatic share, so the percentile decides.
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
  // 3 % of 670 pixels is 20, just the strong columns 29 and 31 over 10 rows. Without the top and
  // bottom rows 16 of them remain.
  const TestImage mask(OVRA_IMAGE_U8, 67, 10);
  EXPECT_EQ(SelectLevelFeatures(image, mask, 30, 2).sampleCount, 16u);
  EXPECT_GT(SelectLevelFeatures(image, mask, 30, 3).sampleCount, 100u);
  const TestImage lineMask =
      GeneratedImage<PixelU8>(67, 10, [](int x, int) { return std::abs(x - 30) < 3; });
  // The mask covers all that passes the automatic threshold, so the percentile chooses among the
  // weaker rows: it asks for 122 of 406 edges and ties make that 174.
  EXPECT_GT(SelectLevelFeatures(image, lineMask, 30, 2).sampleCount, 100u);
}

}  // namespace
