/*
 * Checks curve extraction as a whole on generated images, without looking into the tracer. One
 * test pins the exact pixels and their order by a fingerprint, one compares sub-pixel points
 * between one core and three, and one runs many settings on very small images and checks that the
 * points stay near them.
 */
#include <random>

#include "geometricmatching/curves/curve_extraction.h"
#include "testing/checks.h"

namespace GeometricMatching {
namespace {

// Blurred noise: edges that fork, fade and run into themselves in every way.
TestImage Tangle() {
  // The default seed and the sequence of this generator are laid down by the C++ standard, so the
  // noise is the same on every run.
  std::minstd_rand random;
  const TestImage noise = GeneratedImage<PixelU8>(130, 100, [&](int, int) { return random(); });
  const auto pixels = PixelsOf<PixelU8>(noise);
  return GeneratedImage<PixelU8>(120, 90, [&](int x, int y) {
    int sum = 0;
    for (int i = 0; i < 25; ++i) sum += pixels(x + i % 5, y + i / 5);
    // Sums from 2700 to 3720 are spread over the grey levels, 3100 giving 100. What lies beyond is
    // cut off and leaves flat patches, where edges end.
    return std::clamp((sum - 2700) / 4, 0, 255);
  });
}

// Stored templates rest on these very pixels in this order. The figures come from a plain tracer
// that works out every magnitude anew.
TEST(EdgeTracing, TakesTheSamePathsAsEver) {
  struct Case {
    int32_t mode, filterSize;
    size_t curves;
    uint32_t fingerprint;
  };
  const TestImage image = Tangle();
  for (const Case& c : std::initializer_list<Case>{{0, 0, 62, 0x68F987A9},
                                                   {0, 1, 65, 0xAB95BA36},
                                                   {0, 2, 61, 0xE2710A7E},
                                                   {1, 0, 30, 0xF743F299},
                                                   {1, 1, 25, 0x2C1BDF09},
                                                   {1, 2, 23, 0xE19406D4}}) {
    const auto curves = ExtractEdgeCurves(image, {c.mode, 40, c.filterSize, 12, 7, 7, 3, 0, 0});
    uint32_t fingerprint = 0;
    for (const ModelCurve& curve : curves) {
      fingerprint = 31 * fingerprint + curve.closed;
      // On whole pixels, x + 120 * y differs for each pixel of this image, which is 120 wide. The
      // factor 31 makes the order count, and unsigned arithmetic may wrap.
      for (const auto [x, y] : curve.points) fingerprint = 31 * fingerprint + uint32_t(x + 120 * y);
    }
    EXPECT_EQ(curves.size(), c.curves);
    EXPECT_EQ(fingerprint, c.fingerprint) << "mode " << c.mode << ", filter " << c.filterSize;
  }
}

TEST(EdgeTracingThreads, SubPixelPointsDoNotDependOnTheCores) {
  const TestImage image = RandomImage<PixelU8>(200, 200);
  const auto points = [&](uint32_t cores) {
    const ScopedCores scope(cores);
    std::vector<PointDouble> all;
    for (const ModelCurve& curve : ExtractEdgeCurves(image, {0, 20, 0, 3, 3, 3, 3, 0, 1}))
      all.insert(all.end(), curve.points.begin(), curve.points.end());
    return all;
  };
  ASSERT_GT(points(1).size(), 5000u);  // enough to be spread
  // Compares the doubles exactly, order included.
  EXPECT_TRUE(points(3) == points(1));
}

// The window of magnitudes is larger than these images.
TEST(EdgeTracing, ReadsNothingBeyondSmallImages) {
  for (const int side : {9, 19, 20, 21}) {
    const TestImage image = RandomImage<PixelU8>(side, side);
    // Six variants in a row cover each pairing of the two modes with the three filter sizes; the
    // first six run with padding, the rest without.
    for (int variant = 0; variant < 12; ++variant) {
      const CurveOptions options{variant % 2, 1, variant % 3, 0, 1, 1, 0, 0, 1};
      for (const ModelCurve& curve : ExtractEdgeCurves(image, options, {.pad = variant < 6})) {
        for (const auto [x, y] : curve.points)
          ASSERT_TRUE(x >= -1 && x <= side && y >= -1 && y <= side);
      }
    }
  }
}

}  // namespace
}  // namespace GeometricMatching
