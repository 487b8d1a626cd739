/*
 * Compares the kernels with a direct sum over all 25 weights in double precision, on random
 * images. The border rule is written out again in Inside, so the expected pixels do not depend on
 * the kernels' own code. Weights passed by the caller are checked against the built-in Gaussian
 * instead.
 */
#include "platform/kernels/halve.h"

#include "testing/checks.h"

namespace {

constexpr int kWeights[] = {1, 4, 6, 4, 1};

// Sums weight x weight x pixel(i, j) for i and j from -2 to 2.
double Weighted(const auto& pixel) {
  double sum = 0;
  for (int i = 0; i < 25; ++i)
    sum += kWeights[i % 5] * kWeights[i / 5] * double(pixel(i % 5 - 2, i / 5 - 2));
  return sum;
}

int Inside(int index, int size) { return std::min(index < 0 ? -1 - index : index, size - 1); }

template <class In, class Out>
void ExpectHalved(double rounding) {
  // The widths 1025 and 1030 give 513 and 515 pixels, so a second strip of 1 or 3 follows the full
  // one of 512, after an odd and an even row end.
  for (const auto& [width, height] : {std::pair(1, 1), {2, 5}, {37, 4}, {1025, 3}, {1030, 2}}) {
    const TestImage in = RandomImage<In>(width, height),
                    out(Out::kType, (width + 1) / 2, (height + 1) / 2);
    HalveRows(PixelsOf<In>(in), WritablePixelsOf<Out>(out), 0, out->height);
    EXPECT_TRUE(SamePixels(
        out, GeneratedImage<Out>(out->width, out->height,
                                 [&](int x, int y) {
                                   return rounding + Weighted([&](int i, int j) {
                                                       return in.at<In>(Inside(2 * x + i, width),
                                                                        Inside(2 * y + j, height));
                                                     }) / 256;
                                 })))
        << width;
  }
}

TEST(Halve, AgreesWithThePlainRule) {
  ExpectHalved<PixelU8, PixelU8>(0.5);
  // No rounding is added for float results: weighted sums of 16-bit pixels and their division by
  // 256 are exact there.
  ExpectHalved<PixelI16, PixelFloat32>(0);
}

TEST(Enlarge, AgreesWithThePlainRule) {
  // 515 leaves a second strip of 3 pixels.
  for (const int width : {1, 37, 515}) {
    const TestImage in = RandomImage<PixelU8>(width, 2), out(OVRA_IMAGE_U8, 2 * width, 4);
    EnlargePixels(PixelsOf<PixelU8>(in), WritablePixelsOf<PixelU8>(out));
    EXPECT_TRUE(SamePixels(
        out, GeneratedImage<PixelU8>(2 * width, 4,
                                     [&](int x, int y) {
                                       return 0.5 + Weighted([&](int i, int j) {
                                                      // The small image is spread over the even positions
                                                      // with zeros between them. The weights that meet
                                                      // pixels add up to 8 in each direction, hence the
                                                      // 64.
                                                      return (x + i) % 2 || (y + j) % 2
                                                                 ? 0
                                                                 : in.at<PixelU8>(
                                                                       Inside((x + i) / 2, width),
                                                                       Inside((y + j) / 2, 2));
                                                    }) / 64;
                                     })))
        << width;
  }
}

TEST(Halve, TakesOtherWeights) {
  // The zeros at the ends change no result but make the taps differ from the built-in ones, so the
  // general path runs.
  constexpr int16_t kPaddedGaussian[] = {0, 2048, 8192, 12288, 8192, 2048, 0};
  for (const int side : {1, 2, 37}) {
    const TestImage in = RandomImage<PixelU8>(side, side + 1);
    const TestImage out(OVRA_IMAGE_U8, (side + 1) / 2, side / 2 + 1), expected = out;
    HalveRows(PixelsOf<PixelU8>(in), WritablePixelsOf<PixelU8>(expected), 0, out->height);
    // The second call starts at row 1 and has to fill its ring from row 2 x 1 - 3 = -1. For side 1
    // its range is empty.
    for (const auto& [begin, end] : {std::pair(0, 1), {1, out->height}})
      HalveRows(PixelsOf<PixelU8>(in), WritablePixelsOf<PixelU8>(out), kPaddedGaussian, begin, end);
    EXPECT_TRUE(SamePixels(out, expected));
  }
}

}  // namespace
