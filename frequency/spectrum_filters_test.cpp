/*
 * Checks the spectrum filters against small masks drawn by hand and against results computed pixel
 * by pixel. ExpectFactors serves the attenuation and truncation tests: it takes a filter as a
 * lambda and tries it on a random image, first into another image and then in place. The flip and
 * conjugate tests build their own expectations. The last test runs all four filters through the
 * host interface and through the ovra functions and compares the two results.
 */
#include <cmath>

#include "gw/frequency.h"
#include "testing/checks.h"

namespace {

// Runs filter(destination, source) into another image and in place, and expects each pixel to be
// multiplied by `unit` times its value in `factors`.
void ExpectFactors(auto filter, const TestImage& factors, float unit = 1) {
  const int width = factors->width, height = factors->height;
  const TestImage source = RandomImage<PixelComplex>(width, height);
  const auto expected = GeneratedImage<PixelComplex>(width, height, [&](int x, int y) {
    const auto [real, imaginary] = source.at<PixelComplex>(x, y);
    const float factor = factors.at<PixelU8>(x, y) * unit;
    return Complex_struct{real * factor, imaginary * factor};
  });
  // The run in place must come last because it overwrites `source`, from which `expected` is
  // already computed. The other destination starts with different random pixels, so one that the
  // filter fails to write shows up.
  for (const TestImage& result = RandomImage<PixelComplex>(width, height, /*seed=*/2);
       auto* to : {result.get(), source.get()}) {
    ASSERT_TRUE(filter(to, source));
    EXPECT_TRUE(SamePixels(to, expected));
  }
}

TEST(SpectrumFilters, AttenuationRamps) {
  const auto high = [](auto* to, auto& from) {
    return ovraAttenuate(to, from, OVRA_HIGH_FREQUENCIES);
  };
  const auto low = [](auto* to, auto& from) {
    return ovraAttenuate(to, from, OVRA_LOW_FREQUENCIES);
  };
  // Along a size of 4 the high ramp is 1, 0.5, 0, 0.5, and the pixel at (1, 1) gets 0.5 * 0.5 =
  // 0.25, drawn as 1.
  ExpectFactors(high, Drawn({"42.2", "21.1", "....", "21.1"}), 0.25f);
  // The low ramp is not the complement of the high one: along a size of 4 it is 0, 0.5, 0.5, 0.
  ExpectFactors(low, Drawn({".....", ".121.", ".121.", "....."}), 0.25f);
  // An axis of size 1 adds no ramp of its own beside a longer one.
  ExpectFactors(high, Drawn({"21.1"}), 0.5f);
  ExpectFactors(low, Drawn({".", "1", "1", "."}), 0.5f);
  ExpectFactors(high, Drawn({"1"}));
  ExpectFactors(low, Drawn({"."}));
}

TEST(SpectrumFilters, TruncationMasks) {
  const auto truncate = [](int mode, float percentage) {
    return [=](auto* to, auto& from) { return ovraTruncate(to, from, mode, percentage); };
  };
  // 150 is limited to 100, so the half axes are 2 and 2.
  ExpectFactors(truncate(OVRA_HIGH_FREQUENCIES, 150), Drawn({"####", "#..#", "....", "####"}));
  ExpectFactors(
      truncate(OVRA_HIGH_FREQUENCIES, 80),
      Drawn({"###...###", "##.....##", ".........", ".........", "##.....##", "###...###"}));
  ExpectFactors(truncate(OVRA_HIGH_FREQUENCIES, 100), Drawn({"....."}));
  // Both values act as 0 percent, which still clears the four corner pixels.
  for (float nothing : {-5.f, NAN})
    ExpectFactors(truncate(OVRA_LOW_FREQUENCIES, nothing), Drawn({".##.", "####", ".##."}));
  // The radii 2.5 and 1.75 both become 2.
  ExpectFactors(truncate(OVRA_LOW_FREQUENCIES, 50),
                Drawn({"...####...", "..######..", ".########.", "##########", ".########.",
                       "..######..", "...####..."}));
  ExpectFactors(truncate(OVRA_LOW_FREQUENCIES, 100), Drawn({"..", ".."}));
}

TEST(SpectrumFilters, FlipExchangesQuadrantsAndKeepsTheOddRest) {
  for (const auto& [width, height] : {std::pair{1, 1}, {1, 4}, {4, 6}, {37, 5}}) {
    const TestImage source = RandomImage<PixelComplex>(width, height), result(OVRA_IMAGE_COMPLEX);
    const int evenWidth = width & ~1, evenHeight = height & ~1;
    const auto expected = GeneratedImage<PixelComplex>(width, height, [&](int x, int y) {
      // For a size of 1 the even part is 0, so this return also keeps the remainders below from
      // dividing by zero.
      if (x == evenWidth || y == evenHeight) return source.at<PixelComplex>(x, y);
      return source.at<PixelComplex>((x + evenWidth / 2) % evenWidth,
                                     (y + evenHeight / 2) % evenHeight);
    });
    ASSERT_TRUE(ovraFlipFrequencies(result, source) && ovraFlipFrequencies(source, source));
    EXPECT_TRUE(SamePixels(result, expected));
    EXPECT_TRUE(SamePixels(source, expected));
  }
}

TEST(SpectrumFilters, ConjugateAndItsChecks) {
  const TestImage image = ImageOf<PixelComplex>({{{1, 0}, {2, -3}}}), real(OVRA_IMAGE_FLOAT, 2, 2);
  ASSERT_TRUE(ovraConjugate(image, image));
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelComplex>({{{1, 0}, {2, 3}}})));
  // Negating 0 gives -0, which compares equal to 0, so only the sign bit shows that the pixel was
  // treated.
  EXPECT_TRUE(std::signbit(image.at<PixelComplex>(0, 0).imaginary));

  EXPECT_EQ(Outcome(ovraConjugate(image, real)), kNotAComplexImage);
  // `real` has pixels until here, so the next check shows that the failed call emptied it.
  EXPECT_EQ(Outcome(ovraConjugate(real, image)), kNotAComplexImage);
  EXPECT_FALSE(HasPixels(real));
  EXPECT_TRUE(ovraConjugate(image, TestImage(OVRA_IMAGE_COMPLEX)));
}

TEST(SpectrumFilters, HostModesHaveTheOppositeSense) {
  const TestImage host = RandomImage<PixelComplex>(12, 9), expected = host;
  HostError error;
  // Zeroed, it stands for no separate destination, and each call changes `host` itself.
  GW_GRImage_struct inPlace{};
  GW_ComplexAttenuate(host.ref(), &inPlace, /*low=*/0, &error);
  GW_ComplexTruncate(host.ref(), &inPlace, /*low=*/1, 40, &error);
  GW_ComplexConjugate(host.ref(), &inPlace, &error);
  GW_ComplexFlipFrequency(host.ref(), &inPlace, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  ASSERT_TRUE(ovraAttenuate(expected, expected, OVRA_HIGH_FREQUENCIES) &&
              ovraTruncate(expected, expected, OVRA_LOW_FREQUENCIES, 40) &&
              ovraConjugate(expected, expected) && ovraFlipFrequencies(expected, expected));
  EXPECT_TRUE(SamePixels(host, expected));
}

}  // namespace
