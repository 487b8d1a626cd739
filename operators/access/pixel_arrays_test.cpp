/*
 * These tests send images through arrays and back, by pointer and by host handle. They also pin
 * down which outputs change when a rectangle is empty or refused.
 */
#include "frame/calls/results.h"
#include "gw/pixels.h"
#include "ovra/pixels.h"
#include "testing/checks.h"

namespace {

TEST(PixelArrays, ARectangleComesBackAsAnImage) {
  for (uint32_t type = OVRA_IMAGE_U8; type <= OVRA_IMAGE_U16; ++type) {
    const TestImage source = RandomImage(type, 9, 6), result(type), expected(type, 7, 3);
    // The rectangle read below starts at column 2 of 9, so its width of 99 is cut to 7, and rows 1
    // to 3 remain.
    ThrowIfError(CopyImageRect(source, {2, 1, 9, 4}, expected, {0, 0}));
    int32_t columns, rows;
    const CallerResult<void> table(
        ovraImageToArray(source, {.top = 1, .left = 2, .height = 3, .width = 99}, &columns, &rows));
    ASSERT_EQ(Outcome(ovraArrayToImage(result, table.get(), columns, rows)), kSuccess);
    EXPECT_TRUE(SamePixels(result, expected));
  }
}

TEST(PixelArrays, EmptyAndNegativeSizes) {
  const TestImage image(OVRA_IMAGE_U8, 4, 4);
  int32_t columns = 7, rows = 7;
  EXPECT_EQ(Outcome(ovraImageToArray(image, {0, 0, 2, -1}, &columns, &rows)), kBadRectangle);
  // A refused rectangle leaves the sizes alone.
  EXPECT_EQ(std::pair(columns, rows), std::pair(7, 7));
  const CallerResult<void> empty(ovraImageToArray(image, {0, 0, 0, 3}, &columns, &rows));
  EXPECT_TRUE(empty);
  // No rows means no columns either, although the width was 3, and the pointer is still not null.
  EXPECT_EQ(std::pair(columns, rows), std::pair(0, 0));
  EXPECT_EQ(Outcome(ovraArrayToImage(image, nullptr, 0, 0)), kNullPointer);
  EXPECT_EQ(Outcome(ovraArrayToImage(image, empty.get(), -2, 3)), kSuccess);
  EXPECT_FALSE(HasPixels(image));
}

TEST(PixelArrays, TheHostTableOfTheImagesTypeIsUsed) {
  const HostArray2D<uint8_t> u8(1, 1, {1});
  const HostArray2D<uint16_t> u16(2, 1, {2, 60000});
  const HostArray2D<int16_t> i16(1, 2, {3, -3});
  const HostArray2D<float> floats(1, 1, {4.5f});
  // Sizes are given rows first, and values and mostly shapes differ, so a wrong table would show.
  for (const TestImage& expected :
       {Drawn({"1"}), ImageOf<PixelU16>({{2}, {60000}}), ImageOf<PixelI16>({{3, -3}}),
        ImageOf<PixelFloat32>({{4.5f}})}) {
    const TestImage image(expected->type);
    HostError error;
    GW_ArrayToImage_v2(image.ref(), u8, u16, i16, floats, &error);
    EXPECT_TRUE(SamePixels(image, expected));
    GW_ArrayToImage(image.ref(), u8, i16, floats, &error);
    EXPECT_EQ(error.Take(), image->type == OVRA_IMAGE_U16 ? kTypeNotSupported : kSuccess);
    // The refused U16 call must leave the pixels of the call before.
    EXPECT_TRUE(SamePixels(image, expected));
  }
}

}  // namespace
