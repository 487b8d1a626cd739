/*
 * Tries the border and offset exports on a single row of pixels, 1 2 3, and compares how the C and
 * the host functions treat values out of range.
 */
#include "ovra/borders.h"

#include "gw/borders.h"
#include "testing/checks.h"

namespace {

TEST(BorderExports, Methods) {
  const TestImage image = Drawn({"123"});
  ASSERT_TRUE(ovraSetBorderSize(image, 2));
  // Mirroring repeats the edge pixel, so the left border reads 2 1 before 1 2 3, and x = -2 holds
  // 2. Copying puts the edge's 1 there.
  for (const auto& [method, expected] :
       {std::pair{OVRA_BORDER_MIRROR, 2}, {OVRA_BORDER_CLEAR, 0}, {OVRA_BORDER_COPY, 1}}) {
    EXPECT_TRUE(ovraFillBorder(image, method));
    EXPECT_EQ(image.at<PixelU8>(-2, 0), expected);
  }
  EXPECT_EQ(Outcome(ovraFillBorder(image, 3)), kBadBorderMethod);
  HostError error;
  GW_ImageBorderOperation(image.ref(), 3, &error);
  // The copy left a 1 here, so the 0 shows that the host's method 3 cleared the border.
  EXPECT_EQ(image.at<PixelU8>(-2, 0), 0);
}

TEST(BorderExports, SizeAndOffset) {
  const TestImage image = Drawn({"123"});
  int32_t border = 0, x, y;
  EXPECT_EQ(Outcome(ovraGetBorderSize(nullptr, &border)), kNotAnImage);
  EXPECT_EQ(border, -1);
  EXPECT_EQ(Outcome(ovraSetBorderSize(image, 51)), kBorderTooLarge);
  EXPECT_TRUE(ovraSetBorderSize(image, 50) && ovraGetBorderSize(image, &border));
  EXPECT_EQ(border, 50);

  HostError error;
  for (auto [asked, expected] : {std::pair{60, 60}, {-4, 0}}) {
    GW_ImageBorderSize(image.ref(), &asked, /*set=*/1, &error);
    GW_ImageBorderSize(image.ref(), &border, /*set=*/0, &error);
    EXPECT_EQ(border, expected);
  }
  GW_SetOffset(image.ref(), -3, 8, &error);
  GW_GetOffset(image.ref(), &x, &y, &error);
  EXPECT_EQ(std::pair(x, y), std::pair(-3, 8));
  // Neither the new borders nor the offset may disturb the pixels.
  EXPECT_TRUE(SamePixels(image, Drawn({"123"})));
  border = INT32_MAX;
  // No upper limit stops this size, so the failure comes from the allocation.
  GW_ImageBorderSize(image.ref(), &border, /*set=*/1, &error);
  EXPECT_EQ(error.Take(), kOutOfMemory);
}

}  // namespace
