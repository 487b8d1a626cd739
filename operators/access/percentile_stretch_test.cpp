/*
 * Checks the stretch on a picture with one very bright row above a dark and a bright half.
 */
#include "operators/access/percentile_stretch.h"

#include "testing/checks.h"

TEST(PercentileStretch, IgnoresOutliersAndLeavesEightBitsAlone) {
  struct Case {
    int dark, bright, range;
    std::vector<uint8_t> column;
  };
  for (const Case& c : {Case{1000, 1100, 100, {255, 0, 255}}, Case{10, 200, 255, {255, 10, 200}},
                        Case{1000, 1000, 0, {255, 0, 0}}}) {
    // The grid meets the row of 60000 with 50 of its 2500 samples, too few to reach the high rank,
    // so the range ends at `bright`.
    const TestImage result, source = GeneratedImage<PixelU16>(30, 100, [&](int, int y) {
                              return y == 0 ? 60000 : y < 50 ? c.dark : c.bright;
                            });
    int32_t range;
    ASSERT_EQ(ConvertTo8BitByPercentiles(source, result, &range), kSuccess);
    EXPECT_EQ(range, c.range);
    const auto at = [&](int y) { return result.at<PixelU8>(0, y); };
    EXPECT_EQ((std::vector{at(0), at(1), at(99)}), c.column);
  }
}
