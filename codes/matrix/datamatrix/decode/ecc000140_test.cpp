/*
 * Tests DecodeDataMatrixECC000140 and the bit placement under it. Two cases compare fixed tables,
 * one for a whole 13 x 13 symbol and one for the placement. The other two build symbols with
 * OldDataMatrixModules and damage them through ECC000140StreamModules, so that the damage hits
 * stream bits and not the frame.
 */
#include <gtest/gtest.h>

#include <random>

#include "codes/matrix/datamatrix/decode/decode.h"
#include "testing/old_data_matrix.h"

namespace {

TEST(DataMatrixECC000140, ReadsThePublishedExample) {
  std::vector<uint8_t> modules;
  for (const int row : {0x1555, 0x1D32, 0x195B, 0x1B94, 0x1DD5, 0x1618, 0x1E9B, 0x127C, 0x1AF3,
                        0x17D4, 0x193D, 0x136E, 0x1FFF}) {
    // The highest of the 13 bits is the leftmost module.
    for (int bit = 12; bit >= 0; --bit) modules.push_back(row >> bit & 1);
  }
  const auto content = DecodeDataMatrixECC000140(13, modules);
  ASSERT_TRUE(content);
  EXPECT_EQ(content->text, "AB12-X");
  EXPECT_EQ(content->ecc, 50);
  EXPECT_EQ(content->correctedBits, 0);
  EXPECT_TRUE(DecodeDataMatrixECC000140(13, modules, 50));
  EXPECT_FALSE(DecodeDataMatrixECC000140(13, modules, 80));
}

TEST(DataMatrixECC000140, PlacesBitsAsPublished) {
  const int grid[] = {2,  45, 10, 38, 24, 21, 1,  12, 40, 26, 5,  33, 19, 47, 22, 31, 29,
                      15, 43, 8,  36, 34, 20, 48, 13, 41, 27, 6,  44, 9,  37, 23, 17, 30,
                      16, 39, 25, 4,  32, 18, 46, 11, 0,  28, 14, 42, 7,  35, 3};
  // The grid runs row by row over the 7 x 7 modules inside the frame. Its first entry, 2, puts
  // stream bit 2 at row 1, column 1 of the 9 wide symbol, which is module 10.
  for (int i = 0; i < 49; ++i) {
    EXPECT_EQ(ECC000140StreamModules(9)[grid[i]], (i / 7 + 1) * 9 + i % 7 + 1);
  }
}

TEST(DataMatrixECC000140, ProtectedLevelsSurviveAWrongModuleAnywhere) {
  const std::string text("A\0\xFFz", 4);
  for (const int level : {0, 50, 80, 100, 140}) {
    const auto flawless = DecodeDataMatrixECC000140(49, OldDataMatrixModules(text, level, 49));
    ASSERT_TRUE(flawless) << level;
    EXPECT_EQ(flawless->text, text);
    EXPECT_EQ(flawless->ecc, level);
    EXPECT_TRUE(flawless->binaryData);
    // ECC 000 carries no redundancy that could correct a flipped module.
    if (level == 0) continue;
    const auto sound = OldDataMatrixModules(text, level, 21);
    for (const int at : ECC000140StreamModules(21)) {
      auto modules = sound;
      modules[at] ^= 1;
      const auto content = DecodeDataMatrixECC000140(21, modules);
      ASSERT_TRUE(content) << level << " " << at;
      EXPECT_EQ(content->text, text);
      EXPECT_LE(content->correctedBits, 2);  // the last steps have no successors to settle them
    }
  }
}

TEST(DataMatrixECC000140, NoiseAfterAGoodStartEndsAndReadsNothingWrong) {
  std::mt19937 random(1);
  const std::string text(60, 'x');
  for (const int level : {0, 50, 80, 100, 140}) {
    for (const int soundBits : {0, 19, 400, 1500}) {
      auto modules = OldDataMatrixModules(text, level, 49);
      // Bits from soundBits on become random, out of 47 x 47 = 2209. With 19 just the protected
      // header stays sound, with 0 nothing does.
      for (const int at : ECC000140StreamModules(49).subspan(soundBits)) modules[at] = random() & 1;
      const auto content = DecodeDataMatrixECC000140(49, modules);
      EXPECT_TRUE(!content || content->text == text);
    }
  }
}

}  // namespace
