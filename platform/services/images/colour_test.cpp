/*
 * Checks the colour arithmetic against fixed values and against itself. Known colours pin exact
 * bytes in both directions, greys must survive each mode unchanged, and whole planes must match
 * the functions for single pixels. The last test covers conversion to integers, with a list and
 * with a mode that is refused.
 */
#include "platform/services/images/colour.h"

#include "testing/checks.h"

namespace {

TEST(Colour, KnownColours) {
  // `from` is RGB in the forward cases and holds planes in the backward ones.
  struct Case {
    int32_t mode;
    ColorTriple from, to;
  };
  // (255, 0, 1) pins the hue that stops at 255 instead of wrapping to 0.
  const Case forward[] = {
      {kColourHSL, {255, 0, 0}, {0, 255, 76}},
      {kColourHSL, {0, 255, 0}, {85, 255, 150}},
      {kColourHSL, {0, 0, 250}, {171, 255, 28}},
      {kColourHSL, {255, 0, 1}, {255, 255, 76}},
      {kColourHexconeLightness, {0, 0, 255}, {170, 255, 127}},
      {kColourHexconeValue, {255, 255, 0}, {42, 255, 255}},
      {kColourHexconeValue, {200, 100, 50}, {14, 153, 200}},
  };
  // Pure red comes back as 254, since the lightness byte has already lost a fraction. These values
  // pin such losses, so a change in rounding shows here.
  const Case back[] = {
      {kColourHSL, {0, 255, 76}, {254, 0, 0}},
      {kColourHexconeLightness, {0, 255, 127}, {254, 0, 0}},
      {kColourHexconeValue, {42, 255, 255}, {255, 252, 0}},
      {kColourHexconeValue, {14, 153, 200}, {200, 99, 50}},
      {kColourHexconeLightness, {255, 253, 233}, {255, 211, 212}},
      {kColourHexconeValue, {149, 128, 30}, {9, 19, 30}},
      {kColourHexconeLightness, {149, 128, 20}, {10, 19, 30}},
  };
  // The pointer difference prints the index of a failing case.
  for (const Case& c : forward) EXPECT_EQ(TripleFromRGB(c.from, c.mode), c.to) << &c - forward;
  for (const Case& c : back) EXPECT_EQ(TripleToRGB(c.from, c.mode), c.to) << &c - back;
}

TEST(Colour, GreysSurviveEveryMode) {
  // Counts through the modes, so it relies on their codes being consecutive.
  for (int32_t mode = kColourHSL; mode <= kColourHexconeLightness; ++mode) {
    for (int level = 0; level < 256; ++level) {
      const uint8_t v = uint8_t(level);
      EXPECT_EQ(TripleFromRGB({v, v, v}, mode), (ColorTriple{0, 0, v}));
      EXPECT_EQ(TripleToRGB({0, 0, v}, mode), (ColorTriple{v, v, v}));
    }
  }
}

TEST(Colour, PlanesAgreeWithSinglePixelsAndComeBackClosely) {
  // A width of 701 is no multiple of the 256-pixel blocks on the way back to RGB, so the shorter
  // last block of 189 is tested too.
  const TestImage rgb = RandomImage<PixelRGB32>(701, 400);
  const TestImage hsl(OVRA_IMAGE_HSL32, 701, 400), back(OVRA_IMAGE_RGB32, 701, 400);
  RGBToHSLPixels(PixelsOf<PixelRGB32>(rgb), WritablePixelsOf<PixelHSL32>(hsl));
  HSLToRGBPixels(PixelsOf<PixelHSL32>(hsl), WritablePixelsOf<PixelRGB32>(back));
  EXPECT_TRUE(SamePixels(hsl, GeneratedImage<PixelHSL32>(701, 400, [&](int x, int y) {
                           return RGBToHSLPixel(rgb.at<PixelRGB32>(x, y));
                         })));
  // One step of hue or lightness moves a dark blue this far.
  EXPECT_TRUE(NearPixels(back, rgb, 20));
}

TEST(Colour, ListsBecomeIntegers) {
  ColorTriple triples[] = {{0, 255, 76}, {0, 0, 1}};
  Array1D list, integers;
  // The list only borrows the array on the stack, so `integers` alone is disposed of at the end.
  ASSERT_EQ(QBX_PtrToArray1D_v2(&list, triples, 2, /*own=*/false), kSuccess);
  uint32_t one;
  ASSERT_EQ(ColorToInteger({0, 0, 2}, &list, nullptr, kColourHSL, &one, &integers, nullptr),
            kSuccess);
  EXPECT_EQ(one, 0x020202u);
  ASSERT_EQ(integers.count, 2u);
  // Red is 254 = 0xFE here, as in the known colours.
  EXPECT_EQ(static_cast<uint32_t*>(integers.storage)[0], 0xFE0000u);
  EXPECT_EQ(ColorToInteger({}, nullptr, nullptr, kColourCIELab, &one, nullptr, nullptr),
            kBadColorMode);
  EXPECT_EQ(DisposeArray1DBytes(&integers), kSuccess);
}

}  // namespace
