/*
 * Checks the wand's run-by-run fill against one that visits single pixels, then the inputs that
 * mark nothing, then the host call that writes into its own source. PlainFill is the yardstick: it
 * keeps a stack of single pixels and tests each against the seed, so both fills must find the same
 * connected region to agree.
 */
#include <cmath>

#include "gw/threshold.h"
#include "platform/services/regions/rectangles.h"
#include "testing/checks.h"

namespace {

template <class P>
TestImage PlainFill(const GRImage_struct* source, Point_struct seed, float tolerance,
                    bool diagonal) {
  const auto pixels = PixelsOf<P>(source);
  const TestImage marks(OVRA_IMAGE_U8, pixels.width, pixels.height);
  for (std::vector<Point_struct> waiting{seed}; !waiting.empty();) {
    const auto [x, y] = waiting.back();
    waiting.pop_back();
    // The inside test comes first, as neighbours are pushed unchecked and may lie off the image.
    // Pixels pushed twice are dropped here once marked.
    if (!IsInside(source, {x, y}) || marks.at<PixelU8>(x, y)) continue;
    if (std::abs(pixels(x, y) - pixels(seed.x, seed.y)) > tolerance) continue;
    marks.at<PixelU8>(x, y) = 200;
    for (int i = 0; i < 9; ++i) {
      // The nine steps run over a 3 by 3 block. Odd ones are the four straight neighbours: 1 is
      // (0, -1), 3 is (-1, 0), 5 is (1, 0) and 7 is (0, 1). Step 4 is the pixel itself, already
      // marked.
      if (diagonal || i % 2 == 1) waiting.push_back({x + i % 3 - 1, y + i / 3 - 1});
    }
  }
  return marks;
}

TEST(MagicWand, AgreesWithAPlainFillInMazes) {
  ForEachGreyType([]<class P>(P) {
    const TestImage noise = RandomImage<PixelU8>(61, 40), result;
    const auto source =
        GeneratedImage<P>(61, 40, [&](int x, int y) { return noise.at<PixelU8>(x, y); });
    for (int i = 0; i < 40; ++i) {
      const Point_struct seed{i * 20 % 61, i};
      const bool diagonal = i % 2;
      const float tolerance = diagonal ? 60 : 85;
      // The value 200.9 must arrive as 200, which is what PlainFill writes.
      ASSERT_EQ(Outcome(ovraMagicWand(result, source, seed, tolerance, diagonal, 200.9f)),
                kSuccess);
      EXPECT_TRUE(SamePixels(result, PlainFill<P>(source, seed, tolerance, diagonal))) << i;
    }
  });
}

TEST(MagicWand, MarksNothingWithoutASeedOrATolerance) {
  struct Case {
    Point_struct seed;
    float tolerance, newValue;
  };
  // In turn: a seed left of the image, one below its single row, a negative and a NaN tolerance,
  // and two new values that become mark 0. At -0.5 both ends of the range around 0 would lose
  // their fraction and become 0, so without its own check the seed would still pass.
  for (const Case& c : {Case{{-1, 0}, 1, 1}, Case{{0, 1}, 1, 1}, Case{{0, 0}, -0.5f, 1},
                        Case{{0, 0}, NAN, 1}, Case{{0, 0}, 1, 256}, Case{{0, 0}, 1, NAN}}) {
    // Starts filled, so the test also sees that old marks are cleared.
    const TestImage result = Drawn({"77"});
    EXPECT_TRUE(
        ovraMagicWand(result, WithBorder(Drawn({".."})), c.seed, c.tolerance, 1, c.newValue));
    EXPECT_TRUE(SamePixels(result, Drawn({".."})));
  }
}

TEST(MagicWand, HostFunctionWorksInPlace) {
  const TestImage image = Drawn({"59.", "945"});
  GW_GRImage_struct destination{};
  HostError error;
  // The seed is the 5 at column 2 of the lower row, and 4 to 6 pass. The 4 beside it joins, but
  // the 5 in the upper left corner touches that 4 only diagonally, so four neighbours leave it
  // out.
  GW_MagicWand(image.ref(), &destination, HostArray<int32_t>{2, 1}, 1, 3, 0, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({"...", ".33"})));
  GW_MagicWand(image.ref(), &destination, HostArray<int32_t>{2}, 1, 3, 0, &error);
  EXPECT_EQ(error.Take(), kTooFewPoints);
}

}  // namespace
