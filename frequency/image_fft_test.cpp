/*
 * Checks the transforms through the exported functions, mainly against a direct sum over all
 * pixels for each frequency. RowSums transforms the rows of a table and transposes it, so two
 * calls make the two-dimensional transform, and ExpectPixels compares the result with an image.
 * The other tests cover what that comparison cannot show: exact integers after a round trip,
 * rounding and clamping, identical bits for different core counts, and which error wins when an
 * image is unsuitable.
 */
#include <bit>
#include <complex>
#include <numbers>

#include "gw/frequency.h"
#include "testing/checks.h"
#include "testing/complex.h"

namespace {

using Complex = std::complex<double>;
using Table = std::vector<std::vector<Complex>>;

// Around the sizes of a band and a strip, and with every kind of factor.
constexpr std::pair<int, int> kSizes[] = {{1, 1},   {2, 1},   {1, 2},   {7, 3},
                                          {8, 14},  {9, 15},  {16, 16}, {17, 41},
                                          {33, 17}, {48, 30}, {67, 5},  {3, 142}};

template <class P>
Table TableOf(const TestImage& image) {
  Table table(image->height);
  for (int y = 0; y < image->height; ++y)
    for (auto pixel : PixelsOf<P>(image).line(y)) table[y].push_back(Widened(pixel));
  return table;
}

// The direct sum over each row, unscaled. The result is transposed.
Table RowSums(const Table& rows, int sign) {
  // Taken from the first row, so a table needs at least one.
  const int n = int(rows[0].size());
  Table sums(n, std::vector<Complex>(rows.size()));
  for (int k = 0; k < n; ++k) {
    for (int j = 0; j < n; ++j) {
      // Whole turns are dropped in integers, which keeps the angle small and the root accurate:
      // for n = 7, j = k = 6 gives 36 % 7 = 1, a seventh of a turn.
      const Complex root = std::polar(1.0, sign * 2 * std::numbers::pi * (j * k % n) / n);
      for (size_t y = 0; y < rows.size(); ++y) sums[k][y] += rows[y][j] * root;
    }
  }
  return sums;
}

// To the precision of a float.
template <class P>
void ExpectPixels(const TestImage& image, const Table& expected, double scale) {
  const Table actual = TableOf<P>(image);
  ASSERT_EQ(actual.size(), expected.size());
  ASSERT_EQ(actual[0].size(), expected[0].size());
  for (int y = 0; y < image->height; ++y) {
    for (int x = 0; x < image->width; ++x) {
      const Complex value = expected[y][x] * scale;
      // The relative part allows for results stored as floats, the absolute part for values near
      // 0, where cancellation leaves an error that does not shrink with the value.
      ASSERT_LE(std::abs(actual[y][x] - value), 1e-7 * std::abs(value) + 1e-7)
          << "(" << x << ", " << y << ") of " << image->width << " x " << image->height;
    }
  }
}

TEST(ImageFFT, ForwardAgreesWithTheDirectSum) {
  ForEachType<PixelU8, PixelI16, PixelFloat32, PixelComplex>([]<class P>(P) {
    // Starts with another size and serves all sizes in turn, so each transform also has to resize
    // its destination.
    const TestImage spectrum(OVRA_IMAGE_COMPLEX, 5, 5, /*border=*/2);
    for (const auto& [width, height] : kSizes) {
      const auto image = RandomImage<P>(width, height);
      ASSERT_TRUE(ovraFFT(spectrum, image));
      ExpectPixels<PixelComplex>(spectrum, RowSums(RowSums(TableOf<P>(image), -1), -1), 1);
      // The sum of real pixels has no imaginary part, and here it must be 0 exactly, not within a
      // tolerance.
      EXPECT_TRUE(P::kType == OVRA_IMAGE_COMPLEX || spectrum.at<PixelComplex>(0, 0).imaginary == 0);
    }
  });
}

TEST(ImageFFT, InverseOfAnySpectrumAgreesWithTheDirectSum) {
  const TestImage complex(OVRA_IMAGE_COMPLEX), real(OVRA_IMAGE_FLOAT);
  for (const auto& [width, height] : kSizes) {
    const auto spectrum = RandomImage<PixelComplex>(width, height);
    // Indexed as columns[x][v], since RowSums transposes: the rows are transformed, the columns
    // not yet.
    Table columns = RowSums(TableOf<PixelComplex>(spectrum), 1);
    ASSERT_TRUE(ovraInverseFFT(complex, spectrum));
    ExpectPixels<PixelComplex>(complex, RowSums(columns, 1), 1.0 / (width * height));

    for (auto& column : columns) {  // real parts from the upper half, imaginary from the lower
      for (int v = 0; v <= height / 2; ++v) {
        const int opposite = (height - v) % height;
        // The opposite's imaginary part is read before the next line overwrites it. With height 3,
        // v = 1 pairs with 2: entry 1 keeps its real part and takes minus the imaginary part of
        // entry 2, which then becomes the conjugate of entry 1. Entry 0 and, for an even height,
        // entry height / 2 are their own opposites and lose their imaginary part.
        column[v].imag(v == opposite ? 0 : -column[opposite].imag());
        column[opposite] = std::conj(column[v]);
      }
    }
    ASSERT_TRUE(ovraInverseFFT(real, spectrum));
    ExpectPixels<PixelFloat32>(real, RowSums(columns, 1), 1.0 / (width * height));
  }
}

TEST(ImageFFT, RoundTripGivesTheSameIntegers) {
  for (uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16}) {
    for (const auto& [width, height] : {std::pair{1, 1}, {31, 18}, {640, 480}, {257, 331}}) {
      const TestImage image = RandomImage(type, width, height), spectrum(OVRA_IMAGE_COMPLEX),
                      back(type);
      ASSERT_TRUE(ovraFFT(spectrum, image) && ovraInverseFFT(back, spectrum));
      EXPECT_TRUE(SamePixels(back, image));
    }
  }
}

TEST(ImageFFT, InverseRoundsAndClamps) {
  struct Case {
    float value;
    uint8_t u8;
    int16_t i16;
  };
  for (const Case c : {Case{0.49f, 0, 0},
                       {0.5f, 1, 1},
                       {254.5f, 255, 255},
                       {-2.5f, 0, -2},
                       {-2.6f, 0, -3},
                       {-5, 0, -5},
                       {-40000, 0, -32768},
                       {1e30f, 255, 32767}}) {
    // The inverse of a 1 x 1 spectrum is its value divided by 1, so the real part reaches the
    // rounding unchanged. The imaginary part 9 must not show in a real image.
    const TestImage spectrum = ImageOf<PixelComplex>({{{c.value, 9}}}), u8, i16(OVRA_IMAGE_I16);
    ASSERT_TRUE(ovraInverseFFT(u8, spectrum) && ovraInverseFFT(i16, spectrum));
    EXPECT_EQ(u8.at<PixelU8>(0, 0), c.u8) << c.value;
    EXPECT_EQ(i16.at<PixelI16>(0, 0), c.i16) << c.value;
  }
}

uint64_t Checksum(const TestImage& image) {
  uint64_t sum = 0;
  // The multiplication makes the order of the pixels count, and the sum wraps at 64 bits. Raw bits
  // tell even -0 from 0.
  for (auto pixel : AllPixels<PixelComplex>(image))
    sum = sum * 1000003 + std::bit_cast<uint64_t>(pixel);
  return sum;
}

// Nearly all of this spectrum is rounding noise, which shows any change in the order of operations.
TEST(ImageFFTThreads, BitsDependOnNeitherCoresNorProcessor) {
  // The image is a function of x with period 67 plus one of y with period 17. Its exact spectrum
  // is therefore 0 except in row 0 at multiples of 8 and in column 0 at multiples of 30: at most
  // 67 + 17 - 1 = 83 of the 536 x 510 pixels.
  const auto image =
      GeneratedImage<PixelU8>(8 * 67, 30 * 17, [](int x, int y) { return x % 67 + y % 17; });
  for (uint32_t cores : {1, 3, 0}) {
    const ScopedCores scope(cores);
    const TestImage spectrum(OVRA_IMAGE_COMPLEX), back(OVRA_IMAGE_COMPLEX);
    ASSERT_TRUE(ovraFFT(spectrum, image) && ovraInverseFFT(back, spectrum));
    EXPECT_EQ(Checksum(spectrum) + Checksum(back), 15174039428692422071u) << cores;
  }
}

TEST(ImageFFT, RefusesUnsuitableImages) {
  const TestImage complex(OVRA_IMAGE_COMPLEX, 4, 4), u8(OVRA_IMAGE_U8, 4, 4),
      u16(OVRA_IMAGE_U16, 4, 4);
  // The first two calls break several rules at once, which fixes the order of the checks: the
  // source's type, then the same image, then the destination's type.
  EXPECT_EQ(Outcome(ovraFFT(u16, u16)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraFFT(u8, u8)), kSourceIsDestination);
  EXPECT_EQ(Outcome(ovraFFT(u8, complex)), kNotAComplexImage);
  EXPECT_EQ(Outcome(ovraInverseFFT(u8, u8)), kNotAComplexImage);
  EXPECT_EQ(Outcome(ovraInverseFFT(u16, complex)), kTypeNotSupported);

  HostError error;
  // A zeroed destination asks for work in place.
  GW_GRImage_struct none{};
  GW_InverseFFT(complex.ref(), &none, &error);
  EXPECT_EQ(error.Take(), kSourceIsDestination);
  GW_FFT(TestImage().ref(), complex.ref(), &error);
  EXPECT_EQ(error.Take(), kNotAnImage);
}

}  // namespace
