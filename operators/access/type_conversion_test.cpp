/*
 * Checks the narrowing of 16-bit pixels, the limits on shift and result, and the refusal of other
 * type pairs.
 */
#include "operators/access/type_conversion.h"

#include "testing/checks.h"

namespace {

TEST(TypeConversion, TheShiftAndItsResultAreLimited) {
  const TestImage source = ImageOf<PixelI16>({{-5, 200, 0x1234}}), result(OVRA_IMAGE_U8, 9, 9);
  // A shift of -3 acts as 0 and 12 acts as 8. With 5, 200 gives 6 and 0x1234, which is 4660, gives
  // 145.
  for (const auto& [shift, expected] : {std::pair{-3, ImageOf<PixelU8>({{0, 200, 255}})},
                                        {5, ImageOf<PixelU8>({{0, 6, 145}})},
                                        {12, ImageOf<PixelU8>({{0, 0, 0x12}})}}) {
    EXPECT_EQ(Shift16To8Impl(source, result, shift), kSuccess);
    EXPECT_TRUE(SamePixels(result, expected)) << "shift " << shift;
  }
  EXPECT_EQ(Shift16To8Impl(ImageOf<PixelU16>({{0xF000}}), result, 8), kSuccess);
  EXPECT_EQ(result.at<PixelU8>(0, 0), 0xF0);
  EXPECT_EQ(Shift16To8Impl(result, result, 0), kTypeNotSupported);
  EXPECT_EQ(Shift16To8Impl(source, source, 0), kTypeNotSupported);
}

}  // namespace
