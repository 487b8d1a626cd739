/*
 * Checks the curves through two entry points: GW_MathLookup on single U8 pixels, and
 * ovraMathTransform on wide ramps and on masked floats. Expected levels are exact, so a change in
 * rounding or in the end of a curve shows up here.
 */
#include <cmath>

#include "gw/lookup.h"
#include "testing/checks.h"

namespace {

TEST(MathTransform, CurvesOfU8) {
  struct Case {
    int32_t method;
    GW_FloatRange range;
    uint8_t in, out;
  };
  // An empty range means all of 0..255. The square root of 100 in 50..100 is 252 and not 255,
  // because its curve ends at 51 steps: sqrt(50 / 51) * 255 + 0.5 = 252.99, truncated.
  for (const Case& c :
       {Case{OVRA_TRANSFORM_LINEAR, {}, 77, 77}, Case{OVRA_TRANSFORM_LINEAR, {50, 100}, 49, 0},
        Case{OVRA_TRANSFORM_LINEAR, {50, 100}, 75, 127},
        Case{OVRA_TRANSFORM_LINEAR, {50, 100}, 101, 255},
        Case{OVRA_TRANSFORM_LINEAR, {300, -20}, 0, 255}, Case{OVRA_TRANSFORM_LOG, {}, 1, 32},
        Case{OVRA_TRANSFORM_EXP, {}, 155, 25}, Case{OVRA_TRANSFORM_SQUARE, {}, 128, 64},
        Case{OVRA_TRANSFORM_SQRT, {50, 100}, 100, 252}, Case{OVRA_TRANSFORM_POWER, {}, 127, 64},
        Case{OVRA_TRANSFORM_ROOT, {}, 63, 119}, Case{-1, {}, 77, 77}, Case{9, {}, 63, 119}}) {
    const auto image = ImageOf<PixelU8>({{c.in}});
    GW_GRImage_struct none{};
    HostError error;
    GW_MathLookup(image.ref(), &none, image.ref(), c.method, &c.range, /*power=*/2, &error);
    EXPECT_EQ(error.Take(), kSuccess);
    EXPECT_EQ(image.at<PixelU8>(0, 0), c.out) << c.method << " of " << +c.in;
  }
}

TEST(MathTransform, EveryCurveRisesFromEndToEndOfAWideRange) {
  ForEachType<PixelI16, PixelU16, PixelFloat32>([]<class P>(P) {
    const int lowest = P::kType == OVRA_IMAGE_U16 ? 0 : -32768;
    // 257 steps of 255 make 65535, so the ramp touches both ends of a 16-bit range.
    const auto ramp = GeneratedImage<P>(258, 1, [&](int x, int) { return lowest + 255 * x; });
    for (uint32_t method = 0; method <= OVRA_TRANSFORM_ROOT; ++method) {
      const TestImage result(P::kType);
      ASSERT_TRUE(ovraMathTransform(result, ramp, method, 0, 0, 1.5f, nullptr));
      const auto levels = AllPixels<P>(result);
      EXPECT_TRUE(std::ranges::is_sorted(levels)) << method;
      EXPECT_NEAR(levels.front(), lowest, 1) << method;  // negative levels are rounded up
      EXPECT_EQ(levels.back(), lowest + 65535) << method;
    }
  });
}

TEST(MathTransform, FloatsUseTheRangeUnderTheMask) {
  // The mask leaves out the 100, so the range is 1..5. The pixel 2 becomes sqrt(1 / 4) * 4 + 1 =
  // 3.
  const auto image = ImageOf<PixelFloat32>({{1, 2, 5, NAN, 100}});
  ASSERT_TRUE(ovraMathTransform(image, image, OVRA_TRANSFORM_SQRT, 0, 0, 0, Drawn({"####."})));
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelFloat32>({{1, 3, 5, NAN, 100}})));
  // This entry point refuses an unknown method, whereas GW_MathLookup above takes 9 as the root.
  EXPECT_EQ(Outcome(ovraMathTransform(image, image, 7, 0, 0, 0, nullptr)), kBadMathTransform);
}

}  // namespace
