/*
 * Converts images filled with one known value and compares the whole result with an image of the
 * expected value, so a wrong pixel anywhere in a row shows. Converts builds the source, records
 * the bit depth and runs the conversion for the grey and colour rules. The remaining tests cover
 * the recorded depth, attributes and border, lookup tables and the plain 16-to-8 shift.
 */
#include "platform/services/images/convert.h"

#include <cmath>

#include "testing/checks.h"

namespace {

// A row long enough for the vector loop and its tail.
template <class From, class To>
testing::AssertionResult Converts(ValueOf<From> from, ValueOf<To> to, uint32_t depth = 0) {
  const TestImage source = GeneratedImage<From>(133, 2, [&](int, int) { return from; });
  const TestImage result(To::kType);
  ThrowIfError(SetBitDepth(source, depth));
  ThrowIfError(Convert(source, result));
  return SamePixels(result, GeneratedImage<To>(133, 2, [&](int, int) { return to; }));
}

TEST(Convert, GreyRules) {
  EXPECT_TRUE((Converts<PixelU16, PixelU8>(0x1234, 0x12)));
  // A recorded depth of 12 bits shifts by 4, so 0x234 becomes 0x23.
  EXPECT_TRUE((Converts<PixelU16, PixelU8>(0x234, 0x23, /*depth=*/12)));
  // Eight recorded bits need no shift, but 300 exceeds the range and is limited to 255.
  EXPECT_TRUE((Converts<PixelU16, PixelU8>(300, 255, /*depth=*/8)));
  // The shift is 17 - 8 = 9, and 65535 >> 9 is 127.
  EXPECT_TRUE((Converts<PixelU16, PixelU8>(65535, 127, /*depth=*/17)));
  EXPECT_TRUE((Converts<PixelI16, PixelU8>(200, 200)));
  // With 10 bits the shift is 2; -5 >> 2 is -2, which is then limited to 0.
  EXPECT_TRUE((Converts<PixelI16, PixelU8>(-5, 0, /*depth=*/10)));
  EXPECT_TRUE((Converts<PixelU16, PixelI16>(40000, 32767)));
  EXPECT_TRUE((Converts<PixelI16, PixelU16>(-1, 0)));
  EXPECT_TRUE((Converts<PixelFloat32, PixelI16>(-2.9f, -2)));
  EXPECT_TRUE((Converts<PixelFloat32, PixelI16>(NAN, 0)));
  EXPECT_TRUE((Converts<PixelFloat32, PixelU8>(1e30f, 255)));
  EXPECT_TRUE((Converts<PixelComplex, PixelU16>({7.5f, 100}, 7)));
  EXPECT_TRUE((Converts<PixelI16, PixelComplex>(-3, {-3, 0})));
}

TEST(Convert, ColourRules) {
  // The first channel weighs about 0.114: 250 gives 28.5, truncated to 28. The fourth channel does
  // not count.
  EXPECT_TRUE((Converts<PixelRGB32, PixelU8>({250, 0, 0, 9}, 28)));
  EXPECT_TRUE((Converts<PixelHSL32, PixelFloat32>({1, 2, 3, 4}, 1)));
  EXPECT_TRUE((Converts<PixelU16, PixelRGB32>(0x1234, {0x12, 0x12, 0x12, 0})));
  EXPECT_TRUE((Converts<PixelU8, PixelHSL32>(7, {7, 0, 0, 0})));
  EXPECT_TRUE((Converts<PixelU8, PixelRGBU64>(255, {65535, 65535, 65535, 0})));
  EXPECT_TRUE((Converts<PixelI16, PixelRGBU64>(300, {300, 300, 300, 0})));
  EXPECT_TRUE((Converts<PixelRGB32, PixelRGBU64>({1, 2, 3, 4}, {257, 514, 771, 1028})));
  // Each channel is shifted by 4: 16 gives 1, 32 gives 2, and 5000 gives 312, which is limited to
  // 255.
  EXPECT_TRUE((Converts<PixelRGBU64, PixelRGB32>({16, 32, 5000, 0}, {1, 2, 255, 0}, /*depth=*/12)));
  EXPECT_TRUE((Converts<PixelRGBU64, PixelI16>({65535, 65535, 65535, 0}, 32767)));
  EXPECT_TRUE((Converts<PixelRGBU64, PixelU16>({0, 0, 1000, 0}, 299)));
  EXPECT_TRUE((Converts<PixelRGBU64, PixelHSL32>({0, 65535, 0, 0}, {150, 255, 85, 0})));
  EXPECT_TRUE((Converts<PixelHSL32, PixelRGBU64>({76, 255, 0, 1}, {0, 0, 254 * 257, 257})));
}

TEST(Convert, ColoursOf16BitsBecomeGreysOf15) {
  const TestImage colours(OVRA_IMAGE_RGBU64, 1, 1), greys(OVRA_IMAGE_I16);
  // Without a record the depth counts as 16, so both runs must drop one bit to fit the signed
  // range and record 15.
  for (const uint32_t depth : {0, 16}) {
    ASSERT_EQ(SetBitDepth(colours, depth), kSuccess);
    ASSERT_EQ(Convert(colours, greys), kSuccess);
    EXPECT_EQ(BitDepthOf(greys), 15u) << depth;
  }
}

TEST(Convert, EveryPairWorksAndCarriesTheAttributes) {
  for (uint32_t from = 0; from < 8; ++from) {
    for (uint32_t to = 0; to < 8; ++to) {
      // The result starts with another size and a border of its own; the size must follow the
      // source while the border stays.
      const TestImage source = RandomImage(from, 19, 3), result(to, 2, 2, 1);
      source->unit = 3;
      ASSERT_EQ(Convert(source, result), kSuccess);
      EXPECT_TRUE(SameSize(source, result) && result->type == to && result->border == 1);
      EXPECT_EQ(result->unit, 3u);
      // An empty source is no error and must empty a result that still has pixels.
      EXPECT_EQ(Convert(TestImage(from), result), kSuccess);
      EXPECT_FALSE(HasPixels(result));
    }
  }
}

TEST(Convert, LookupUsesTheBitPatternAndTheLastEntryBeyondTheTable) {
  const float table[] = {1.9f, 300, 7};
  const TestImage result;
  // 1.9 is truncated to 1 and 300 limited to 255. Index 3 lies beyond the table, and -1 reads as
  // 65535, so both take the last entry, 7.
  ASSERT_EQ(ConvertByLookup(ImageOf<PixelI16>({{0, 1, 3, -1}}), result, table), kSuccess);
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelU8>({{1, 255, 7, 7}})));
  EXPECT_EQ(ConvertByLookup(result, result, {}), kNoLookupTable);
}

TEST(Convert, ShiftLimitsBothEnds) {
  const int16_t in[] = {-50, 40, 4000};
  std::array<uint8_t, 3> out;
  // -50 >> 2 is -13 and becomes 0, 40 gives 10, and 4000 gives 1000, which becomes 255.
  Shift16To8_PlatformIndependent(out.data(), 3, in, 3, 1, 3, /*shift=*/2, /*isSigned=*/true);
  EXPECT_EQ(out, (std::array<uint8_t, 3>{0, 10, 255}));
}

}  // namespace
