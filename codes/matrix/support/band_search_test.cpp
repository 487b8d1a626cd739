/*
 * Runs 4000 random lines through BandSearch and FindEdgesAlong and demands exactly equal edges.
 * Different remainders of the loop index choose polarity, interpolation, kernel, direction,
 * distance and region, so that the settings mix and FindEdges takes its quick ways as well as the
 * general one.
 */
#include "codes/matrix/support/band_search.h"

#include <gtest/gtest.h>

#include <random>

#include "geometry/points.h"
#include "testing/images.h"

namespace {

// Blocks of few levels, so that there are edges, plateaus and slopes in two steps.
TestImage Blocks() {
  const TestImage levels = RandomImage<PixelU8>(60, 40, 3);
  return GeneratedImage<PixelU8>(300, 200, [&](int x, int y) {
    // Dividing by 64 first leaves just the levels 0, 80, 160 and 240. The largest indices are 348
    // / 6 = 58 and 236 / 7 = 33, inside the 60 by 40 blocks.
    return levels.at<PixelU8>((x + y / 4) / 6, (y + x / 8) / 7) / 64 * 80;
  });
}

TEST(BandSearch, FindsTheVeryEdgesOfTheGeneralSearch) {
  const TestImage image = Blocks();
  const BandImage bands(image);
  const AutoROI region;
  ThrowIfError(AddROIContour(region, OVRA_CONTOUR_RECT, std::array{40, 30, 250, 170}));
  std::mt19937 random(8);
  const auto between = [&](float low, float high) {
    return std::uniform_real_distribution<float>(low, high)(random);
  };
  size_t found = 0;
  for (int i = 0; i < 4000; ++i) {
    // Widths are odd, from 1 to 23, and thresholds are 0, 20 or 40.
    EdgeSearch plain =
        MakeCodeEdgeSearch(OVRA_IMAGE_U8, i % 3, 1 + 2 * (random() % 12), float(random() % 3 * 20));
    plain.interpolation = i % 2;
    plain.kernelSize = i % 5 ? 5 : 3;
    const bool isLevel = i % 7 < 2;
    const float angle = isLevel ? 0 : between(-4, 4);
    PointFloat start{between(0, 299), between(0, 199)};
    // Whole coordinates let level lines take the path that adds up pixel rows.
    if (isLevel) start = {std::trunc(start.x), std::trunc(start.y)};
    const PointFloat along{std::cos(angle), std::sin(angle)};
    const float distance = i % 11 ? std::trunc(between(0, 150)) : between(0, 150);
    const ROI_struct* const roi = i % 4 ? nullptr : region.get();

    BandSearch search(bands, roi, plain);
    const auto edges = search.FindEdges(start, along, distance);
    const auto& expected = FindEdgesAlong(plain, image, start, along, distance, roi);
    // This has to stop the test, as the loop below indexes both lists by the size of one.
    ASSERT_EQ(edges.size(), expected.size()) << i;
    found += edges.size();
    for (size_t k = 0; k < edges.size(); ++k) {
      EXPECT_EQ(edges[k].point, expected[k].point) << i;
      EXPECT_EQ(edges[k].position, expected[k].position) << i;
      EXPECT_EQ(edges[k].strength, expected[k].strength) << i;
      EXPECT_EQ(edges[k].rising, expected[k].rising != 0) << i;
    }
  }
  // Without this the test would also pass if neither search found anything.
  EXPECT_GT(found, 10000u);
}

}  // namespace
