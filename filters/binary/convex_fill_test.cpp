/*
 * Runs ovraConvex on small label images, both into another image and in place. The two differ:
 * apart, each hull comes from the untouched source, while in place a label whose row ends were
 * taken gets a new hull first.
 */
#include "ovra/binary.h"
#include "testing/checks.h"

namespace {

TEST(ConvexFill, FillsEachLabelsHull) {
  const std::pair<TestImage, TestImage> cases[] = {
      {Drawn({"1......", "1......", "1......", "1......", "1......", "1111111"}),  // a flat foot
       Drawn({"1......", "11.....", "1111...", "11111..", "111111.", "1111111"})},
      {Drawn({"3.3.5", "....."}), Drawn({"333.5", "....."})},
      {Drawn({"7..", "..7"}), Drawn({"77.", "..7"})},
      {Drawn({".2.", "1.1", ".2."}), Drawn({".2.", "121", ".2."})}};
  for (const auto& [source, expected] : cases) {
    const TestImage result;
    ASSERT_TRUE(ovraConvex(result, source));
    EXPECT_TRUE(SamePixels(result, expected));
  }
}

TEST(ConvexFill, InPlaceLowerLabelsTakePixelsFirst) {
  // Label 1 fills columns 1 to 3 and takes the 300 in column 2. The hull of 300 shrinks to column
  // 5, so the 0 in column 4 stays.
  const TestImage image = ImageOf<PixelI16>({{-4, 1, 300, 1, 0, 300}});
  ASSERT_TRUE(ovraConvex(image, image));
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelI16>({{-4, 1, 1, 1, 0, 300}})));
}

TEST(ConvexFill, ReachesFarColumns) {
  const TestImage image =
      GeneratedImage<PixelU8>(40000, 1, [](int x, int) { return x == 39000 || x == 39999; });
  ASSERT_TRUE(ovraConvex(image, image));
  // Columns 39000 to 39999, both ends included; a signed 16-bit column could not hold them.
  EXPECT_EQ(std::ranges::count(AllPixels<PixelU8>(image), 1), 1000);
}

}  // namespace
