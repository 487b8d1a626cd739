/*
 * Checks extraction and resampling on small drawn images, random images and a computed surface,
 * over several pixel types. Expected results are either written out by hand or computed pixel by
 * pixel from a plain formula and then compared with what ExtractImpl or ResampleImpl produced.
 * Several calls use one image as both source and destination, so each of them overwrites its own
 * input and the order of such calls matters.
 */
#include "platform/services/images/resample.h"

#include <cmath>

#include "testing/checks.h"

namespace {

TEST(Extract, ClipsThinsAndRoundsTheSizeUp) {
  struct Case {
    RectBounds bounds;
    // A step of 0 is expected to act as 1: the second case keeps both rows 1 and 2, while its
    // horizontal step of 3 picks columns 1 and 4.
    int xStep, yStep;
    TestImage expected;
  };
  const Case cases[] = {
      {{-9, -9, 99, 99}, 2, 2, Drawn({"135", "246"})},
      {{1, 1, 5, 3}, 3, 0, Drawn({"71", "36"})},
      {{3, 0, 5, 3}, 1, INT32_MAX, Drawn({"45"})},
      {{4, 0, 2, 3}, 1, 1, TestImage()},
  };
  for (const Case& c : cases) {
    const TestImage source = Drawn({"12345", "67891", "23456"}), result(OVRA_IMAGE_FLOAT, 2, 2);
    // The separate image has to come first, because the second round extracts the source into
    // itself and destroys the pixels.
    for (GRImage_struct* destination : {result.get(), source.get()}) {
      ASSERT_EQ(ExtractImpl(source, destination, c.bounds, c.xStep, c.yStep), kSuccess);
      EXPECT_TRUE(SamePixels(destination, c.expected)) << "case " << &c - cases;
    }
  }
}

TEST(Extract, EveryStepAndPixelSize) {
  ForEachType<PixelU8, PixelI16, PixelFloat32, PixelRGBU64>([]<class P>(P) {
    for (int step = 1; step <= 5; ++step) {
      // The last picked column is the last one of the source: at step 5 that is column 650 of 651.
      // So every step gives 131 columns and 2 rows.
      const TestImage source = RandomImage<P>(130 * step + 1, step + 1), result;
      ASSERT_EQ(ExtractImpl(source, result, {0, 0, 999, 999}, step, step), kSuccess);
      const auto picked = [&](int x, int y) { return source.at<P>(x * step, y * step); };
      EXPECT_TRUE(SamePixels(result, GeneratedImage<P>(131, 2, picked))) << "step " << step;
    }
  });
}

TEST(Resample, ZeroOrderHalvesOnEvenPixelsAndRepeats) {
  const TestImage image = Drawn({"12345"});
  ASSERT_EQ(ResampleImpl(image, image, nullptr, 3, 1, kResampleZeroOrder), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({"135"})));
  // Starts from the three pixels that the call before left in the image; each now fills two
  // columns and both rows.
  ASSERT_EQ(ResampleImpl(image, image, nullptr, 6, 2, kResampleZeroOrder), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({"113355", "113355"})));
  EXPECT_EQ(ResampleImpl(image, image, nullptr, 6, 2, 4), kBadInterpolation);
  // A negative size counts as an empty result and not as an error.
  ASSERT_EQ(ResampleImpl(image, image, nullptr, 6, -1, kResampleBilinear), kSuccess);
  EXPECT_TRUE(SamePixels(image, TestImage()));
}

TEST(Resample, BilinearAgreesWithThePlainRuleInsideTheBounds) {
  const RectBounds bounds{3, 2, 40, 25};
  ForEachGreyType([&]<class P>(P) {
    const TestImage source = RandomImage<P>(45, 30), result;
    // Neighbours are clamped to the bounds, 37 by 23 pixels, and not to the image. A random pixel
    // read from outside them would show in the result.
    const auto at = [&](double x, double y) -> double {
      return source.at<P>(3 + std::clamp(int(x), 0, 36), 2 + std::clamp(int(y), 0, 22));
    };
    for (const auto& [width, height] : {std::pair{11, 7}, {90, 5}, {1, 61}, {700, 600}}) {
      const TestImage expected = GeneratedImage<P>(width, height, [&](int i, int j) {
        // Pixel centres are mapped onto pixel centres. For width 90 and i = 0 this gives x =
        // -0.294 and left = -1, so both neighbours clamp to column 0 and the edge value is kept.
        const double x = (i + 0.5) * 37 / width - 0.5, left = std::floor(x);
        const double y = (j + 0.5) * 23 / height - 0.5, top = std::floor(y);
        const double value =
            std::lerp(std::lerp(at(left, top), at(left + 1, top), x - left),
                      std::lerp(at(left, top + 1), at(left + 1, top + 1), x - left), y - top);
        return std::is_integral_v<ValueOf<P>> ? std::round(value) : value;
      });
      ASSERT_EQ(ResampleImpl(source, result, &bounds, width, height, kResampleBilinear), kSuccess);
      // Single precision may round a near tie the other way.
      EXPECT_TRUE(NearPixels(result, expected, std::is_integral_v<ValueOf<P>> ? 1 : 1e-3));
    }
  });
}

TEST(Resample, HalfTheSizeIsTheRoundedMeanOfFourPixels) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    const TestImage source = RandomImage<P>(74, 46), result;
    const TestImage expected = GeneratedImage<P>(37, 23, [&](int x, int y) {
      const auto at = [&](int dx, int dy) { return source.at<P>(2 * x + dx, 2 * y + dy); };
      return std::round((at(0, 0) + at(1, 0) + at(0, 1) + at(1, 1)) / 4.0);
    });
    ASSERT_EQ(ResampleImpl(source, result, nullptr, 37, 23, kResampleBilinear), kSuccess);
    EXPECT_TRUE(SamePixels(result, expected));
  });
  // In the left block the first channel is (1 + 2 + 3 + 4) / 4 = 2.5, which becomes 3, and the
  // third is 34 / 4 = 8.5, which becomes 9.
  const TestImage colours = ImageOf<PixelRGB32>(
      {{{1, 0, 9, 0}, {2, 0, 9, 4}, {8, 0, 0, 0}, {}}, {{3, 0, 9, 0}, {4, 0, 7, 1}, {}, {}}});
  const TestImage result;
  ASSERT_EQ(ResampleImpl(colours, result, nullptr, 2, 1, kResampleBilinear), kSuccess);
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelRGB32>({{{3, 0, 9, 1}, {2, 0, 0, 0}}})));
}

TEST(Resample, HigherOrdersReproduceAParabola) {
  const auto surface = [](double x, double y) { return x * x - 2 * y * y + x * y; };
  const TestImage source = GeneratedImage<PixelFloat32>(20, 20, surface), result;
  for (const uint32_t method : {kResampleQuadratic, kResampleCubicSpline}) {
    for (const int size : {13, 47}) {
      ASSERT_EQ(ResampleImpl(source, result, nullptr, size, size, method), kSuccess);
      const auto old = [&](int i) { return (i + 0.5) * 20 / size - 0.5; };
      // Leaves out a fifth at each end, where the surface does not go on beyond the image for the
      // interpolation to use.
      for (int i = size / 5; i < size - size / 5; ++i) {
        EXPECT_NEAR(result.at<PixelFloat32>(i, size / 3), surface(old(i), old(size / 3)), 1e-3);
      }
    }
  }
}

TEST(Resample, ChannelsAreRoundedAndLimitedEachAlone) {
  const TestImage image = ImageOf<PixelRGB32>({{{0, 255, 9, 0}, {255, 0, 9, 3}}});
  // The second pixel takes 52 / 255 = 0.204 of the right one, so its last channel is 3 * 0.204 =
  // 0.61, rounded to 1. The first two channels mirror each other and the constant third stays 9.
  ASSERT_EQ(ResampleImpl(image, image, nullptr, 4, 1, kResampleCubicSpline), kSuccess);
  EXPECT_TRUE(SamePixels(
      image,
      ImageOf<PixelRGB32>({{{0, 255, 9, 0}, {52, 203, 9, 1}, {203, 52, 9, 2}, {255, 0, 9, 3}}})));
}

}  // namespace
