/*
 * Tests local thresholds through the exported functions. Apply passes a PlainLocalRule to the C
 * function, and several tests compare the outcome with PlainLocalThreshold under the same rule.
 * Others use scenes whose result is known beforehand, or check statuses and the parameter order of
 * the host.
 */
#include "gw/threshold.h"
#include "testing/checks.h"
#include "testing/lit_scenes.h"

namespace {

// `dark` is passed as the object type itself, so true has to convert to OVRA_DARK_OBJECTS.
Status Apply(GRImage_struct* result, const GRImage_struct* source, const PlainLocalRule& rule,
             float newValue = 1) {
  return Outcome(ovraLocalThreshold2(result, source, rule.width, rule.height, rule.method,
                                     rule.factor, rule.range, rule.dark, newValue));
}

// Texture with plain areas below it and beside it.
template <class P>
TestImage PartlyPlain(int width, int height, int plainFrom) {
  const TestImage image = RandomImage<P>(width, height);
  const auto pixels = WritablePixelsOf<P>(image);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // At 37 x 23 with `plainFrom` 12, columns 0 to 8 are plain from the top, columns 9 to 27
      // from row 12, and the last 9 never. Flat windows thus occur both with decided pixels above
      // them and with none.
      if (x < width / 4 || (y >= plainFrom && x < width - 9)) pixels(x, y) = 77;
    }
  }
  return image;
}

TEST(LocalThreshold, AgreesWithTheFormulas) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    const TestImage source = PartlyPlain<P>(37, 23, 12), result(P::kType);
    const double range = sizeof(ValueOf<P>) == 1 ? 128 : 30000;
    // Odd and even sizes, up to a window as large as the image.
    for (const auto& [width, height] :
         {std::pair{3, 3}, {4, 6}, {9, 5}, {35, 21}, {36, 22}, {37, 23}}) {
      // A factor of 0 takes the separate path that compares with the mean alone.
      for (const auto& [method, factor] : {std::pair{2, 0.0}, {0, 0.21}, {2, 0.33}, {3, 0.17}}) {
        for (const bool dark : {false, true}) {
          const PlainLocalRule rule{width, height, method, factor, range, dark};
          ASSERT_EQ(Apply(result, source, rule), kSuccess);
          EXPECT_TRUE(SamePixels(result, PlainLocalThreshold<P>(source, rule)))
              << width << " x " << height << ", method " << method << ", dark " << dark;
        }
      }
    }
  });
}

TEST(LocalThreshold, SumsOfALargeWindowDoNotOverflow) {
  // A window of 257 x 257 pixels at 255 has a sum of squares of 66049 * 65025 = 4294836225, just
  // below 2^32, while 258 x 258 would exceed it. A sum that wrapped around would mark other pixels
  // than the single dark one.
  const auto source =
      GeneratedImage<PixelU8>(260, 260, [](int x, int y) { return x == 9 && y == 9 ? 0 : 255; });
  const TestImage result;
  for (const int side : {257, 258}) {  // the last with sums of 32 bits, and the first beyond
    ASSERT_EQ(Apply(result, source, {side, side, 0, 1, 0, true}), kSuccess);
    EXPECT_EQ(std::ranges::count(AllPixels<PixelU8>(result), 1), 1);
  }
}

TEST(LocalThresholdThreads, PlainAreasRepeatThePixelAboveAcrossBands) {
  // Windows that lie wholly in the plain area have no spread, so the decisions made around row 20
  // must be handed down to row 259, through every band that starts in between.
  const TestImage source = PartlyPlain<PixelU8>(300, 260, 20), result;
  const PlainLocalRule rule{3, 3, 0, 0.21, 0, true};
  const ScopedCores cores(0);
  ASSERT_EQ(Apply(result, source, rule), kSuccess);
  EXPECT_TRUE(SamePixels(result, PlainLocalThreshold<PixelU8>(source, rule)));
}

TEST(LocalThreshold, FindsPrintInUnevenLight) {
  const TestImage source = UnevenlyLitPrint(320, 120), result;
  ASSERT_EQ(Apply(result, source, {25, 25, 2, 0.12, 128, true}), kSuccess);
  EXPECT_GE(ScorePrint<PixelU8>(result).fScore, 99.5);
  // Background correction finds its own split, so the factor and the range play no part in it.
  ASSERT_EQ(Apply(result, source, {25, 25, 1, 0, 0, true}), kSuccess);
  EXPECT_GE(ScorePrint<PixelU8>(result).fScore, 98);
}

TEST(LocalThreshold, BackgroundCorrectionMarksOnlyWhatStandsOut) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    using T = ValueOf<P>;
    for (const bool dark : {false, true}) {
      const auto spot = [](T on, T off) {
        return GeneratedImage<P>(10, 9, [=](int x, int y) { return x == 5 && y == 4 ? on : off; });
      };
      // 9 is the image's height, the case in which the middle row, here the one with the spot, is
      // counted twice.
      for (const int height : {3, 9}) {
        const TestImage image =
            dark ? spot(kLowest<T>, kHighest<T>) : spot(kHighest<T>, kLowest<T>);
        // The new value of 1e6 is limited to the type's highest, 255 for U8. In I16 the spot
        // differs from its 3 x 3 mean by 65535 * 8 / 9, about 58253, so the distance must be
        // limited to 32767 too.
        ASSERT_EQ(Apply(image, image, {3, height, 1, 0, 0, dark}, 1e6), kSuccess);
        EXPECT_TRUE(SamePixels(image, spot(kHighest<T>, 0)));
      }
      // All distances from the background are 0 here, and no split has pixels on both sides.
      const TestImage plain = spot(9, 9);
      ASSERT_EQ(Apply(plain, plain, {3, 3, 1, 0, 0, dark}), kSuccess);
      EXPECT_TRUE(SamePixels(plain, spot(0, 0)));
    }
  });
}

TEST(LocalThreshold, RefusalsLeaveTheSourceAlone) {
  const TestImage original = RandomImage<PixelU8>(8, 6), image = original;
  // NAN is refused because every comparison with it is false. Method 4 is noticed only after the
  // target has been prepared, so that row also shows that preparing it leaves a source used in
  // place untouched.
  for (const auto& [rule, code] : std::initializer_list<std::pair<PlainLocalRule, Status>>{
           {{2, 3, 0, 0.2, 1, true}, kBadWindowSize},
           {{3, 7, 0, 0.2, 1, true}, kBadWindowSize},
           {{3, 3, 0, 1.01, 1, true}, kBadDeviationWeight},
           {{3, 3, 0, NAN, 1, true}, kBadDeviationWeight},
           {{3, 3, 2, 0.2, 0, true}, kBadLocalThresholdMethod},
           {{3, 3, 2, 0.2, NAN, true}, kBadLocalThresholdMethod},
           {{3, 3, 4, 0.2, 1, true}, kBadThresholdMethod}}) {
    EXPECT_EQ(Apply(image, image, rule), code);
  }
  EXPECT_EQ(Apply(TestImage(OVRA_IMAGE_U16), image, {3, 3, 0, 0, 1, true}), kTypesDiffer);
  EXPECT_TRUE(SamePixels(image, original));
}

TEST(LocalThreshold, EarlierFormsHaveNoRangeAndTheHostHasItsOwnOrder) {
  const TestImage source = RandomImage<PixelU8>(20, 9), result;
  const GW_ThresholdWindow window{5, 3};
  HostError error;
  GW_LocalThreshold2(source.ref(), result.ref(), &window, 0.3, 90, 2, OVRA_DARK_OBJECTS, 1, &error);
  EXPECT_TRUE(SamePixels(result, PlainLocalThreshold<PixelU8>(source, {5, 3, 2, 0.3, 90, true})));
  GW_LocalThreshold(source.ref(), result.ref(), &window, 0.3, 3, OVRA_DARK_OBJECTS, 1, &error);
  EXPECT_TRUE(SamePixels(result, PlainLocalThreshold<PixelU8>(source, {5, 3, 3, 0.3, 0, true})));
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(Outcome(ovraLocalThreshold(result, source, 5, 3, 2, 0.3, 0, 1)),
            kBadLocalThresholdMethod);
  // The name must be that of the exported function, not of the helper that makes the call.
  EXPECT_EQ(FailedFunction(), "ovraLocalThreshold");
}

}  // namespace
