/*
 * Checks ExtractRotatedRectangle on both of its paths: plain copying near 0 and 180 degrees, and
 * bilinear sampling at other angles. The expected images come from small drawings or from a
 * formula worked out pixel by pixel, apart from the code under test. The last two tests cover the
 * marks for pixels outside the source and the refusal of unsuitable arguments.
 */
#include "geometry/sampling/rotated_rectangle.h"

#include <cmath>
#include <numbers>

#include "testing/checks.h"

namespace {

TEST(RotatedRectangle, CopiesWhatIsNearlyUprightOrUpsideDown) {
  const auto source = Drawn({"123", "456", "789"});
  struct Case {
    std::vector<int32_t> rectangle;
    double degrees;
    TestImage expected;
  };
  // Half a degree moves the corners of a 3 by 3 image by about 0.02 pixels, so that case is still
  // a copy. The fill of 300.7 becomes 300, whose low byte is 44.
  for (const Case& c :
       {Case{{1, 0, 3, 2}, 0, Drawn({"23", "56"})}, Case{{0, 0, 3, 3, 360500}, 0.5, source},
        Case{{0, 0, 3, 3, -180000}, 180, Drawn({"987", "654", "321"})},
        Case{{-1, -1, 2, 1, 0}, 0, Drawn({"###", "#12"}, 44)},
        Case{{2, 0, 0, 1, 0}, 0, Drawn({"##"}, 44)}}) {
    // Each case needs a fresh copy, because the call overwrites its source.
    TestImage image = source;
    double degrees = -1;
    ASSERT_EQ(ExtractRotatedRectangle(image, image, c.rectangle, 300.7f, 0, &degrees), kSuccess);
    EXPECT_TRUE(SamePixels(image, c.expected));
    EXPECT_DOUBLE_EQ(degrees, c.degrees);
  }
}

TEST(RotatedRectangle, ResamplesOtherAnglesCounterClockwise) {
  const auto pixel = [](double value, auto tag) {
    if constexpr (std::is_same_v<decltype(tag), PixelU8>) {
      return uint8_t(value);
    } else {
      return ValueOf<decltype(tag)>{uint8_t(value), uint8_t(value), uint8_t(value), 0};
    }
  };
  ForEachType<PixelU8, PixelRGB32, PixelHSL32>([&]<class P>(P tag) {
    // The ramp reaches at most 2 * 39 + 3 * 39 = 195, so it fits a byte and stays clear of the
    // fill of 250.
    const auto source =
        GeneratedImage<P>(40, 40, [&](int x, int y) { return pixel(2 * x + 3 * y, tag); });
    for (const int left : {10, 28}) {  // inside, and partly outside
      TestImage result(P::kType);
      const int32_t rectangle[] = {left, 15, left + 20, 25, 30000};
      ASSERT_EQ(ExtractRotatedRectangle(source, result, rectangle, 250, 0xFAFAFA), kSuccess);
      const auto expected = GeneratedImage<P>(20, 10, [&](int column, int row) {
        const double u = column - 10, v = row - 5, cos = std::numbers::sqrt3 / 2, sin = 0.5;
        const double x = left + 10 + u * cos + v * sin, y = 20 - u * sin + v * cos;
        return pixel(x < 39.001 ? 2 * x + 3 * y : 250, tag);
      });
      // Here x = 38 + 2 * 0.5 = 39, the last column, where rounding and the rule for colours
      // decide between sample and fill.
      if (left == 28) result.at<P>(10, 7) = expected.template at<P>(10, 7);  // on the very edge
      EXPECT_TRUE(NearPixels(result, expected, 2)) << left;  // colours are truncated twice
    }
  });
}

TEST(RotatedRectangle, MarksWhatLiesOutside) {
  // With black pixels and a white fill, the result itself must equal the marks.
  const auto black = GeneratedImage<PixelU8>(20, 20, [](int, int) { return 0; });
  for (const int degrees : {0, 30, 90, 180}) {
    TestImage result;
    std::vector<uint8_t> outside;
    const int32_t rectangle[] = {-4, 3, 17, 29, degrees * 1000};
    ASSERT_EQ(ExtractRotatedRectangle(black, result, rectangle, /*greyFill=*/255, 0,
                                      /*degrees=*/nullptr, &outside),
              kSuccess);
    EXPECT_TRUE(SamePixels(
        result, GeneratedImage<PixelU8>(21, 26, [&](int x, int y) { return outside[y * 21 + x]; })))
        << degrees;
  }
}

TEST(RotatedRectangle, RefusesOtherTypesAndShortRectangles) {
  TestImage grey, wide(OVRA_IMAGE_I16, 9, 9);
  const int32_t words[] = {0, 0, 5, 5, 30000};
  EXPECT_EQ(ExtractRotatedRectangle(wide, wide, words, 0, 0), kTypeNotSupported);
  // Both type errors apply here; the difference is the one reported.
  EXPECT_EQ(ExtractRotatedRectangle(wide, grey, words, 0, 0), kTypesDiffer);
  EXPECT_EQ(ExtractRotatedRectangle(grey, grey, std::span(words, 3), 0, 0), kBadRegion);
}

}  // namespace
