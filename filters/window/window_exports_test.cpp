/*
 * Calls the exported filters on images small enough to work out by hand, to show that arguments
 * reach the implementations in the right order and with the right meaning. Host calls share one
 * error structure, which is read once after several of them. Some calls write into their own
 * input, so the order of the steps matters.
 */
#include "gw/filters.h"
#include "ovra/borders.h"
#include "ovra/filters.h"
#include "platform/kernels/correlate.h"
#include "private/filters.h"
#include "testing/checks.h"

namespace {

TEST(ConvolutionExports, PassRowsColumnsRoundingAndBorder) {
  const TestImage source = WithBorder(Drawn({"147", "258"})), result;
  const float kernel[] = {1, 0, 1, 9, 9, 9, 9, 9};  // of 2 x 4 count 1 x 3
  // With divisor 0 the sum is divided by the weights' total, 2. In the row 1 4 7 the border
  // repeats the end pixels, giving 2.5, 4 and 5.5: truncated 2 4 5, and with halves rounded to
  // even 2 4 6.
  const TestImage truncated = Drawn({"245", "356"}), rounded = Drawn({"246", "456"});
  ASSERT_TRUE(ovraConvolve(result, source, kernel, 2, 4, 0, nullptr));
  EXPECT_TRUE(SamePixels(result, truncated));
  ASSERT_TRUE(ovraConvolve2(result, source, kernel, 2, 4, 0, nullptr, 0));
  EXPECT_TRUE(SamePixels(result, rounded));
  // Border method 2 counts zeros outside the image, so both ends of 1 4 7 become 4 / 2 = 2.
  ASSERT_TRUE(Priv_Convolve(result, source, kernel, 2, 4, 0, /*borderMethod=*/2, nullptr));
  EXPECT_TRUE(SamePixels(result, Drawn({"242", "252"})));
  EXPECT_EQ(Outcome(ovraConvolve(result, source, nullptr, 3, 3, 0, nullptr)), kNullPointer);
  EXPECT_EQ(FailedFunction(), "ovraConvolve");

  HostError error;
  const HostArray2D<float> table;
  // The second line of the text is shorter than the first, and the result is still that of the
  // weights 1 0 1.
  GW_BuildKernel("1 0 1 9\n9", table, &error);
  GW_Convolute(source.ref(), nullptr, result.ref(), table, 0, &error);
  EXPECT_TRUE(SamePixels(result, truncated));
  // An empty destination sends the result into `source`, so this call has to be the last to use
  // it.
  GW_GRImage_struct inPlace{};
  GW_Convolute2(source.ref(), nullptr, &inPlace, table, 0, &error, 0);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(source, rounded));
}

TEST(KernelExports, CountFamiliesDifferently) {
  // Family 0 is valid here and 4 is not, while GW_GetKernel below takes 4.
  EXPECT_EQ(ovraGetKernel(0, 3, 16)[3], -2);
  EXPECT_EQ(Outcome(ovraGetKernel(4, 3, 0)), kUnknownKernel);
  HostError error;
  const HostArray2D<float> table;
  int32_t code = 0;
  float divisor = 0;
  GW_GetKernel(4, 5, 0, &code, &divisor, table, &error);
  EXPECT_EQ(std::tuple(code, divisor, table.rows()), std::tuple(4500, 100, 5));
  // The code now outweighs the arguments 4, 5, 0 and brings a kernel of 3 x 3.
  GW_GetKernel(4, 5, 0, &(code = 2301), &divisor, table, &error);
  EXPECT_EQ(table.cells(), (std::vector<float>{0, -1, 0, -1, 5, -1, 0, -1, 0}));
}

TEST(WindowExports, PassTheirOptions) {
  const TestImage source = WithBorder(Drawn({"11916"})), result;
  HostError error;
  const GW_NthOrderWindow largest{3, 1, 2};
  GW_NthOrder(source.ref(), nullptr, result.ref(), &largest, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"19996"})));
  // The 9 has neighbours of mean 1 and deviates by 800 percent, so it is replaced. The 1 before
  // it, with a mean of 5, deviates by 80 and stays.
  const GW_LowPassWindow lenient{3, 1, 100};
  GW_LowPass(source.ref(), nullptr, result.ref(), &lenient, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"11116"})));
  // The steps of 8 on both sides of the 9 show although the threshold is 8.7; the step of 5 at the
  // end does not.
  GW_EdgeDetection(source.ref(), nullptr, result.ref(), OVRA_EDGE_DIFFERENCE, 8.7f, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"..88."})));
  Priv_EdgeDetection(source.ref(), nullptr, result.ref(), 1001, 6, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({".8..."})));
  Priv_GW_CircularListUnitTest(&error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(Outcome(Ord_75(result, source, OVRA_EDGE_SOBEL, nullptr, nullptr)),
            kBadEdgeFilterMethod);
  // A shift by 4 turns 48 into 3, and 9000 into 562, which is limited to 255.
  ASSERT_TRUE(Priv_Shift16To8(result, ImageOf<PixelU16>({{48, 9000}}), 4));
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelU8>({{3, 255}})));
}

TEST(Correlation, ScoresTheRectangleWithZerosBeyondTheImage) {
  const TestImage source = Drawn({"4348", "4348"}), pattern = Drawn({"34"}), result;
  HostError error;
  GW_Correlate(source.ref(), pattern.ref(), result.ref(), HostArray<int32_t>{0, 1}, &error);
  // The pattern 3 4 is laid over a pixel and the one to its left. At the first pixel that is 0 4:
  // 16 / (5 x 4) = 0.8, and 0.8 x 255 = 204. The pair 3 4 itself scores 255.
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelU8>({{0, 0, 0, 0}, {204, 244, 255, 250}})));
  // The result replaces the pattern, and the rectangle keeps the first row from the third pixel
  // on.
  ASSERT_TRUE(ovraCorrelate(pattern, source, pattern, {0, 2, 1, INT32_MAX}));
  EXPECT_TRUE(SamePixels(pattern, ImageOf<PixelU8>({{0, 0, 255, 250}, {0, 0, 0, 0}})));
}

// Large ones are summed in another way. The first image takes two pieces of it each way, and the
// second is lower than the pattern.
TEST(Correlation, ScoresLargePatternsLikeSmallOnes) {
  const TestImage pattern = RandomImage<PixelU8>(33, 90, /*seed=*/2);
  for (const auto& [width, height] : {std::pair{300, 450}, {200, 60}}) {
    const TestImage source = WithBorder(RandomImage<PixelU8>(width, height), 50), result;
    const TestImage expected = source;
    // The direct calculation reads beyond the image, so the border must hold the zeros that the
    // export assumes there.
    ASSERT_TRUE(ovraFillBorder(source, OVRA_BORDER_CLEAR));
    Correlate(PixelsOf<PixelU8>(source), PixelsOf<PixelU8>(pattern),
              WritablePixelsOf<PixelU8>(expected));
    ASSERT_TRUE(ovraCorrelate(result, source, pattern, {0, 0, INT32_MAX, INT32_MAX}));
    EXPECT_TRUE(SamePixels(result, expected));
  }
}

TEST(Diffusion, MovesPixelsTowardSimilarNeighboursAndHalves) {
  const auto spot = [](int x, int y) { return x == 2 && y == 2 ? -110 : x == 4 ? 30000 : -100; };
  const TestImage source = WithBorder(GeneratedImage<PixelI16>(5, 4, spot), 3),
                  result(OVRA_IMAGE_I16);
  HostError error;
  GW_NonLinearFiler(source.ref(), result.ref(), 0.2, 0, 3, /*halves=*/0, &error);
  // With threshold 0 three passes change nothing.
  EXPECT_TRUE(SamePixels(result, source));
  GW_NonLinearFiler(source.ref(), source.ref(), 0.2, 30, 1, /*halves=*/1, &error);
  // The -110 moves to -103, while its neighbours keep clear of the 30000, which is further away
  // than the threshold of 30. Halving keeps the even columns and rows, so 5 x 4 becomes 3 x 2.
  EXPECT_TRUE(SamePixels(source, ImageOf<PixelI16>({{-100, -100, 30000}, {-100, -103, 30000}})));
  // The source has shrunk to 3 x 2 by now and `result` is still 5 x 4.
  GW_NonLinearFiler(source.ref(), result.ref(), 0.2, 30, 1, /*halves=*/0, &error);
  EXPECT_EQ(error.Take(), kSizesDiffer);
}

}  // namespace
