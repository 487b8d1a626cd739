/*
 * Checks the way from modules to message. Symbols from EncodeSymbol are decoded and compared by
 * text, version and corrected bits, while Model 1 is checked through its placement and block
 * tables and through bit streams written out by hand. Random modules and codewords then go through
 * the same functions with a fixed seed, so a failure comes back in every run.
 */
#include "codes/matrix/qr/decode.h"

#include <random>

#include "codes/matrix/qr/layout.h"
#include "ovra/code_sampling.h"
#include "testing/checks.h"
#include "testing/symbols.h"

namespace qr {
namespace {

ModuleGrid GridOf(const SymbolModules& modules) {
  return {modules.rows, modules.columns, modules.ink};
}

// The longest beginning of `text` that the symbol holds, give or take an eighth.
SymbolModules Fill(int symbology, int level, int version, std::string& text) {
  constexpr int kFixedMask = 8;  // spares the encoder its search
  // Drops an eighth of the text until the encoder returns modules, and leaves the caller with what
  // fitted. An empty text cannot shrink further, so the loop relies on the encoder taking some
  // beginning.
  for (;; text.resize(text.size() * 7 / 8)) {
    // Varies the mask with the symbol: version 7 at level 2 gives 9 % 8 = 1, passed as 2 << 8.
    const int mask = (version + level) % (symbology == BARCODE_QRCODE ? 8 : 4);
    auto modules = EncodeSymbol({symbology, text, level, version, (mask + 1) << kFixedMask});
    if (modules.rows > 0) return modules;
  }
}

// "0001 1" and so on, filled up with zeros.
std::vector<uint8_t> Packed(std::string bits) {
  std::erase(bits, ' ');
  std::vector<uint8_t> bytes((bits.size() + 7) / 8);
  // The first bit is the highest of byte 0, so "0001 1" becomes 0x18.
  for (size_t i = 0; i < bits.size(); ++i) bytes[i / 8] |= (bits[i] - '0') << (7 - i % 8);
  return bytes;
}

TEST(QRDecode, ReadsEveryVersionAndLevel) {
  for (int version = 1; version <= kLastVersion; ++version) {
    for (int level = 1; level <= 4; ++level) {
      std::string text = MixedText(version * (version + 6), version);
      const auto modules = GridOf(Fill(BARCODE_QRCODE, level, version, text));
      const auto decoded = DecodeCellImage(modules, OVRA_QR_ANY_MODEL, OVRA_CODE_AUTO);
      ASSERT_TRUE(decoded) << version << "-" << level;
      EXPECT_EQ(decoded->message.Text(), text);
      EXPECT_EQ(decoded->version, version);
      // One misplaced module would shift all later ones, and those of the last block.
      EXPECT_EQ(decoded->errorCount, 0u) << version << "-" << level;
    }
  }
}

TEST(QRDecode, ReadsMicroSymbolsToTheirLastSegmentAndHalfCodeword) {
  // Versions 1 and 3 end their data with the codeword of four modules that ReadCodeword shifts up.
  const SymbolContent contents[] = {
      {BARCODE_MICROQR, "98765", 1, 1},        {BARCODE_MICROQR, "A12345", 1, 2},
      {BARCODE_MICROQR, "AB-12", 2, 2},        {BARCODE_MICROQR, "12345678901234567890123", 1, 3},
      {BARCODE_MICROQR, "ab12345678", 2, 3},   {BARCODE_MICROQR, "abc1234567890ABCDE", 1, 4},
      {BARCODE_MICROQR, "x123456789XY", 2, 4}, {BARCODE_MICROQR, "Lot 77", 3, 4}};
  for (const SymbolContent& content : contents) {
    const auto decoded = DecodeCellImage(GridOf(EncodeSymbol(content)), OVRA_QR_MICRO, 0);
    ASSERT_TRUE(decoded) << content.data;
    EXPECT_EQ(decoded->message.Text(), content.data);
    EXPECT_EQ(decoded->errorCount, 0u) << content.data;
  }
}

TEST(QRDecode, DistrustsAnM1WithAHarmedFormat) {
  for (const int version : {1, 2}) {
    ModuleGrid modules = GridOf(EncodeSymbol({BARCODE_MICROQR, "123", 1, version}));
    // One wrong bit still leads to the right format but marks it doubtful, and ReadData then wants
    // three check codewords unspent. M1 has only two in all, M2 has five.
    modules.at(3, 8) ^= kModuleOn;
    EXPECT_EQ(DecodeCellImage(modules, OVRA_QR_MICRO, 0).has_value(), version == 2);
  }
}

TEST(QRDecode, Model1PlacesEveryCodewordOnce) {
  for (int version = 1; version <= kLastModel1Version; ++version) {
    const int size = SizeOfVersion(version);
    const auto places = DataModulesOf(OVRA_QR_MODEL_1, version);
    std::vector<int> uses(size * size);
    for (const DataModule& place : places) ASSERT_EQ(++uses.at(place.row * size + place.column), 1);
    for (int level = 0; level < 4; ++level) {
      const auto [blocks, data, checks] = BlockLayoutOf(OVRA_QR_MODEL_1, version, level);
      // The first codeword of Model 1 has only four modules, so four are added to count it as
      // whole. What is left over must be too little to give each block one more.
      const int spare = int(places.size() + 4) / 8 - data - blocks * checks;
      EXPECT_TRUE(spare >= 0 && spare < blocks) << version << "-" << level << ": " << spare;
    }
  }
}

TEST(QRDecode, SegmentsAndMalformedStreams) {
  // Kanji: 0x935F less 0x8140 is 0x121F, and 0x12 * 0xC0 + 0x1F gives the 13 bits of 0xD9F. After
  // FNC1, a doubled % in alphanumeric text is a plain % and a single one the separator 0x1D. The
  // damaged streams have a byte count that runs past the end, the digit group 1000, the
  // alphanumeric value 45 and a designator that is cut off.
  const struct {
    const char* bits;
    std::string text;
    Status status = kSuccess;
    QRModel_enum model = OVRA_QR_MODEL_2;
  } cases[] = {{"1000 00000010 0110110011111 1101010101010", "\x93\x5F\xE4\xAA"},
               {"0010 000000001 100110", "%"},
               {"0101 0010 000000011 11011010100 100110", "%\x1D"},
               {"0101 0100 00000001 00100101", "%"},
               {"0000 0100 00000001 01000001", "A", kSuccess, OVRA_QR_MODEL_1},
               {"0000 0111 00000011", "", kQrModel1ModeNotSupported, OVRA_QR_MODEL_1},
               {"0000", "", kQrBadDataMode},
               {"0110", "", kQrBadDataMode},
               {"0100 00000010 01000001", "", kQrDataDamaged},
               {"0001 0000000011 1111101000", "", kQrDataDamaged},
               {"0010 000000001 101101", "", kQrDataDamaged},
               {"0111 11000000", "", kQrDataDamaged}};
  for (const auto& [bits, text, status, model] : cases) {
    Message message;
    EXPECT_EQ(DecodeBitStream(Packed(bits), model, 1, message), status) << bits;
    EXPECT_EQ(message.Text(), text) << bits;
  }
}

TEST(QRDecode, SurvivesRandomModulesAndStreams) {
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    const auto model = QRModel_enum(1 + round % 3);
    // Mostly odd sizes from 11 to 33, which take in the Micro sizes and versions 1 to 4; each
    // tenth round takes any size below 180, even 0.
    const int size = round % 10 == 0 ? random() % 180 : 11 + 2 * (random() % 12);
    ModuleGrid modules;
    modules.Resize(size, size);
    for (uint8_t& module : modules.values) module = random() % 4;
    EXPECT_FALSE(DecodeCellImage(modules, model, OVRA_CODE_AUTO));

    std::vector<uint8_t> codewords(random() % 40);
    for (uint8_t& codeword : codewords) codeword = uint8_t(random() & random());
    Message message;
    (void)DecodeBitStream(codewords, model, 1 + random() % 4, message);
    // Digits are packed most densely, three in 10 bits or 2.4 per codeword.
    EXPECT_LE(message.Text().size(), 3 * codewords.size());
  }
}

}  // namespace
}  // namespace qr
