/*
 * Pins down the two ways to 8 bits with values worked out by hand. The percentile cases share one
 * picture of ground, part and strays, and check the reported range along with one pixel of each
 * kind. The range cases vary type and bit depth, and show when values are divided and when they
 * are limited.
 */
#include "operators/access/eight_bits.h"

#include <gmock/gmock.h>

#include "testing/checks.h"

using testing::ElementsAre;

TEST(EightBitsByPercentiles, IgnoreStrayPixelsButNoSmallPart) {
  struct Case {
    const char* name;
    int ground, part, range;
    std::vector<uint8_t> greys;  // of a stray pixel, the ground and the part
  };
  for (const Case& c : {Case{"stretched", 1000, 1100, 100, {255, 0, 255}},
                        Case{"as in 8 bits", 10, 200, 255, {255, 10, 200}},
                        Case{"below 0", -100, 20, 120, {255, 0, 255}},
                        Case{"a wide range", -30000, 30000, 60000, {255, 0, 255}},
                        Case{"even", 1000, 1000, 0, {255, 0, 0}}}) {
    // Of 3000 pixels, 3 are strays and 9 a part.
    const TestImage result, source = GeneratedImage<PixelI16>(30, 100, [&](int x, int y) {
                              return y == 0 && x < 3 ? 32000 : y == 50 && x < 9 ? c.part : c.ground;
                            });
    int32_t range;
    ASSERT_EQ(ConvertTo8BitByPercentiles(source, result, &range), kSuccess);
    EXPECT_EQ(range, c.range) << c.name;
    const auto at = [&](int y) { return result.at<PixelU8>(0, y); };
    // When stretched from 1000 to 1100, the ground becomes 0, the part 255, and the strays at
    // 32000 are limited to 255.
    EXPECT_EQ((std::vector{at(0), at(99), at(50)}), c.greys) << c.name;
  }
}

TEST(EightBitsByRange, DivideByTheBitDepthUnlessAllValuesFit) {
  const auto narrowed = [](const TestImage& source, uint32_t depth) {
    const TestImage narrow;
    ThrowIfError(SetBitDepth(source, depth));
    ThrowIfError(ConvertTo8BitByRange(source, narrow));
    return AllPixels<PixelU8>(narrow);
  };
  // The span of 250 ends below 256, so nothing is divided and -50 is limited to 0.
  EXPECT_THAT(narrowed(ImageOf<PixelI16>({{-50, 200}}), 16), ElementsAre(0, 200));
  EXPECT_THAT(narrowed(ImageOf<PixelI16>({{-1000, 32767}}), 0), ElementsAre(127, 191));
  // 12 bits are 4 too many, so the values are divided by 16: 17 gives 1 and 4095 gives 255.
  EXPECT_THAT(narrowed(ImageOf<PixelU16>({{17, 4095}}), 12), ElementsAre(1, 255));
  // At 7 bits there is nothing to divide away, so 300 is limited although the values do not fit.
  EXPECT_THAT(narrowed(ImageOf<PixelU16>({{17, 300}}), 7), ElementsAre(17, 255));
}
