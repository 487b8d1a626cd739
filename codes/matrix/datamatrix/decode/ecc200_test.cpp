/*
 * Tests the ECC 200 reader on symbols from EncodeSymbol, and the text decoder on codewords written
 * by hand. The symbol tests damage modules through CodewordModules, which tells the codeword and
 * bit that a module belongs to, so the damage to each block is known exactly.
 */
#include <gtest/gtest.h>

#include <random>

#include "codes/matrix/datamatrix/decode/decode.h"
#include "codes/matrix/datamatrix/decode/encodation.h"
#include "testing/symbols.h"

namespace {

std::optional<DataMatrixContent> Decoded(const SymbolModules& modules, bool gs1Mode = false) {
  return DecodeDataMatrixECC200(*FindDataMatrixSize(modules.rows, modules.columns), modules.ink, {},
                                gs1Mode);
}

TEST(DataMatrixECC200, EverySizeCorrectsUpToItsCapacity) {
  for (int number = 1; const DataMatrixSymbolGeometry& size : kDataMatrixSizes) {
    const std::string text = MixedText(size.totalDataCodewords / 2, number);
    SymbolModules modules = EncodeSymbol({BARCODE_DATAMATRIX, text, -1, number++});
    ASSERT_EQ(modules.rows, size.rows);
    ASSERT_EQ(modules.columns, size.cols);
    const int capacity = size.checkPerBlock / 2 * size.blockCount;
    // One bit is flipped in each of the first codewords, and interleaving shares them out evenly.
    // For 52 x 52 that is 42 codewords, 21 in either block, the most that 42 check codewords can
    // correct.
    for (int i = 0; i < capacity; ++i) modules.ink[CodewordModules(size)[8 * i + i % 8]] ^= 1;
    const auto content = Decoded(modules);
    ASSERT_TRUE(content) << size.rows << " x " << size.cols;
    EXPECT_EQ(content->text, text);
    EXPECT_EQ(content->correctedCodewords, capacity);
    EXPECT_EQ(content->correctedBits, capacity);
    // A symbol of one colour must not be read, although all white gives valid blocks of zeros.
    for (const int colour : {0, 1}) {
      std::ranges::fill(modules.ink, colour);
      EXPECT_FALSE(Decoded(modules));
    }
  }
}

TEST(DataMatrixECC200, DoubtfulAndBlottedCodewordsAreErasedInEachBlock) {
  const DataMatrixSymbolGeometry& size = *FindDataMatrixSize(52, 52);  // twice 42 check codewords
  const std::string text = MixedText(150, 1, /*withBytes=*/false);
  const SymbolModules sound = EncodeSymbol({BARCODE_DATAMATRIX, text, -1, 15});
  SymbolModules blotted = sound, flipped = sound;
  std::vector<uint8_t> doubtful(sound.ink.size());
  // The 70 codewords are 35 in either block: too many for the 21 errors it can correct, but within
  // its limit of 39 erasures.
  for (const int at : CodewordModules(size).first(8 * 70)) {
    blotted.ink[at] = doubtful[at] = 1;
    flipped.ink[at] ^= 1;
  }
  EXPECT_FALSE(Decoded(flipped));
  for (const auto& content :
       {Decoded(blotted), DecodeDataMatrixECC200(size, flipped.ink, doubtful)}) {
    ASSERT_TRUE(content);
    EXPECT_EQ(content->text, text);
    // There may be more than 70, since sound codewords of 0 or 255 are erased too.
    EXPECT_GE(content->erasuresCorrected, 70);
  }
}

TEST(DataMatrixECC200, ReadsEveryEncodationAtEveryEnding) {
  std::mt19937 random(1);
  for (const std::string_view alphabet :
       {"ABCDEFGHIJKLMNOP 12.\xC1", "abcdefghijklmnop 12Q\x01\xE1", "AB12*>\r", "AB.,-()=;?@",
        "\x80\xFE\xA0", "0123456789x"}) {
    // A Base 256 field of more than 249 bytes needs two codewords for its length, which the longer
    // texts reach.
    for (const int longer : {0, 280}) {
      for (int length = 1; length < 40; ++length) {
        std::string text(longer + length, ' ');
        for (char& character : text) character = alphabet[random() % alphabet.size()];
        const auto content = Decoded(EncodeSymbol({BARCODE_DATAMATRIX, text}));
        ASSERT_TRUE(content) << text;
        EXPECT_EQ(content->text, text);
      }
    }
  }
}

TEST(DataMatrixECC200, FramingStaysOutOfTheData) {
  struct Case {
    const char* name;
    std::vector<uint8_t> codewords;
    bool gs1Mode;
    std::optional<std::string> text;
  };
  // In C40, 87 and 196 make 256 x 87 + 196 - 1 = 22467, the values 14, 1 and 27: A, a shift, FNC1.
  // The 49 after 231 unmasks to 49 - 44 = 5 bytes where two are left. The pair 250, 1 makes 64000,
  // one more than the largest.
  const Case cases[] = {
      {"ECI of one, two and three codewords",
       {241, 27, 66, 241, 130, 5, 67, 241, 200, 3, 4, 68},
       false,
       "ABC"},
      {"structured append", {233, 15, 1, 1, 232, 66, 232, 67}, true, "]d2A\035B"},
      {"FNC1 in C40", {232, 230, 87, 196, 254, 67}, true, "]d2A\035B"},
      {"FNC1 outside GS1 mode", {232, 230, 87, 196, 254, 232, 67}, false, "AB"},
      {"macro", {237, 66, 129, 70}, false, "[)>\03606\035A\036\004"},
      {"empty segments", {230, 254, 66, 67, 240, 68}, false, "ABC"},
      {"a field beyond the data", {231, 49, 1, 2}, false, std::nullopt},
      {"a pair beyond the values", {238, 250, 1}, false, std::nullopt},
      {"a shift without a character", {66, 235}, false, std::nullopt},
  };
  for (const Case& c : cases)
    EXPECT_EQ(DecodeDataMatrixText(c.codewords, c.gs1Mode), c.text) << c.name;
}

TEST(DataMatrixECC200, AnyCodewordsAreReadWithinTheirBounds) {
  std::mt19937 random(2);
  for (int trial = 0; trial < 20000; ++trial) {
    std::vector<uint8_t> codewords(random() % 12);
    for (uint8_t& codeword : codewords)
      codeword = uint8_t(random() % 2 ? random() : 230 + random() % 12);
    // A macro adds 9 characters, and a digit pair gives two for one codeword.
    EXPECT_LE(DecodeDataMatrixText(codewords, true).value_or("").size(), 9 + 2 * codewords.size());
  }
}

}  // namespace
