/*
 * Checks the scans for the value range and for emptiness on images whose answer is known by
 * construction. Two small adapters turn the results into a pair and a bool, so that one comparison
 * covers both extremes. What holds for each grey type runs through a generic lambda; cases
 * peculiar to one type, such as NaN or the sign bit, stand outside it.
 */
#include "operators/statistics/pixel_range.h"

#include <cfloat>
#include <cmath>

#include "testing/checks.h"

namespace {

std::pair<float, float> Range(const GRImage_struct* image, const GRImage_struct* mask = nullptr) {
  const auto [minimum, maximum] = PixelValueRangeOf(image, mask);
  return {minimum, maximum};
}

bool IsEmpty(const GRImage_struct* image) {
  int32_t isEmpty = -1;
  EXPECT_EQ(IsImageEmptyImpl(image, &isEmpty), kSuccess);
  return isEmpty == 1;
}

TEST(PixelRange, FindsTheExtremesOfAllOrOfWhatIsMasked) {
  ForEachGreyType([]<class P>(P) {
    // The background runs from 50 to 58, so both extremes set below lie outside it.
    const auto image = GeneratedImage<P>(1100, 1000, [](int x, int y) { return 50 + (x + y) % 9; });
    const float low = std::is_signed_v<ValueOf<P>> ? -5 : 5,
                high = sizeof(ValueOf<P>) > 1 ? 32767 : 255;
    image.template at<P>(1099, 999) = low;
    image.template at<P>(300, 0) = high;
    EXPECT_EQ(Range(image), std::pair(low, high));

    // The mask covers x = 299 and x = 301 of row 0, where the pixels are 50 + 299 % 9 = 52 and 50
    // + 301 % 9 = 54. Its hole lies on x = 300, so the high value there must not count.
    const auto mask = Drawn({"#.#"}, 128);
    ASSERT_EQ(SetOffset(mask, 299, 0), kSuccess);
    EXPECT_EQ(Range(image, mask), std::pair(52.f, 54.f));
  });
  EXPECT_EQ(Range(ImageOf<PixelU16>({{65535}})), std::pair(65535.f, 65535.f));
  EXPECT_EQ(Range(ImageOf<PixelFloat32>({{NAN, 2, NAN}, {-1, NAN, NAN}})), std::pair(-1.f, 2.f));
}

TEST(PixelRange, WithoutPixelsTheMinimumLiesAboveTheMaximum) {
  const auto nowhere = Drawn({"."});
  EXPECT_EQ(Range(TestImage(OVRA_IMAGE_U8, 1, 1), nowhere), std::pair(255.f, 0.f));
  EXPECT_EQ(Range(TestImage(OVRA_IMAGE_U16, 1, 1), nowhere), std::pair(0x1p31f, -0x1p31f));
  EXPECT_EQ(Range(TestImage(OVRA_IMAGE_FLOAT)), std::pair(FLT_MAX, -FLT_MAX));
}

TEST(PixelRange, RefusesOtherTypes) {
  const TestImage colour(OVRA_IMAGE_RGB32, 1, 1), grey(OVRA_IMAGE_U8, 1, 1);
  PixelValueRange range{1, 2};
  EXPECT_EQ(FindPixelValueRange(RecordUnderMask(colour, nullptr), &range), kTypeNotSupported);
  EXPECT_EQ(FindPixelValueRange(RecordUnderMask(grey, colour), &range), kTypeNotSupported);
  EXPECT_EQ(range.minimum, 1);
  EXPECT_EQ(FindPixelValueRange(RecordUnderMask(colour, grey), &range), kTypeNotSupported);
  // Under a grey mask the refusal comes after the range was reset to its start; the two refusals
  // above left it at 1.
  EXPECT_EQ(range.minimum, 0x1p31f);
  int32_t isEmpty;
  EXPECT_EQ(IsImageEmptyImpl(colour, &isEmpty), kTypeNotSupported);
}

TEST(PixelRange, AnImageIsEmptyWhenEveryPixelEqualsZero) {
  ForEachGreyType([]<class P>(P) {
    EXPECT_TRUE(IsEmpty(TestImage(P::kType)));
    const TestImage image(P::kType, 131, 3);
    EXPECT_TRUE(IsEmpty(image));
    // The last pixel of the last row, at an odd width, must still be seen.
    image.at<P>(130, 2) = 1;
    EXPECT_FALSE(IsEmpty(image));
  });
  EXPECT_FALSE(IsEmpty(ImageOf<PixelI16>({{0, -32768}})));
  EXPECT_TRUE(IsEmpty(ImageOf<PixelFloat32>({{-0.f, 0}})));
  EXPECT_FALSE(IsEmpty(ImageOf<PixelFloat32>({{0, NAN}})));
}

}  // namespace
