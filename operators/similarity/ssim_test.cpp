/*
 * Checks both SSIM engines against slow reference versions that rate each window from scratch.
 * Rate() runs an engine, RatePlainly() slides a reference rule over the same images, and
 * ExpectAlike() compares map, score and components. Further tests cover large sums, identical
 * images, a map that is also an input, refused arguments, the exported functions and the number of
 * cores.
 */
#include "operators/similarity/ssim.h"

#include <cmath>
#include <numeric>

#include "gw/similarity.h"
#include "testing/checks.h"

namespace {

using Engine = decltype(&NormalSSIMImpl);
using Bytes = Plane<const uint8_t>;

struct Rating {
  TestImage map;
  double score = 0;
  SSIMComponents components{};
};

// Starts from an empty map, so the engine has to give it its type and size.
Rating Rate(Engine engine, const TestImage& a, const TestImage& b, int size) {
  Rating rating;
  EXPECT_EQ(engine(a, b, rating.map, size, rating.score, rating.components), kSuccess);
  return rating;
}

// The default tolerance allows for another order of addition.
void ExpectAlike(const Rating& actual, const Rating& expected, double tolerance = 1e-13) {
  EXPECT_TRUE(SamePixels(actual.map, expected.map));
  EXPECT_NEAR(actual.score, expected.score, tolerance);
  EXPECT_NEAR(actual.components.luminance, expected.components.luminance, tolerance);
  EXPECT_NEAR(actual.components.contrastStructure, expected.components.contrastStructure,
              tolerance);
}

// The plain rules rate the n x n window whose upper left corner is (left, top).
SSIMComponents GaussianWindow(Bytes a, Bytes b, int left, int top, int n) {
  std::vector<double> weights;
  // Gives n weights for odd n only: n = 5 runs from -2 to 2, with 1 in the middle and about 0.80
  // beside it, while n = 4 would give five.
  for (int i = -n / 2; i <= n / 2; ++i) weights.push_back(std::exp(-i * i / 4.5));
  const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
  const auto smooth = [&](auto valueAt) {
    double mean = 0;
    for (int i = 0; i < n; ++i) mean += valueAt(i) * (weights[i] / sum);
    // The map must match exactly and the score to 1e-13, so the places where the reference rounds
    // to float matter: once after each row and once after the column of row results.
    return float(mean);
  };
  // With one image this is the weighted mean of its pixels, with two that of their products. A
  // variance is then the mean square minus the squared mean.
  const auto mean = [&](Bytes first, const Bytes* second = nullptr) {
    return smooth([&](int y) {
      return smooth([&](int x) {
        return first(left + x, top + y) * (second ? (*second)(left + x, top + y) : 1);
      });
    });
  };
  const float meanA = mean(a), meanB = mean(b);
  const double varianceA = mean(a, &a) - meanA * meanA, varianceB = mean(b, &b) - meanB * meanB;
  // The variances and the covariance are formed from float operands; p and q widen the means, so
  // that the luminance is worked out in double.
  const double covariance = mean(a, &b) - meanA * meanB, p = meanA, q = meanB;
  return {(2 * p * q + 6.5025) / (p * p + q * q + 6.5025),
          (2 * covariance + 58.5225) / (varianceA + varianceB + 58.5225)};
}

// Compares a pixel with its two upper diagonal neighbours, hence 0 in the top row and the outer
// columns, which lack one. A pixel of 100 below 180 on the left and 40 on the right has
// differences of 80 and 60, which give 80 + 60 / 4 = 95. Two differences of 255 would give 318 and
// are cut to 255.
int Gradient(Bytes image, int x, int y) {
  if (y == 0 || x == 0 || x == image.width - 1) return 0;
  const int rising = std::abs(image(x, y) - image(x + 1, y - 1));
  const int falling = std::abs(image(x, y) - image(x - 1, y - 1));
  return std::min(255, std::max(rising, falling) + std::min(rising, falling) / 4);
}

SSIMComponents BoxWindow(Bytes a, Bytes b, int left, int top, int n) {
  double sumA = 0, sumB = 0, squares = 0, product = 0;
  for (int y = top; y < top + n; ++y) {
    for (int x = left; x < left + n; ++x) {
      const int p = Gradient(a, x, y), q = Gradient(b, x, y);
      sumA += a(x, y), sumB += b(x, y), squares += p * p + q * q, product += p * q;
    }
  }
  // The rule uses sums in place of means. Products of two pixel sums are n^4 times those of means,
  // and the gradient sums n^2 times, so the constants grow alike. Having a double among the first
  // two factors keeps n^4 out of int, where n = 400 would overflow.
  const double k1 = n * 6.5025 * n * n * n, k2 = n * 24.5225 * n;
  return {(2 * sumA * sumB + k1) / (sumA * sumA + sumB * sumB + k1),
          (2 * product + k2) / (squares + k2)};
}

Rating RatePlainly(decltype(&BoxWindow) rule, const TestImage& a, const TestImage& b, int n) {
  // Prefilled with 1, which stays wherever no window has its centre.
  Rating rating{GeneratedImage<PixelFloat32>(a->width, a->height, [](int, int) { return 1; })};
  const int columns = a->width - n + 1, rows = a->height - n + 1;
  for (int y = 0; y < rows; ++y) {
    for (int x = 0; x < columns; ++x) {
      const auto [luminance, structure] = rule(PixelsOf<PixelU8>(a), PixelsOf<PixelU8>(b), x, y, n);
      // An even window has its centre left of and above the middle: n = 8 gives offset 3, with
      // three pixels before it and four after.
      rating.map.at<PixelFloat32>(x + (n - 1) / 2, y + (n - 1) / 2) = float(luminance * structure);
      // The score is the mean of the products, which in general is not the product of the two mean
      // components.
      rating.score += luminance * structure / (columns * rows);
      rating.components.luminance += luminance / (columns * rows);
      rating.components.contrastStructure += structure / (columns * rows);
    }
  }
  return rating;
}

struct Shape {
  int width, height, window;
};

void ExpectPlainRule(Engine engine, decltype(&BoxWindow) rule, std::vector<Shape> shapes) {
  for (const auto [width, height, window] : shapes) {
    SCOPED_TRACE(testing::Message() << width << " x " << height << ", window " << window);
    const TestImage a = RandomImage<PixelU8>(width, height);
    const TestImage b = RandomImage<PixelU8>(width, height, 2);
    ThrowIfError(ResizeBorder(b, 70));  // another line width
    ExpectAlike(Rate(engine, a, b, window), RatePlainly(rule, a, b, window));
  }
}

TEST(SSIM, NormalAgreesWithThePlainRule) {
  // Widths are chosen around the strip of 128 windows: 130 with window 3 fills exactly one, 300
  // with window 11 needs two and a part of 34. Where the window equals the image, as in 5 x 5,
  // there is a single one.
  ExpectPlainRule(
      NormalSSIMImpl, GaussianWindow,
      {{1, 1, 1}, {9, 4, 1}, {5, 5, 5}, {130, 6, 3}, {300, 15, 11}, {178, 49, 49}, {64, 63, 61}});
}

TEST(SSIM, FastAgreesWithThePlainRule) {
  ExpectPlainRule(FastSSIMImpl, BoxWindow,
                  {{1, 1, 1},
                   {2, 5, 2},
                   {70, 4, 1},
                   {5, 5, 5},
                   {66, 9, 7},
                   {130, 6, 3},
                   {300, 21, 8},
                   {67, 30, 22},
                   {260, 130, 129}});
}

// Stripes of 0 and 255 give gradients of 255 in both images, so each pixel adds 2 * 255^2 = 130050
// to the sum of squares. A window of 128 reaches 2130739200, just below 2^31, and one of 129 goes
// beyond it.
TEST(SSIM, FastSumsDoNotOverflowInLargeWindows) {
  for (int window : {128, 129, 300, 400}) {
    // With two spare pixels, the window at (1, 1) avoids the top row and the outer columns, where
    // gradients are 0, and so reaches the full sum.
    const int side = window + 2;
    const auto stripes = [&](int period) {
      return GeneratedImage<PixelU8>(side, side, [=](int, int y) { return y % period ? 255 : 0; });
    };
    for (int period : {2, 20}) {  // the steepest gradients, then a bright image
      const TestImage a = stripes(2), b = stripes(period);
      ExpectAlike(Rate(FastSSIMImpl, a, b, window), RatePlainly(BoxWindow, a, b, window));
    }
  }
}

TEST(SSIM, AnImageIsExactlyLikeItself) {
  const TestImage image = RandomImage<PixelU8>(150, 20);
  // Tolerance 0 is fair here: with equal inputs numerator and denominator agree, each window rates
  // exactly 1, and a mean of ones is exact.
  const Rating ones{GeneratedImage<PixelFloat32>(150, 20, [](int, int) { return 1; }), 1, {1, 1}};
  for (Engine engine : {NormalSSIMImpl, FastSSIMImpl})
    ExpectAlike(Rate(engine, image, image, 7), ones, 0);
}

TEST(SSIM, TheMapMayBeEitherImage) {
  const TestImage a = RandomImage<PixelU8>(40, 12), b = RandomImage<PixelU8>(40, 12, 2);
  ThrowIfError(ResizeBorder(a, 3));
  for (Engine engine : {NormalSSIMImpl, FastSSIMImpl}) {
    Rating first{a}, second{b}, both{a};
    EXPECT_EQ(engine(first.map, b, first.map, 5, first.score, first.components), kSuccess);
    // The map starts as the second image but must end with the border of the first, which is why
    // `a` has a border of 3.
    EXPECT_EQ(engine(a, second.map, second.map, 5, second.score, second.components), kSuccess);
    EXPECT_EQ(engine(both.map, both.map, both.map, 5, both.score, both.components), kSuccess);
    ExpectAlike(first, Rate(engine, a, b, 5), 0);
    ExpectAlike(second, first, 0);
    EXPECT_EQ(second.map->border, 3);
    EXPECT_EQ(both.score, 1);
  }
}

TEST(SSIM, RefusalsChangeNothing) {
  const TestImage image(OVRA_IMAGE_U8, 6, 5), tall(OVRA_IMAGE_U8, 5, 9), wide(OVRA_IMAGE_I16, 9, 5);
  const TestImage empty;
  struct Case {
    Engine engine;
    const TestImage &a, &b;
    int window;
    Status code;
  };
  // Some cases break two rules and so fix the order of the checks: window 6 is even but too large
  // for the image, which is reported first. For the Gaussian engine 0 counts as even, while -3 is
  // odd and gets as far as the check for a positive size.
  for (const Case& c : {Case{NormalSSIMImpl, image, wide, 3, kTypeNotSupported},
                        Case{FastSSIMImpl, wide, image, 3, kTypeNotSupported},
                        Case{FastSSIMImpl, image, tall, 7, kSizesDiffer},
                        Case{NormalSSIMImpl, image, image, 6, kNoPixels},
                        Case{FastSSIMImpl, tall, tall, 6, kNoPixels},
                        Case{FastSSIMImpl, empty, empty, 1, kNoPixels},
                        Case{NormalSSIMImpl, image, image, 4, kWindowSizeNotOdd},
                        Case{NormalSSIMImpl, image, image, 0, kWindowSizeNotOdd},
                        Case{NormalSSIMImpl, image, image, -3, kBadWindowSize},
                        Case{FastSSIMImpl, image, image, 0, kBadWindowSize},
                        Case{FastSSIMImpl, image, image, INT32_MIN, kBadWindowSize}}) {
    // Arbitrary values that a refused call must leave as they are, the map included.
    Rating rating{image, 7, {8, 9}};
    EXPECT_EQ(c.engine(c.a, c.b, rating.map, c.window, rating.score, rating.components), c.code);
    ExpectAlike(rating, {image, 7, {8, 9}}, 0);
  }
}

// Each tuple joins an engine with its two exported functions, which must give the engine's results
// to the last bit.
TEST(SSIM, OnlyTheEnvironmentMayLeaveOutTheMap) {
  const TestImage a = RandomImage<PixelU8>(20, 9), b = RandomImage<PixelU8>(20, 9, 2);
  for (const auto& [engine, c, gw] : {std::tuple{&NormalSSIMImpl, &ovraNormalSSIM, &GW_NormalSSIM},
                                      std::tuple{&FastSSIMImpl, &ovraFastSSIM, &GW_FastSSIM}}) {
    const Rating expected = Rate(engine, a, b, 3);
    Rating fromC, fromHost;
    EXPECT_EQ(Outcome(c(a, b, nullptr, 3, &fromC.score, &fromC.components)), kNotAnImage);
    EXPECT_EQ(Outcome(c(a, b, fromC.map, 3, &fromC.score, nullptr)), kNullPointer);
    EXPECT_EQ(Outcome(c(a, b, fromC.map, 3, &fromC.score, &fromC.components)), kSuccess);
    ExpectAlike(fromC, expected, 0);

    HostError error;
    // An empty image stands for a map that is left out; the score must not change because of it.
    GW_GRImage_struct none{};
    gw(a.ref(), b.ref(), &none, 3, &fromHost.score, &fromHost.components, &error);
    EXPECT_EQ(fromHost.score, expected.score);
    EXPECT_EQ(a->type, OVRA_IMAGE_U8);
    gw(a.ref(), b.ref(), fromHost.map.ref(), 3, &fromHost.score, &fromHost.components, &error);
    EXPECT_EQ(error.Take(), kSuccess);
    ExpectAlike(fromHost, expected, 0);
  }
}

TEST(SSIMThreads, ResultsDoNotDependOnTheCores) {
  const TestImage a = RandomImage<PixelU8>(300, 201), b = RandomImage<PixelU8>(300, 201, 2);
  for (Engine engine : {NormalSSIMImpl, FastSSIMImpl}) {
    const Rating onAll = Rate(engine, a, b, 11);
    // Limits the cores only after `onAll` has been rated. Tolerance 0 demands that sums are added
    // in the same order however the rows are divided.
    const ScopedCores one(1);
    ExpectAlike(Rate(engine, a, b, 11), onAll, 0);
  }
}

}  // namespace
