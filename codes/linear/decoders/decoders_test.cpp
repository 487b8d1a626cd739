/*
 * Checks the path from element widths to text by encoding known content, distorting its widths as
 * ink and round surfaces would, and comparing what is read with what was written. Decode is the
 * usual route: it scales the widths to pixels, converts them to units for one symbology and
 * decodes those units. Widths that are random or come from something else have to fail, lose
 * confidence or at least end in a consistent result. The last tests feed the trimming, which cuts
 * a scan down to the symbol, and check how many elements are left.
 */
#include "codes/linear/decoders/symbologies.h"

#include <set>

#include "codes/linear/scan/trimming.h"
#include "testing/barcode_labels.h"
#include "testing/checks.h"

namespace {

using namespace barcode;

// Derives from Reading so that DecodeUnits can fill it directly, while the units stay at hand for
// a look at the check value.
struct Decoded : Reading {
  Status status;
  UnitWidths units;
};

// At three pixels a module, with ink that has spread.
Decoded Decode(uint32_t type, std::vector<double> widths, bool validate = false) {
  // Even elements are bars and grow, odd ones are spaces and shrink: a width of 2 becomes 6.4
  // pixels as a bar and 5.6 as a space.
  for (size_t i = 0; i < widths.size(); ++i) widths[i] = 3 * widths[i] + (i % 2 ? -0.4 : 0.4);
  Decoded result;
  result.status = NormalizeBarSpaceWidths(*FindSymbology(type), widths, result.units);
  // After a failed conversion the reading keeps its defaults, with a confidence of 0, which
  // AnyWidthsEndCleanly relies on.
  if (result.status == kSuccess)
    result.status = DecodeUnits(*FindSymbology(type), result.units, validate, result);
  return result;
}

TEST(BarcodeDecoders, ReadWhatTheEncoderWrites) {
  std::set<int> dataBarChecks;
  std::set<std::string> code128Checks;
  for (const LabelKind& kind : kLabelKinds) {
    for (uint32_t seed = 0; seed < (kind.wide ? 100 : 1000); ++seed) {
      // Odd seeds of the wide kinds add a check and have it validated; the label and the decoder
      // must agree on this.
      const bool withCheck = seed % 2 && kind.wide;
      const Label label = RandomLabel(kind, seed, withCheck);
      const Decoded read = Decode(kind.type, label.widths, withCheck);
      ASSERT_EQ(read.status, kSuccess) << kind.name << ' ' << label.text;
      ASSERT_EQ(WholeText(kind.type, read.text, read.firstCharacter, read.secondCharacter),
                label.text)
          << kind.name;
      // Exact equality is meant: without mismatches ComputeConfidence returns the constant and
      // calculates nothing.
      ASSERT_EQ(read.confidence, 1000) << kind.name << ' ' << label.text;
      if (kind.type == OVRA_BARCODE_DATABAR_LIMITED) dataBarChecks.insert(read.units.checkValue);
      if (kind.type == OVRA_BARCODE_CODE128) code128Checks.insert(read.checkText);
    }
  }
  // The random labels have to reach each check value, 89 for DataBar Limited and 103 for Code 128,
  // so that no row goes unread. Fewer seeds may miss some.
  EXPECT_EQ(dataBarChecks.size(), 89u);
  EXPECT_EQ(code128Checks.size(), 103u);
}

// Each code stands once among lower-case letters and once among control characters, and the digits
// at the end can be packed in pairs by Code 128. An octal escape takes at most three digits, so
// \005 ends before the 1.
TEST(BarcodeDecoders, ExpandAllOfAscii) {
  for (const uint32_t type : {OVRA_BARCODE_CODE93, OVRA_BARCODE_CODE128}) {
    for (int code = 0; code < 128; ++code) {
      // Single characters of the other code set are shifted.
      const std::string text =
          std::string("ab") + char(code) + "cd\1\2\3" + char(code) + "\4\0051234567890";
      EXPECT_EQ(Decode(type, LabelOf(KindOf(type), text).widths).text, text) << type;
    }
  }
}

TEST(BarcodeDecoders, SpreadTheirResultsOverTheFields) {
  struct Case {
    uint32_t type;
    SymbolContent content;
    std::string text, check;
    char first = 0, second = 0;
  };
  // EAN-8 drops the leading 0 that UPC-A keeps, hence '9', '1' against '0', '0'. The first
  // character of the GS1 cases is the code 1, not the digit. Pharmacode has its two ends here: two
  // narrow bars make 3 and sixteen wide ones 131070. DataBar Limited loses the zeros in front
  // because its item is read as a number.
  for (const Case& c :
       {Case{OVRA_BARCODE_EAN13, {BARCODE_EANX, "412345678901"}, "2345678901", "8", '4', '1'},
        Case{OVRA_BARCODE_UPCA, {BARCODE_UPCA, "07345612345"}, "7345612345", "6", '0', '0'},
        Case{OVRA_BARCODE_EAN8, {BARCODE_EANX, "9123456"}, "23456", "8", '9', '1'},
        Case{OVRA_BARCODE_CODE93, {BARCODE_CODE93, "A"}, "A", "AU"},
        Case{OVRA_BARCODE_CODE128, {BARCODE_GS1_128, "[10]12[11]240101"}, "101211240101", "=", 1},
        Case{OVRA_BARCODE_CODE128, {BARCODE_GS1_128, "[10]LOT[21]A5b"}, "10LOT21A5b", "O", 1},
        Case{OVRA_BARCODE_MSI, {BARCODE_MSI_PLESSEY, "1234", -1, 1}, "1234", "4"},
        Case{OVRA_BARCODE_PHARMACODE, {BARCODE_PHARMA, "3"}, "3", ""},
        Case{OVRA_BARCODE_PHARMACODE, {BARCODE_PHARMA, "131070"}, "131070", ""},
        Case{OVRA_BARCODE_DATABAR_LIMITED,
             {BARCODE_DBAR_LTD, "0001234567890"},
             "1234567890",
             "5",
             '0'}}) {
    const Decoded read = Decode(c.type, ElementsOf(EncodeSymbol(c.content)));
    EXPECT_EQ(std::tie(read.text, read.checkText, read.firstCharacter, read.secondCharacter),
              std::tie(c.text, c.check, c.first, c.second));
  }
}

// The left character has the value 1000776 and the right one 0, so the item is 1000776 * 2013571 =
// 2015133531096, exactly kLinkageOffset. This pins the comparison there to include equality.
TEST(BarcodeDecoders, ALinkedItemMayBeZero) {
  std::vector<double> widths;
  for (const char digit : std::string_view("111111111115254112111121122111111111111616311"))
    widths.push_back(digit - '0');
  const Decoded read = Decode(OVRA_BARCODE_DATABAR_LIMITED, widths);
  EXPECT_EQ(read.text, "0");
  EXPECT_EQ(read.firstCharacter, '1');
}

TEST(BarcodeDecoders, APharmacodeMayHaveNarrowBarsWiderThanItsSpaces) {
  std::vector<double> widths = LabelOf(KindOf(OVRA_BARCODE_PHARMACODE), "96705").widths;
  // Half a module is 1.5 pixels, to which Decode adds 0.4, so each bar ends up 1.9 pixels too wide
  // and each space as much too narrow.
  for (size_t i = 0; i < widths.size(); ++i) widths[i] += i % 2 ? -0.5 : 0.5;
  EXPECT_EQ(Decode(OVRA_BARCODE_PHARMACODE, widths).text, "96705");
}

TEST(BarcodeDecoders, AMismatchCostsAShareOfTheConfidence) {
  Label label = LabelOf(KindOf(OVRA_BARCODE_CODE39), "A");
  // Turns the narrow first bar into a wide one. The three characters and two gaps then measure 39
  // units instead of 38, one of them a mismatch, and the share of Code 39 is 18.
  label.widths[0] = 2;
  EXPECT_DOUBLE_EQ(Decode(OVRA_BARCODE_CODE39, label.widths).confidence,
                   1000.0 * 38 / 39 * 17 / 18);
}

TEST(BarcodeDecoders, WidthsThatOnlyResembleTwoKindsAreNoSureReading) {
  struct Case {
    const char* name;
    uint32_t type;
    std::vector<double> widths;
  };
  for (const auto& [name, type, widths] :
       {Case{"columns of a QR code",
             OVRA_BARCODE_INTERLEAVED_2_OF_5,
             {7.0, 7.4, 16.4, 6.8, 6.9, 6.6, 6.2, 11.7, 20.2, 18.8, 32.9, 26.3, 6.7, 6.6, 20.4, 7.1,
              6.6}},
        Case{"its finder patterns",
             OVRA_BARCODE_INTERLEAVED_2_OF_5,
             {6.7, 3.6, 6.4, 3.5, 6.8, 8.3, 11.6, 2.1, 16.5, 10.0, 17.6, 5.0, 9.5, 5.1, 18.3, 4.3,
              9.7}},
        Case{"even stripes", OVRA_BARCODE_MSI, {3.2, 2.8, 2.9, 3.1, 2.9, 3.1, 2.9,
                                                3.1, 2.9, 3.1, 2.9, 3.1, 2.9, 3.1,
                                                2.9, 3.1, 2.9, 3.1, 2.9, 3.1, 2.9}}}) {
    // These widths skip Decode, as they are uneven already. Both statuses are dropped because
    // failing is as good as a doubtful reading; only full confidence would be wrong.
    UnitWidths units;
    Reading reading;
    (void)NormalizeBarSpaceWidths(*FindSymbology(type), widths, units);
    (void)DecodeUnits(*FindSymbology(type), units, false, reading);
    EXPECT_LT(reading.confidence, kFullConfidence) << name;
  }
}

TEST(BarcodeDecoders, SpreadInkAndRoundBottlesLeaveAReadingSure) {
  std::vector<double> spread = LabelOf(KindOf(OVRA_BARCODE_MSI), "1000").widths;
  // Together with the ink in Decode this is a full pixel: a bar of one module measures 4 pixels
  // and a space of one module 2.
  for (size_t i = 0; i < spread.size(); ++i) spread[i] += i % 2 ? -0.2 : 0.2;
  EXPECT_EQ(Decode(OVRA_BARCODE_MSI, spread).confidence, 1000);

  struct Case {
    LabelKind kind;
    double bend;
  };
  for (const auto& [kind, bend] :
       {Case{{"", OVRA_BARCODE_INTERLEAVED_2_OF_5, BARCODE_C25INTER, 3}, 0.8},
        Case{{"", OVRA_BARCODE_DATABAR_LIMITED, BARCODE_DBAR_LTD}, 0.4}}) {
    std::vector<double> bent = LabelOf(kind, "12345678").widths;
    for (size_t i = 0; i < bent.size(); ++i) {
      const double fromMiddle = 2.0 * double(i) / double(bent.size() - 1) - 1;
      // Narrows the elements towards both ends as the side of a cylinder does. The middle keeps
      // its width, and the outermost shrink to sqrt(1 - 0.8) = 0.45 or sqrt(1 - 0.4) = 0.77 of
      // theirs.
      bent[i] *= std::sqrt(1 - bend * fromMiddle * fromMiddle);
    }
    EXPECT_EQ(Decode(kind.type, bent).text, "12345678");
    EXPECT_EQ(Decode(kind.type, bent).confidence, 1000) << kind.type;
  }
}

// Their widths give a right check value by chance.
TEST(BarcodeDecoders, TheBarsOfAnotherLabelAreNoDataBarLimited) {
  for (const char* number : {"130366846017", "206778526096", "507946844556", "140286846449"}) {
    const Label label = LabelOf(KindOf(OVRA_BARCODE_EAN13), number);
    EXPECT_NE(Decode(OVRA_BARCODE_DATABAR_LIMITED, label.widths).status, kSuccess) << number;
  }
}

TEST(BarcodeDecoders, AnyWidthsEndCleanly) {
  std::mt19937 random(1);
  for (int round = 0; round < 30000; ++round) {
    // An odd count, from 1 to 71, so that the widths begin and end with a bar. One in 40 may be
    // anything from 0 to 299.
    std::vector<double> widths(1 + 2 * (random() % 36));
    for (double& width : widths) width = random() % 40 == 0 ? random() % 300 : 1 + random() % 3;
    // The types are the bits 0 to 10. As 11 is odd, each type meets both values of `validate`.
    const Decoded read = Decode(1 << round % 11, widths, round % 2);
    // A success needs some text, except for the type 1 << 3, and a failure must leave the
    // confidence at 0.
    ASSERT_TRUE(read.status == kSuccess ? !read.text.empty() || round % 11 == 3
                                        : read.confidence == 0);
  }
}

TEST(BarcodeTrimming, CutsInterleavedDigitsOnlyAtAWideSpace) {
  const Symbology& symbology = *FindSymbology(OVRA_BARCODE_INTERLEAVED_2_OF_5);
  std::vector<double> widths = LabelOf(KindOf(symbology.type), "123456").widths;
  const size_t symbol = widths.size();
  widths.insert(widths.end(), {2, 2, 2, 2});
  EXPECT_TRUE(TrimToGuardPatterns(widths, {1, 1}, symbology).empty());
  // The symbol has an odd number of elements, so this index is the space right after it. At 2
  // units nothing is accepted; 4 is the leastMargin in the symbology's row.
  widths[symbol] = 4;
  EXPECT_EQ(TrimToGuardPatterns(widths, {1, 1}, symbology).size(), symbol);
}

TEST(BarcodeTrimming, FindsTheGuardsOfCode39WhereInkHasSpread) {
  const Symbology& symbology = *FindSymbology(OVRA_BARCODE_CODE39);
  std::vector<double> widths = LabelOf(KindOf(symbology.type), "INK 39").widths;
  // Makes wide elements three units of 6 pixels, then spreads the ink: narrow bars measure 8.4
  // pixels but narrow spaces only 3.6, so one common unit would not fit both.
  for (size_t i = 0; i < widths.size(); ++i)
    widths[i] = 6 * ((widths[i] > 1 ? 3 : 1) + (i % 2 ? -0.4 : 0.4));
  UnitWidths scratch;
  const NarrowWidths unit = EstimateUnitWidths(widths, scratch);
  EXPECT_EQ(TrimToGuardPatterns(widths, unit, symbology).size(), widths.size());
}

TEST(BarcodeTrimming, KeepsTheWideSpacesOfDataBarLimited) {
  std::vector<double> widths = LabelOf(KindOf(OVRA_BARCODE_DATABAR_LIMITED), "12048206").widths;
  // Makes sure that the label still has the space this test is about, 8 modules wide and inside
  // the right data character, where trimming could take it for a margin.
  ASSERT_EQ(widths[39], 8);
  for (const double spread : {0.4, 0.0, -0.4}) {
    std::vector<double> printed = widths;
    for (size_t i = 0; i < printed.size(); ++i) printed[i] += i % 2 ? -spread : spread;
    EXPECT_EQ(IsolateDataBarLimited(printed, EstimateNarrowWidths(printed)).size(), widths.size())
        << spread;
  }
}

}  // namespace
