/*
 * Checks the convolution against a direct double-precision sum over each window, for the whole
 * catalogue and for kernels chosen to reach the different ways of computing. Further tests fix the
 * borders, masks, work in place and error codes with tiny drawn images. The last two pin down the
 * numbering and turning of the gradients and the reading of kernels from text.
 */
#include "filters/window/convolution.h"

#include <cmath>

#include "testing/checks.h"
#include "testing/plain_filters.h"

namespace {

using Weights = std::vector<float>;

// Of a source whose border is filled.
template <class P>
TestImage Plainly(const TestImage& source, const ConvolutionKernel& kernel, double divisor,
                  bool nearest = false) {
  return GeneratedImage<P>(source->width, source->height, [&](int x, int y) {
    // An even side leans right or down: with 2 columns the window starts at the pixel itself, with
    // 4 rows one row above it. Near the edges these coordinates fall into the border.
    const int left = x - (kernel.columns - 1) / 2, top = y - (kernel.rows - 1) / 2;
    double sum = 0;
    for (int i = 0; i < kernel.columns * kernel.rows; ++i) {
      const double pixel = PixelsOf<P>(source)(left + i % kernel.columns, top + i / kernel.columns);
      sum += pixel * kernel.weights[i];
    }
    // In the default mode nearbyint takes halves to the even neighbour; otherwise Saturate drops
    // the fraction.
    return Saturate<ValueOf<P>>(nearest ? std::nearbyint(sum / divisor) : sum / divisor);
  });
}

TEST(Convolution, TheWholeCatalogueGivesTruncatedSums) {
  const TestImage source = WithBorder(RandomImage<PixelU8>(37, 9), 3), result;
  int count = 0;
  // The digits encode the lookup: 1331 is family 1, size 3, number 31. Codes without an entry
  // throw before the count, and StatusOf swallows that.
  for (int code = 0; code < 6000; ++code) {
    (void)StatusOf([&] {
      const auto& entry = LookupPredefinedKernel(code / 1000, code / 100 % 10, code % 100);
      ++count;
      // The divisor of 0 makes the convolution add up the weights itself, while the expected image
      // uses the stored divisor, so the two must agree.
      EXPECT_EQ(ConvolveImpl(source, nullptr, result, entry.kernel(), 0, {}, 1), kSuccess);
      EXPECT_TRUE(SamePixels(result, Plainly<PixelU8>(source, entry.kernel(), entry.divisor)));
    });
  }
  // Without this, a lookup that always threw would pass.
  EXPECT_EQ(count, 88);
}

TEST(Convolution, EveryKindOfKernelInEveryType) {
  // 120 weights of -3 and a centre of 400 sum to 40, the divisor used below. At 121 weights the
  // kernel is large enough for box sums, whereas the flat 7 x 7 one is not.
  Weights peaked(11 * 11, -3);
  peaked[60] = 400;
  const struct {
    const char* name;
    ConvolutionKernel kernel;
    float divisor;
    // Set for whole weights with a whole divisor that are not flat; the other cases truncate even
    // when rounding is 0.
    bool roundsToNearest = false;
  } cases[] = {{"whole", {3, 1, {1, 2, 1}}, 4, true},
               {"even", {2, 4, {1, 2, 3, 4, -5, 6, 7, 8}}, -16, true},
               {"beyond 15 bits", {3, 1, {-60, 128, 60}}, 128, true},
               {"beyond 32 bits", {3, 1, {1 << 20, 1 << 21, 1 << 20}}, 1 << 22, true},
               {"fractional weight", {1, 3, {0.5, 1, 0.5}}, 2},
               {"fractional divisor", {3, 1, {1, 0, -1}}, 0.5},
               {"flat", {7, 7, Weights(49, 1)}, 49},
               {"large, flat but for the centre", {11, 11, peaked}, 40}};
  ForEachGreyType([&]<class P>(P) {
    const TestImage source = WithBorder(RandomImage<P>(70, 5), 5), result(P::kType);
    for (const auto& [name, kernel, divisor, roundsToNearest] : cases) {
      for (const uint32_t rounding : {0, 1}) {
        ASSERT_EQ(ConvolveImpl(source, nullptr, result, kernel, divisor, {}, rounding), kSuccess);
        // PixelU16 is absent because it truncates in either mode.
        const bool nearest =
            roundsToNearest && rounding == 0 && IsOneOf<PixelU8, PixelI16>(P::kType);
        const double tolerance = IsInteger(P::kType) ? 0 : 0.02;  // sums in single precision
        EXPECT_TRUE(NearPixels(result, Plainly<P>(source, kernel, divisor, nearest), tolerance))
            << name << ", rounding " << rounding;
      }
    }
  });
}

TEST(Convolution, BordersMasksAndWorkInPlace) {
  // The only weight lies two columns left of the centre, so each result shows which pixel was read
  // there.
  const ConvolutionKernel twoToTheLeft{5, 1, {1, 0, 0, 0, 0}};
  const TestImage source = WithBorder(Drawn({"12345"}));
  // The first two digits come from the border: the mirror puts 2 1 before the image, the copy 1 1.
  for (const auto& [method, row] : {std::pair{BorderMethod::kMirror, "21123"},
                                    {BorderMethod::kCopy, "11123"},
                                    {BorderMethod::kClear, "..123"}}) {
    const TestImage image = source;
    // Source and destination are the same, so a pixel written too early would spoil the one two
    // columns on. The tiny divisor counts as 1.
    ASSERT_EQ(ConvolveImpl(image, nullptr, image, twoToTheLeft, 1e-9f, method, 0), kSuccess);
    EXPECT_TRUE(SamePixels(image, Drawn({row})));
  }
  const TestImage mask = Drawn({"#.#"});
  ASSERT_EQ(SetOffset(mask, 1, 0), kSuccess);
  // The mask, shifted by one, selects pixels 1 and 3, which become 1 from the border and 2 from
  // pixel 1. The others keep the source's 1, 3 and 5, though the mask is also the destination.
  ASSERT_EQ(ConvolveImpl(source, mask, mask, twoToTheLeft, 0, {}, 0), kSuccess);
  EXPECT_TRUE(SamePixels(mask, Drawn({"11325"})));

  EXPECT_EQ(ConvolveImpl(source, nullptr, mask, {1, 2, {5, 5}}, 1, {}, 0), kSuccess);
  EXPECT_TRUE(SamePixels(mask, source)) << "fewer than three weights";
  EXPECT_EQ(ConvolveImpl(source, nullptr, mask, {3, 1, Weights(3, NAN)}, 0, {}, 0), kSuccess);
  // Six columns need a border of 3, one more than the five-column kernel above.
  EXPECT_EQ(ConvolveImpl(source, nullptr, mask, {6, 1, Weights(6)}, 0, {}, 0), kBorderTooSmall);
  EXPECT_EQ(ConvolveImpl(source, nullptr, mask, twoToTheLeft, 0, {}, 2), kBadRoundingMode);
  // An empty kernel would merely copy, yet the border method is still checked.
  EXPECT_EQ(ConvolveImpl(source, nullptr, mask, {}, 0, BorderMethod{3}, 0), kBadBorderMethod);
}

TEST(ConvolutionKernel, GradientsTurnCounterClockwise) {
  const auto weights = [](int n) { return LookupPredefinedKernel(1, 3, n).kernel().weights; };
  EXPECT_EQ(weights(4), (Weights{1, 1, 1, 0, 0, 0, -1, -1, -1}));
  // Sixteen kernels from the first pair of bases come first, so 21 is number 5 of the second pair:
  // one turn, with 1 more in the centre.
  EXPECT_EQ(weights(21), (Weights{1, 2, 1, 0, 1, 0, -1, -2, -1}));
  EXPECT_EQ(weights(31), (Weights{-2, -1, 0, -1, 1, 1, 0, 1, 2}));
  EXPECT_EQ(LookupPredefinedKernel(kGaussianKernels, 7, 0).divisor, 140);
}

TEST(ConvolutionKernel, IsReadFromText) {
  // The cases cover empty text, exponents, mixed separators, an empty value, a word that is no
  // number, a blank line, and a carriage return after a blank, which adds a 0.
  for (const auto& [text, rows, weights] : {std::tuple{"", 0, Weights{}},
                                            {"1 2.5\n-4  5e1\n", 2, {1, 2.5, -4, 50}},
                                            {"1\t2;3,4\r\n5", 2, {1, 2, 3, 4, 5, 0, 0, 0}},
                                            {"1 , 2", 1, {1, 0, 2}},
                                            {"abc 2\n\n3", 3, {0, 2, 0, 0, 3, 0}},
                                            {"1 \r\n7 8", 2, {1, 0, 7, 8}}}) {
    const ConvolutionKernel kernel = ParseKernelText(text);
    EXPECT_EQ(kernel.rows, rows) << text;
    EXPECT_EQ(kernel.weights, weights) << text;
  }
}

}  // namespace
