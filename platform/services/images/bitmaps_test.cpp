/*
 * Checks the bitmap conversions by round trips and by a bitmap laid out by hand. The round trips
 * cover both image types, bitmaps cut at every length, and indexes with and without a palette; the
 * hand-made one covers a form that ImageToDIB does not write.
 */
#include "platform/services/images/bitmaps.h"

#include "testing/checks.h"

namespace {

TEST(Bitmaps, ImagesComeBackAndACutBitmapIsRefused) {
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_RGB32}) {
    const TestImage source = RandomImage(type, 5, 3), result(type);
    std::vector<uint8_t> bitmap;
    ASSERT_EQ(ImageToDIB(source, {}, bitmap), kSuccess);
    // 1064 is the 40-byte header plus 256 table entries of 4 bytes. Five U8 pixels are padded to 8
    // bytes, while five RGB32 pixels fill 20 exactly.
    EXPECT_EQ(bitmap.size(), type == OVRA_IMAGE_U8 ? 1064u + 8 * 3 : 40u + 20 * 3);
    ASSERT_EQ(DIBToImage(bitmap, result, nullptr), kSuccess);
    while (!bitmap.empty()) {
      bitmap.pop_back();
      ASSERT_EQ(DIBToImage(bitmap, result, nullptr), kDataEndEarly);
    }
    // Compared after the failures, so this also shows that none of them touched the result.
    EXPECT_TRUE(SamePixels(result, source));
  }
}

TEST(Bitmaps, IndexesStayOnlyWhenThePaletteIsTaken) {
  FullPalette labels, taken;
  ASSERT_EQ(GetPalette(kPaletteLabels, labels.data()), kSuccess);
  std::vector<uint8_t> bitmap;
  ASSERT_EQ(ImageToDIB(Drawn({"1", "2"}), labels, bitmap), kSuccess);
  EXPECT_EQ(bitmap[1064], 2) << "the bottom row comes first";
  const TestImage result;
  ASSERT_EQ(DIBToImage(bitmap, result, &taken), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({"1", "2"})));
  EXPECT_EQ(taken, labels);
  ASSERT_EQ(DIBToImage(bitmap, result, nullptr), kSuccess);
  // Without a palette the indexes 1 and 2 are replaced by the lightness of their label colours.
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelU8>({{76}, {150}})));
}

TEST(Bitmaps, TopDownRowsOf24BitsBehindAColourTable) {
  const struct {
    BitmapInfoHeader header{.width = 1, .height = -2, .bits = 24, .colours = 1};
    RGB_struct table[1] = {{9, 9, 9, 0}};
    // Three colour bytes and one of padding per row. If the table were not skipped, the first
    // pixel would read 9, 9, 9.
    uint8_t rows[8] = {1, 2, 3, 0, 4, 5, 6, 0};
  } bitmap;
  const TestImage result(OVRA_IMAGE_RGB32);
  ASSERT_EQ(DIBToImage({reinterpret_cast<const uint8_t*>(&bitmap), sizeof bitmap}, result, nullptr),
            kSuccess);
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelRGB32>({{{1, 2, 3, 0}}, {{4, 5, 6, 0}}})));
}

}  // namespace
