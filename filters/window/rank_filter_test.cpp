/*
 * Compares the rank and low-pass filters with plain calculations on the pixels of single windows,
 * over random images of the grey types. Further tests check that masked medians are the same on
 * one core and on three, and that a refused call leaves its image as it was. The expected values
 * read the source's border, so they are worked out after the filter has filled it.
 */
#include <cmath>

#include "ovra/filters.h"
#include "testing/checks.h"

namespace {

// Of a source whose border is filled.
template <class P>
std::vector<ValueOf<P>> WindowAt(const TestImage& source, int x, int y, int width, int height) {
  // An even window reaches further right and down: a width of 4 takes one pixel to the left and
  // two to the right.
  const auto window =
      PixelsOf<P>(source).part(x - (width - 1) / 2, y - (height - 1) / 2, width, height);
  std::vector<ValueOf<P>> pixels;
  for (int i = 0; i < width * height; ++i) pixels.push_back(window(i % width, i / width));
  return pixels;
}

// The cases reach the different methods and their limits. Ranks -1 and 99 lie outside their
// windows, 6 x 6 is the largest network for bytes, and areas 255 and 256 lie on both sides of the
// byte counter's limit.
TEST(RankFilter, EqualsSortingEachWindow) {
  const struct {
    int width, height, rank, imageWidth = 35, imageHeight = 34;
  } cases[] = {{3, 3, 4},           {5, 5, 12, 2100, 2},  {5, 5, 12, 1, 1},
               {4, 3, -1},          {2, 5, 99},           {1, 1, 0},
               {3, 3, 2},           {4, 1, 2, 140, 3},    {1, 6, 3, 1, 40},
               {15, 17, 253, 9, 3}, {16, 16, 100, 34, 5}, {6, 6, 9, 600, 3}};
  ForEachGreyType([&]<class P>(P) {
    for (const auto c : cases) {
      const TestImage source = WithBorder(RandomImage<P>(c.imageWidth, c.imageHeight), 8),
                      result(P::kType);
      ASSERT_TRUE(ovraNthOrderFilter(result, source, c.width, c.height, c.rank, nullptr));
      const TestImage expected = GeneratedImage<P>(c.imageWidth, c.imageHeight, [&](int x, int y) {
        auto pixels = WindowAt<P>(source, x, y, c.width, c.height);
        const auto nth = pixels.begin() + std::clamp(c.rank, 0, c.width * c.height - 1);
        return std::ranges::nth_element(pixels, nth), *nth;
      });
      EXPECT_TRUE(SamePixels(result, expected)) << c.width << " x " << c.height << ", " << c.rank;
    }
  });
}

TEST(RankFilterThreads, MaskedMediansDoNotDependOnTheCores) {
  const TestImage source = WithBorder(RandomImage<PixelU16>(150, 100), 4), one = source,
                  many = source;
  // The mask is smaller than the image and is zero where x + y is a multiple of 3, as at the pixel
  // (1, 2) checked below.
  const TestImage mask = GeneratedImage<PixelU8>(140, 99, [](int x, int y) { return (x + y) % 3; });
  for (const auto& [cores, image] : {std::pair{1, one.get()}, {3, many.get()}}) {
    const ScopedCores scope(cores);
    ASSERT_TRUE(ovraMedianFilter(image, image, 9, 9, mask));
  }
  EXPECT_TRUE(SamePixels(many, one));
  EXPECT_EQ(one.at<PixelU16>(1, 2), source.at<PixelU16>(1, 2));
}

TEST(RankFilter, RefusesNaNAndKeepsTheImage) {
  const TestImage image = WithBorder(ImageOf<PixelFloat32>({{1, NAN, 3}})), before = image;
  // The NaN is the middle of three pixels. The huge window after it fails on the border, which is
  // looked at before the pixels.
  EXPECT_EQ(Outcome(ovraMedianFilter(image, image, 3, 1, nullptr)), kPixelNotANumber);
  EXPECT_EQ(Outcome(ovraMedianFilter(image, image, INT32_MAX, INT32_MAX, nullptr)),
            kBorderTooSmall);
  EXPECT_TRUE(SamePixels(image, before));
}

TEST(LowPass, ReplacesWhatIsFarFromTheMeanOfItsNeighbours) {
  ForEachGreyType([]<class P, class T = ValueOf<P>>(P) {
    const TestImage source = WithBorder(RandomImage<P>(40, 7)), result(P::kType);
    for (const float tolerance : {0.f, -40.f, 500.f}) {
      ASSERT_TRUE(ovraLowPass(result, source, 4, 3, tolerance, nullptr));
      const TestImage expected = GeneratedImage<P>(40, 7, [&](int x, int y) {
        const auto pixels = WindowAt<P>(source, x, y, 4, 3);
        decltype(T() + 0) sum = 0;
        // In a window of 4 x 3 the pixel itself has index 5, and the mean is over the other 11.
        for (int i = 0; i < 12; ++i) sum += i == 5 ? 0 : pixels[i];
        const auto mean = sum / 11;
        // A mean of 50 and a pixel of 60 deviate by -20 percent: kept at tolerance -40, whose sign
        // is dropped, and replaced at 0. A tolerance of 500 counts as 100.
        const float deviation = float((mean - pixels[5]) * 100) / float(mean ? mean : 1);
        return std::abs(deviation) <= std::min(std::abs(tolerance), 100.f) ? pixels[5] : mean;
      });
      EXPECT_TRUE(SamePixels(result, expected)) << tolerance;
    }
  });
}

}  // namespace
