/*
 * Checks shifts against drawn pictures, both into another image and in place.
 */
#include "operators/geometric/shift.h"

#include "testing/checks.h"

namespace {

TEST(Shift, MovesThePictureAndFillsTheRest) {
  // With {2, 1} only the 1 stays in view, at the right of the lower row. The INT32_MIN cases would
  // overflow if the offset were negated or subtracted in 32 bits.
  const struct {
    int dx, dy;
    TestImage expected;
  } cases[] = {{0, 0, Drawn({"123", "456"})},         {-1, -1, Drawn({"569", "999"})},
               {2, 1, Drawn({"999", "991"})},         {3, 0, Drawn({"999", "999"})},
               {INT32_MIN, 0, Drawn({"999", "999"})}, {0, INT32_MIN, Drawn({"999", "999"})}};
  for (const auto& [dx, dy, expected] : cases) {
    const TestImage image = Drawn({"123", "456"}), result;
    ASSERT_EQ(ShiftImpl(image, result, dx, dy, 9, 0), kSuccess);
    ASSERT_EQ(ShiftImpl(image, image, dx, dy, 9, 0), kSuccess);
    EXPECT_TRUE(SamePixels(result, expected)) << dx << ", " << dy;
    EXPECT_TRUE(SamePixels(image, expected)) << dx << ", " << dy;
  }
}

TEST(Shift, AFillWrapsAround) {
  const TestImage image = ImageOf<PixelU16>({{7, 8}});
  // -1.5 loses its fraction to become -1, which is 65535 in 16 bits; the 8 is pushed out.
  ASSERT_EQ(ShiftImpl(image, image, 1, 0, -1.5f, 0), kSuccess);
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelU16>({{65535, 7}})));
}

}  // namespace
