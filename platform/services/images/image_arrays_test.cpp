/*
 * Checks the way from image to array and back, and the unpacking of camera payloads. The payload
 * tests compare hand-packed bytes and random rows with separately computed pixels. They also pass
 * payloads one byte short, which must be refused without changing what the image carries.
 */
#include "platform/services/images/image_arrays.h"

#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

TEST(ImageArrays, AClippedPartGoesOutAndComesBackInTheHeadersType) {
  Array2D array;
  // Clipped to the 3 by 2 image, this leaves columns 1 and 2 of both rows.
  const RectBounds bounds{1, -1, 9, 2};
  ASSERT_EQ(ConvertToArray(ImageOf<PixelI16>({{1, 2, 3}, {4, 5, 6}}), &array, &bounds), kSuccess);
  const TestImage image(OVRA_IMAGE_U8, 2, 2);
  // The array holds two-byte cells and a U8 pixel has one byte.
  EXPECT_EQ(CopyFromArray(image, &array), kTypesDiffer);
  // Changing the header alone is enough, because the copy shapes the image for the type it finds
  // there.
  image->type = OVRA_IMAGE_I16;
  EXPECT_EQ(CopyFromArray(image, &array), kSuccess);
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelI16>({{2, 3}, {5, 6}})));
  EXPECT_EQ(DisposeArray2DBytes(&array), kSuccess);
}

TEST(ImageArrays, CameraFormatsAreUnpackedAndNeverReadPastTheirEnd) {
  struct Case {
    uint32_t dataType;
    std::vector<uint8_t> bytes;
    TestImage expected;
  };
  // In the 0x2B case the fifth byte holds the low two bits of four pixels, the first pixel lowest:
  // 2 << 2 | 1 is 9. In the 0x2C case three pixels still take a full group of four, hence six
  // bytes.
  const Case cases[] = {
      {0x28, {0x81, 0x30, 0xFC}, ImageOf<PixelU8>({{1, 2, 3, 63}})},
      {0x2A, {1, 2}, ImageOf<PixelU8>({{1}, {2}})},
      {0x2B, {1, 2, 3, 255, 0b11100100}, ImageOf<PixelU16>({{4, 9, 14, 1023}})},
      {0x2C, {0x12, 0x45, 0x63, 0xAB, 0, 0x0C}, ImageOf<PixelU16>({{0x123, 0x456, 0xABC}})},
      {0x2D, {1, 0, 0, 255, 0x81, 0x30, 0xFC}, ImageOf<PixelU16>({{65, 2, 3, 16383}})},
      {0x2E, {0x12, 0x34}, ImageOf<PixelU16>({{0x1234}})},
      {0x24, {1, 2, 3}, ImageOf<PixelRGB32>({{{1, 2, 3, 0}}})},
  };
  for (const auto& [dataType, bytes, expected] : cases) {
    // The image supplies only the size; its float type must give way to that of the format.
    const TestImage image(OVRA_IMAGE_FLOAT, expected->width, expected->height);
    EXPECT_EQ(ByteStreamToImage(image, 0, dataType, bytes.data(), bytes.size() - 1), kDataEndEarly);
    EXPECT_EQ(ByteStreamToImage(image, 0, dataType, bytes.data(), bytes.size()), kSuccess);
    EXPECT_TRUE(SamePixels(image, expected)) << "data type " << dataType;
  }
  EXPECT_EQ(ByteStreamToImage(TestImage(), 0, 0x1E, "", 0), kTypeNotSupported);
}

TEST(ImageArrays, LongRowsOfRaw10) {
  for (int width : {15, 16, 17, 43}) {
    // Rows are padded to groups of four pixels in five bytes: 17 pixels take five groups, or 25
    // bytes.
    const int rowBytes = (width + 3) / 4 * 5;
    const auto bytes = AllPixels<PixelU8>(RandomImage<PixelU8>(rowBytes, 2));
    const TestImage image(OVRA_IMAGE_U16, width, 2);
    ASSERT_EQ(ByteStreamToImage(image, 0, 0x2B, bytes.data(), bytes.size()), kSuccess);
    // Pixel 5 is the second of group 1: its high bits are byte 1 of the group, its low bits are
    // bits 2 and 3 of byte 4.
    const auto unpacked = [&](int x, int y) {
      const uint8_t* group = &bytes[y * rowBytes + x / 4 * 5];
      return group[x % 4] << 2 | (group[4] >> x % 4 * 2 & 3);
    };
    EXPECT_TRUE(SamePixels(image, GeneratedImage<PixelU16>(width, 2, unpacked))) << width;
  }
}

TEST(ImageArrays, ARefusedPayloadLeavesTheTemplates) {
  const ScopedClasses<TestTemplate> classes;
  const TestImage image(OVRA_IMAGE_U8, 2, 1);
  TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
  // Two RAW8 pixels need two bytes. The refusal must come before the image is written, since a
  // successful write drops the template.
  EXPECT_EQ(ByteStreamToImage(image, 0, 0x2A, "ab", 1), kDataEndEarly);
  EXPECT_EQ(KindsOf(image), kInfoPatternTemplate);
  EXPECT_EQ(ByteStreamToImage(image, 0, 0x2A, "ab", 2), kSuccess);
  EXPECT_EQ(KindsOf(image), 0u);
}

}  // namespace
