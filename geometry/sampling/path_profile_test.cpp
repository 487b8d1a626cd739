/*
 * Checks profiles against values worked out by hand on small images. The tests call the U32 and
 * F32 functions with short paths and compare sums or medians, the marker for points with samples
 * outside, and the status. Together they cover the direction of the samples, signs, NaN,
 * calibration and refused input.
 */
#include "geometry/sampling/path_profile.h"

#include <cmath>

#include "testing/calibration.h"
#include "testing/checks.h"

namespace {

TEST(PathProfile, SumsAndMediansAcrossThePath) {
  const auto image = ImageOf<PixelU8>({{1, 2, 3}, {10, 0, 5}, {200, 7, 9}, {30, 8, 6}, {4, 5, 6}});
  struct Case {
    const char* name;
    std::vector<PointFloat> path;
    uint64_t width;
    uint32_t gap;
    bool median;
    std::vector<float> values;
  };
  const std::vector<PointFloat> across{{0, 2}, {1, 2}, {2, 2}, {3, 2}};
  // Every profile is expected from both functions. With width 3 the point (0, 2) takes 10, 200 and
  // 30 from its column: sum 240, median 30. A gap of 1 takes every other row, so 1 + 200 + 4 =
  // 205. Halfway between two rows the samples 5.5, 1 and 4 are rounded before they are added,
  // which gives 11. Where the path has no direction, all samples fall on the point itself: 5 * 7 =
  // 35.
  for (const Case& c : {Case{"no width", across, 0, 0, false, {200, 7, 9, -1}},
                        Case{"width 2", across, 2, 0, true, {200, 7, 9, -1}},
                        Case{"sum", across, 3, 0, false, {240, 15, 20, -1}},
                        Case{"median", across, 3, 0, true, {30, 7, 6, -1}},
                        Case{"gap", across, 3, 1, false, {205, 14, 18, -1}},
                        Case{"no partial sums", across, 7, 0, false, {-1, -1, -1, -1}},
                        Case{"downwards", {{1, 0}, {1, 0.5f}}, 3, 0, false, {6, 11}},
                        Case{"no direction", {{1, 2}, {1, 2}}, 5, 0, false, {35, 35}},
                        Case{"one point", {{1, 2}}, 3, 0, false, {21}}}) {
    std::vector<float> values;
    std::vector<uint32_t> sums;
    bool converted = false;
    ASSERT_EQ(
        ExtractPathProfileF32(image, values, c.path, 4, c.width, c.gap, {}, &converted, c.median),
        kSuccess);
    ASSERT_EQ(
        ExtractPathProfileU32(image, sums, c.path, 1, c.width, c.gap, {}, &converted, c.median),
        kSuccess);
    EXPECT_EQ(values, c.values) << c.name;
    // Read as signed numbers, kOutsideSum becomes -1 and so matches kOutsideValue in the shared
    // table.
    EXPECT_EQ(std::vector<int32_t>(sums.begin(), sums.end()),
              std::vector<int32_t>(c.values.begin(), c.values.end()))
        << c.name;
    // It starts as false, so the calls must have set it, even without a calibration.
    EXPECT_TRUE(converted);
  }
}

TEST(PathProfile, LongPathsKeepTheirPlacesAmongMarkedPoints) {
  // Each pixel holds its column, so a sum across a level path is x times the width.
  const auto image = GeneratedImage<PixelU16>(400, 300, [](int x, int) { return x; });
  std::vector<PointFloat> path;
  // Row 149 has 149 rows above it and 150 below. Width 299 therefore just fits, while 301 needs
  // row -1 and marks the whole path.
  for (int x = -3; x < 405; ++x) path.push_back({float(x), 149});
  for (const uint32_t width : {5, 299, 301, INT32_MAX}) {
    std::vector<uint32_t> sums;
    ASSERT_EQ(ExtractPathProfileU32(image, sums, path, 1, width, 0, {}, nullptr, false), kSuccess);
    for (int x = -3; x < 405; ++x) {
      // Points left and right of the image are marked in place, so the index stays x + 3.
      ASSERT_EQ(sums[x + 3], x >= 0 && x < 400 && width < 300 ? x * width : kOutsideSum) << x;
    }
  }
}

constexpr PointFloat kMiddleRow[] = {{0, 1}, {1, 1}};

TEST(PathProfile, KeepsSignsAndFractionsApartFromTheMarker) {
  std::vector<uint32_t> sums;
  const auto whole = ImageOf<PixelI16>({{-5, -1}, {-300, 0}, {4, 0}});
  ASSERT_EQ(ExtractPathProfileU32(whole, sums, kMiddleRow, 0, 3, 0, {}, nullptr, false), kSuccess);
  // The second column adds up to -1, which is the marker, and so must arrive as -2.
  EXPECT_EQ(sums, (std::vector{uint32_t(-301), uint32_t(-2)}));
  ASSERT_EQ(ExtractPathProfileU32(whole, sums, kMiddleRow, 0, 3, 0, {}, nullptr, true), kSuccess);
  EXPECT_EQ(sums[0], uint32_t(-5));

  std::vector<float> values;
  const auto real = ImageOf<PixelFloat32>({{0.25f, -1}, {NAN, -1}, {0.5f, -1}});
  ASSERT_EQ(ExtractPathProfileF32(real, values, kMiddleRow, 1, 3, 0, {}, nullptr, true), kSuccess);
  // The samples are 0.25, NaN and 0.5. The median is 0.5, as if NaN ranked above the numbers.
  EXPECT_EQ(values[0], 0.5f);
  // A true median of -1 moves to the neighbouring float: unequal to the marker, yet equal within
  // the tolerance of the next check.
  EXPECT_NE(values[1], kOutsideValue);
  EXPECT_FLOAT_EQ(values[1], -1);
}

TEST(PathProfile, ConvertsPointsAndReportsFailures) {
  const auto image = ImageOf<PixelRGB32>({{{1, 2, 4, 99}, {10, 20, 31, 99}}});
  ShiftedCalibration calibration({0, 1});
  // The second point, at x = 1, misses this limit. It still gets its value, but `converted` must
  // turn false.
  calibration.validBelowX = 1;
  std::vector<uint32_t> sums;
  bool converted = true;
  const auto extract = [&](const GRImage_struct* from, uint32_t interpolation, uint64_t width) {
    return ExtractPathProfileU32(from, sums, kMiddleRow, interpolation, width, 0,
                                 ImageCalibrationView(calibration), &converted, false);
  };
  ASSERT_EQ(extract(image, 1, 1), kSuccess);
  // The means are 7 / 3 and 61 / 3, truncated. The fourth value, 99, does not count.
  EXPECT_EQ(sums, (std::vector{2u, 20u}));
  EXPECT_FALSE(converted);
  EXPECT_EQ(extract(image, 2, 1), kBadInterpolation);
  // A width this large must end in a status and not wrap round to a small buffer.
  EXPECT_EQ(extract(image, 1, UINT64_MAX), kOutOfMemory);
  EXPECT_EQ(extract(TestImage(OVRA_IMAGE_COMPLEX), 1, 1), kTypeNotSupported);
}

}  // namespace
