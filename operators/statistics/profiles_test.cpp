/*
 * Checks averages and profiles through the exported functions, both the ones that return a result
 * and the ones that fill the host's arrays. The averages are compared with a plain reference loop,
 * the profiles with small drawn images worked out by hand. Several cases fix what is left in the
 * host's arrays and reports after an error or an empty selection, since a host may read them
 * regardless.
 */
#include "gw/profiles.h"

#include <cmath>

#include "frame/calls/results.h"
#include "testing/checks.h"

namespace {

using Floats = std::vector<float>;

Floats ListOf(const float* values, int count) { return {values, values + count}; }

// The comparison is exact, so the code under test has to round as this loop does: float sums, row
// by row and from left to right, divided once at the end.
TEST(LinearAverages, AreSummedInSinglePrecisionInTheOrderOfReading) {
  ForEachGreyType([]<class P>(P) {
    for (const auto& [w, h] : {std::pair{1, 5}, {3, 2}, {700, 11}, {9, 700}}) {
      const auto image = RandomImage<P>(w + 2, h + 1);
      Floats sums[4], counts[4];
      for (int family = 0; family < 4; ++family) {
        for (int y = 0; y < h; ++y) {
          for (int x = 0; x < w; ++x) {
            // The element of each family that pixel (x, y) belongs to. Both diagonal families have
            // w + h - 1 elements; with h = 2, pixel (0, 0) is in rising 0 and falling 1, and pixel
            // (0, 1) in rising 1 and falling 0.
            const size_t k = std::array{x, y, x + y, x + h - 1 - y}[family];
            for (auto* list : {&sums[family], &counts[family]})
              list->resize(std::max(list->size(), k + 1));
            sums[family][k] += PixelsOf<P>(image)(x + 2, y);
            ++counts[family][k];
          }
        }
        for (size_t k = 0; k < sums[family].size(); ++k) sums[family][k] /= counts[family][k];
      }
      // Starting 4 rows above the image with a height of h + 4 leaves rows 0 to h - 1, so the
      // extra last row is excluded. The width is clipped at the right edge, which leaves w columns
      // from x = 2.
      const CallerResult<LinearAverages_struct> found(
          ovraLinearAverages(image, {-4, 2, h + 4, INT32_MAX}));
      ASSERT_TRUE(found);
      EXPECT_EQ(ListOf(found->columns, found->columnCount), sums[0]);
      EXPECT_EQ(ListOf(found->rows, found->rowCount), sums[1]);
      EXPECT_EQ(ListOf(found->rising, found->risingCount), sums[2]);
      EXPECT_EQ(ListOf(found->falling, found->fallingCount), sums[3]);
    }
  });
}

TEST(LinearAverages, WhatBecomesOfTheHostsArrays) {
  const auto image = Drawn({"135", "246"});
  const auto run = [](const TestImage& from, GWHandle rectangle, GWHandle families, Status status) {
    // The 9 tells an array left alone from one that was emptied or filled.
    const HostArray<float> columns{9}, rows{9};
    HostError error;
    GW_LinearAverages2(from.ref(), rectangle, families, columns, rows, nullptr, nullptr, &error);
    EXPECT_EQ(error.Take(), status);
    return std::vector{columns.elements(), rows.elements()};
  };
  using Numbers = HostArray<int32_t>;
  using Lists = std::vector<Floats>;
  // One number sets only the left edge. Columns 1 and 2 remain, with averages (3 + 4) / 2 and (5 +
  // 6) / 2, and rows (3 + 5) / 2 and (4 + 6) / 2.
  EXPECT_EQ(run(image, Numbers{1}, nullptr, kSuccess), (Lists{{3.5f, 5.5f}, {4, 5}}));
  // Only rows are asked for, so the list of columns is emptied.
  EXPECT_EQ(run(image, nullptr, Numbers{1, 1}, kSuccess), (Lists{{}, {3, 4}}));
  // A rectangle wholly to the right of the image succeeds and leaves the arrays alone, while the
  // refused type below empties them.
  EXPECT_EQ(run(image, Numbers{5}, nullptr, kSuccess), (Lists{{9}, {9}}));
  EXPECT_EQ(run(TestImage(OVRA_IMAGE_RGB32, 1, 1), nullptr, nullptr, kTypeNotSupported), Lists(2));
  run(image, nullptr, Numbers{4}, kBadLinearAveragesMode);
  EXPECT_EQ(Outcome(ovraLinearAverages2(image, 16, {0, 0, 1, 1})), kBadLinearAveragesMode);
  EXPECT_EQ(Outcome(ovraLinearAverages(image, {0, 0, -1, 1})), kBadRectangle);
}

// The line runs leftwards from x = 9, of which x = 3 down to 1 lie in the image. The values 3, 3,
// 1 have the mean 7/3 and the variance 19/3 - 49/9 = 8/9, dividing by the count and not by one
// less.
TEST(LineProfile, IsClippedAndRunsFromTheStart) {
  const CallerResult<LineProfile_struct> profile(
      ovraLineProfile(Drawn({"....", ".133"}), {9, 1}, {1, 1}));
  ASSERT_TRUE(profile);
  EXPECT_EQ(ListOf(profile->values, profile->count), (Floats{3, 3, 1}));
  const auto [top, left, height, width] = profile->boundingBox;
  EXPECT_EQ((std::array{top, left, height, width}), (std::array{1, 1, 1, 3}));
  EXPECT_EQ(profile->minimum, 1);
  EXPECT_EQ(profile->maximum, 3);
  EXPECT_FLOAT_EQ(profile->stdDev, std::sqrt(8.f) / 3);
}

TEST(LineProfile, LevelsOfEachType) {
  const auto mean = [](const TestImage& image) {
    return CallerResult<LineProfile_struct>(ovraLineProfile(image, {0, 0}, {1, 0}))->mean;
  };
  // A colour pixel counts as the unrounded mean of its first three channels, here 5/3 for both;
  // the fourth, 99, is ignored.
  EXPECT_EQ(mean(ImageOf<PixelRGB32>({{{1, 2, 2, 99}, {2, 2, 1, 99}}})), 5.f / 3);
  EXPECT_EQ(mean(ImageOf<PixelRGBU64>({{{60000, 60003, 60006, 9}}})), 60003);
  EXPECT_EQ(mean(ImageOf<PixelHSL32>({{{7, 8, 9, 10}}})), 7);
  EXPECT_EQ(mean(ImageOf<PixelI16>({{-3, -4}})), -3.5f);
  EXPECT_EQ(Outcome(ovraLineProfile(TestImage(OVRA_IMAGE_COMPLEX, 1, 1), {}, {})),
            kTypeNotSupported);
}

// The first call fills the report so that the second, on row 1 of an image with one row, has
// something to clear. The maximum of 5 also shows that the NaN between the values is passed over.
TEST(LineProfile, ALineOutsideEmptiesTheHostsReport) {
  const auto image = ImageOf<PixelFloat32>({{2, NAN, 5}});
  const HostArray<float> values;
  GW_ProfileReport report{values, {}, 0, 0, 0, 0, 0};
  const Point_struct inside[] = {{0, 0}, {2, 0}}, outside[] = {{0, 1}, {2, 1}};
  HostError error;
  GW_LineProfile(image.ref(), inside, &report, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(values.elements().size(), 3u);
  EXPECT_EQ(report.maximum, 5);
  GW_LineProfile(image.ref(), outside, &report, &error);
  EXPECT_EQ(error.Take(), kOutsideImage);
  EXPECT_TRUE(values.elements().empty());
  EXPECT_EQ(report.maximum, 0);
}

}  // namespace
