/*
 * Draws PDF417 symbols into synthetic images, reads them through the library's call and compares
 * the texts. On the usual path EncodeSymbol gives the modules, a test may ink or clear some of
 * them, DrawSymbol or PaintSymbol turns them into pixels, and PDF417Read holds what was reported.
 * Images with several codes are painted one code after another on an even grey ground, and blurred
 * once at the end. The expected lists have an exact length, so a symbol that is reported twice
 * fails a test just as a missed one does. The last test goes through the host's entry point
 * instead.
 */
#include "gw/pdf417.h"
#include "testing/checks.h"
#include "testing/owned.h"
#include "testing/symbols.h"

namespace {

using Texts = std::vector<std::string>;

// Reads as it is constructed. The search stops at the first symbol unless a test asks for all, so
// tests that count symbols must pass OVRA_CODE2D_SEARCH_ALL.
struct PDF417Read {
  explicit PDF417Read(const TestImage& image, uint32_t searchMode = OVRA_CODE2D_SEARCH_FIRST)
      : reports(ovraReadPDF417Barcode(image, nullptr, searchMode, &count)) {}

  // Copies the texts, so that they outlive a temporary PDF417Read. The length is passed along
  // because mixed texts may hold bytes that would end a C string.
  Texts texts() const {
    Texts all;
    for (const Code2DReport_struct& report : std::span(reports.get(), count))
      all.emplace_back(report.data, report.dataLength);
    return all;
  }

  // Written by the call that initializes `reports`. An initializer on a member declared after
  // `reports` would overwrite the result, so the order matters if one is ever added.
  uint32_t count;
  CallerResult<Code2DReport_struct> reports;
};

// Row heights count in modules: 3 modules of 3 pixels make rows of 9 pixels.
SymbolScene Scene(double degrees) { return {.moduleSize = 3, .degrees = degrees, .rowHeight = 3}; }

// The level also drives the other properties, so that seven symbols cover many combinations: odd
// levels carry bytes, levels 1 and 4 are mirrored, and the angle grows by 53 degrees a step, up to
// 318.
TEST(PDF417Reader, ReadsEachLevelAtAnyAngle) {
  for (int level = 0; level <= 6; ++level) {
    SCOPED_TRACE(level);
    const std::string text = MixedText(40, level, /*withBytes=*/level % 2);
    const SymbolModules modules = EncodeSymbol({BARCODE_PDF417, text, level, 4});
    SymbolScene scene = Scene(53 * level);
    scene.mirrored = level % 3 == 1;
    const SymbolPicture picture = DrawSymbol(modules, scene);
    const PDF417Read read(picture.image, OVRA_CODE2D_SEARCH_ALL);
    // Stops the test before the lines below look at the first report, which exists only if one was
    // found.
    ASSERT_EQ(read.texts(), Texts{text});
    EXPECT_EQ(read.reports->codeType, OVRA_CODE2D_PDF417);
    EXPECT_EQ(read.reports->rows, modules.rows);
    EXPECT_EQ(read.reports->columns, 4u);
    // They lie a module outside the ends, and above and below as far as the band reaches.
    EXPECT_LT(WorstCornerDistance(picture.corners, read.reports->corners), 15);
  }
}

// Angles begin again where its bars lie level.
TEST(PDF417Reader, ReadsASymbolThatStandsNearlyOnEnd) {
  // Both angles fall just short of a quarter turn, by 0.6 and 0.5 degrees, one for each way up.
  for (const auto& [level, columns, degrees] : {std::tuple(3, 3, 89.4), {1, 4, 269.5}}) {
    SymbolScene scene = Scene(degrees);
    scene.margin = 100;
    const SymbolModules modules = EncodeSymbol({BARCODE_PDF417, "end", level, columns});
    EXPECT_EQ(PDF417Read(DrawSymbol(modules, scene).image).texts(), Texts{"end"}) << degrees;
  }
}

// The symbol carries more than its text, such as the "017053" in its content. What is read must
// equal the data alone.
TEST(PDF417Reader, ReadsFewRowsAtAHighLevelAndLeavesFramingOut) {
  const SymbolContent content{BARCODE_PDF417, "part two", 3, 6, 0, DATA_MODE, 26, {2, 3, "017053"}};
  const SymbolModules modules = EncodeSymbol(content);
  // Guards the premise of the test: the symbol has nine rows at most, so the rows' number in its
  // indicators is 0, 1 or 2. If the encoder chose more rows, the test would prove nothing.
  ASSERT_LT((modules.rows - 1) / 3, 3);
  const PDF417Read read(DrawSymbol(modules, Scene(0)).image);
  ASSERT_EQ(read.texts(), Texts{content.data});
  EXPECT_FALSE(read.reports->binaryData);
}

// Start pattern, indicators and codewords are 17 modules wide each, so the left indicators begin
// at module 17 and the three columns at 34, 51 and 68.
TEST(PDF417Reader, CorrectsBlotsAndReadsFromTheRightAlone) {
  // Over the indicators on the left, a part of a column, and a whole column.
  for (const int left : {17, 60, 53}) {
    SymbolModules modules = EncodeSymbol({BARCODE_PDF417, "blotted", 4, 3});
    // The blot at 60 covers modules 60 to 71 and so touches the second and the third column, but
    // in four rows only. The others run through all rows.
    const int rows = left == 60 ? 4 : modules.rows;
    for (int i = 0; i < rows * 12; ++i) modules.at(i / 12, left + i % 12) = 1;
    const PDF417Read read(DrawSymbol(modules, Scene(10)).image);
    ASSERT_EQ(read.texts(), Texts{"blotted"}) << left;
    // Indicators are not among the corrected codewords. A blot on them leaves nothing to correct,
    // while one on the columns must show up in the counts.
    EXPECT_EQ(read.reports->erasures + read.reports->correctedErrors > 0, left != 17);
  }
}

// Some of the codewords that it touches are misread, and tell nothing about the next column.
TEST(PDF417Reader, CrossesAScratchAlongTheBars) {
  const std::string text = MixedText(60, 1, /*withBytes=*/false);
  const SymbolModules clean = EncodeSymbol({BARCODE_PDF417, text, 4, 10});
  // The columns begin at 34 + 17 k. Scratches at 85 and 136 start with a column and stay inside
  // it; the one at 100 covers 100 to 107 and so crosses the border at 102.
  for (const int left : {85, 100, 136}) {
    SymbolModules modules = clean;
    for (int row = 0; row < modules.rows; ++row) std::fill_n(&modules.at(row, left), 8, 1);
    EXPECT_EQ(PDF417Read(DrawSymbol(modules, Scene(0)).image).texts(), Texts{text}) << left;
  }
}

// The clean row lies at a quarter or half of the height, well inside the margins in which ends are
// not looked for.
TEST(PDF417Reader, ReadsASymbolWhoseEndsAreCleanInOneRowOnly) {
  constexpr int kDirt = 7;  // modules of stripes beside the ends of all other rows
  const SymbolModules symbol = EncodeSymbol({BARCODE_PDF417, "between stripes", 5, 2});
  for (const int cleanRow : {symbol.rows / 4, symbol.rows / 2}) {
    SymbolModules modules{symbol.rows, symbol.columns + 2 * kDirt, {}};
    for (int row = 0; row < modules.rows; ++row) {
      for (int column = 0; column < modules.columns; ++column) {
        const int fromStart = column - kDirt, fromEnd = fromStart - symbol.columns;
        const bool isInside = fromStart >= 0 && fromEnd < 0;
        // Counts modules away from the symbol, from -1 on the left and from 1 on the right. Even
        // ones are inked, so the module next to either end stays light. Without the + 1 the first
        // stripe on the right would touch the stop pattern and widen its last bar.
        const int fromSymbol = fromEnd < 0 ? fromStart : fromEnd + 1;
        modules.ink.push_back(isInside ? symbol.at(row, fromStart)
                                       : row != cleanRow && fromSymbol % 2 == 0);
      }
    }
    SymbolScene scene = Scene(20);
    // Makes the single clean row 12 pixels high.
    scene.rowHeight = 4;
    EXPECT_EQ(PDF417Read(DrawSymbol(modules, scene).image).texts(), Texts{"between stripes"})
        << cleanRow;
  }
}

TEST(PDF417Reader, AStrokeBeforeASymbolDoesNotHideIt) {
  const SymbolModules symbol = EncodeSymbol({BARCODE_PDF417, "behind a stroke", 2, 3});
  // The stroke is one module wide and takes part of the distance, which leaves 27 or 39 light
  // modules before the start pattern.
  for (const int distance : {28, 40}) {  // modules
    SymbolModules modules{symbol.rows, symbol.columns + distance, {}};
    for (int row = 0; row < modules.rows; ++row) {
      for (int column = 0; column < modules.columns; ++column)
        modules.ink.push_back(column < distance ? column == 0 : symbol.at(row, column - distance));
    }
    SymbolScene scene = Scene(0);
    scene.moduleSize = 2;
    EXPECT_EQ(PDF417Read(DrawSymbol(modules, scene).image).texts(), Texts{"behind a stroke"})
        << distance;
  }
}

// The two symbols lean by 6 degrees in opposite directions. A search for the first must stop after
// one, whichever it is; a search for all may report them in any order, hence the sorting.
TEST(PDF417Reader, ReadsSeveralSymbolsOnceEach) {
  const TestImage image = GeneratedImage<PixelU8>(520, 480, [](int, int) { return 215; });
  for (const auto& [text, y] : {std::pair("lower", 120.), {"upper", -120.}}) {
    SymbolScene scene = Scene(y / 20);
    scene.offset = {0, y};
    PaintSymbol(image, EncodeSymbol({BARCODE_PDF417, text, 4, 3}), scene);
  }
  BlurAndAddNoise(image, {});
  EXPECT_EQ(PDF417Read(image).count, 1u);
  Texts all = PDF417Read(image, OVRA_CODE2D_SEARCH_ALL).texts();
  std::ranges::sort(all);
  EXPECT_EQ(all, (Texts{"lower", "upper"}));
}

TEST(PDF417Reader, FindsAllOfManyLowSymbols) {
  struct Case {
    const char* name;
    int across, down;
    double pitchX, pitchY;  // pixels
    int width, height;
  };
  const SymbolModules modules = EncodeSymbol({BARCODE_PDF417, "low", 1, 2});
  SymbolScene scene{.moduleSize = 2, .rowHeight = 3};
  // The size in pixels: a module has 2, and a row has 3 modules of 2, which is 6.
  const double width = 2 * modules.columns, height = 6 * modules.rows;
  // The gaps are 18 pixels, or 9 modules, between symbols beneath each other, and 16 pixels, or 8
  // modules, between those side by side.
  for (const Case& c : {Case{"beneath each other", 1, 4, 0, height + 18, 1280, 960},
                        Case{"beside each other", 2, 1, width + 16, 0, 700, 200}}) {
    const TestImage image =
        GeneratedImage<PixelU8>(c.width, c.height, [](int, int) { return 215; });
    for (int i = 0; i < c.across * c.down; ++i) {
      // Centres the grid on the image: four symbols beneath each other lie at -1.5, -0.5, 0.5 and
      // 1.5 pitches.
      scene.offset = {(i % c.across - (c.across - 1) / 2.) * c.pitchX,
                      (i / c.across - (c.down - 1) / 2.) * c.pitchY};
      PaintSymbol(image, modules, scene);
    }
    BlurAndAddNoise(image, {});
    EXPECT_EQ(PDF417Read(image, OVRA_CODE2D_SEARCH_ALL).texts(), Texts(c.across * c.down, "low"))
        << c.name;
  }
}

TEST(PDF417Reader, FindsASymbolThatBarcodesOutshine) {
  const TestImage image = GeneratedImage<PixelU8>(1000, 480, [](int, int) { return 215; });
  SymbolScene scene = Scene(0);
  scene.offset = {0, 120};
  PaintSymbol(image, EncodeSymbol({BARCODE_PDF417, "beneath", 2, 3}), scene);
  // The barcodes' bars are 150 pixels high, against 9 for a row of the symbol, and there are two
  // of them.
  scene.rowHeight = 50;
  for (const double x : {-245, 245}) {
    scene.offset = {x, -120};
    PaintSymbol(image, EncodeSymbol({BARCODE_CODE128, "PARTS-LEFT"}), scene);
  }
  BlurAndAddNoise(image, {});
  EXPECT_EQ(PDF417Read(image).texts(), Texts{"beneath"});
}

// The bars of both make one strip, which begins or ends with those of the barcode.
TEST(PDF417Reader, FindsASymbolInLineWithALowerBarcode) {
  struct Case {
    double degrees, y;     // of the symbol, in pixels; the barcode lies opposite
    double shift, height;  // of the barcode, in pixels and modules
  };
  for (const Case& c : {Case{270, -200, 40, 35}, Case{90, 200, 0, 30}}) {
    const TestImage image = GeneratedImage<PixelU8>(900, 900, [](int, int) { return 215; });
    // The scene keeps its angle for the barcode, so the bars of both codes run the same way.
    SymbolScene scene = Scene(c.degrees);
    scene.offset = {0, c.y};
    PaintSymbol(image, EncodeSymbol({BARCODE_PDF417, "beside", 2, 3}), scene);
    scene.moduleSize = 2.5;
    scene.rowHeight = c.height;
    scene.offset = {-c.shift, -c.y};
    PaintSymbol(image, EncodeSymbol({BARCODE_CODE128, "PARTS"}), scene);
    BlurAndAddNoise(image, {});
    EXPECT_EQ(PDF417Read(image).texts(), Texts{"beside"}) << c.degrees;
  }
}

// Both parts leave the same gap of three rows, or 27 pixels, so distance alone cannot decide. The
// halves must give one report and the equal symbols two.
TEST(PDF417Reader, TellsTwoHalvesOfASymbolFromTwoEqualSymbols) {
  const SymbolModules whole = EncodeSymbol({BARCODE_PDF417, "twice", 5, 3});
  SymbolModules cut = whole;
  // Clears three whole rows at once, as the modules lie row after row.
  std::fill_n(&cut.at(cut.rows / 2 - 1, 0), 3 * cut.columns, 0);
  for (const double degrees : {10, 190}) {
    const PDF417Read read(DrawSymbol(cut, Scene(degrees)).image, OVRA_CODE2D_SEARCH_ALL);
    EXPECT_EQ(read.texts(), Texts{"twice"}) << degrees;
  }

  const TestImage image = GeneratedImage<PixelU8>(440, 520, [](int, int) { return 215; });
  for (const double side : {-1, 1}) {
    SymbolScene scene = Scene(0);
    // The centres are the symbol's height and three more rows apart.
    scene.offset = {0, side * (whole.rows + 3) * scene.moduleSize * scene.rowHeight / 2};
    PaintSymbol(image, whole, scene);
  }
  BlurAndAddNoise(image, {});
  EXPECT_EQ(PDF417Read(image, OVRA_CODE2D_SEARCH_ALL).texts(), (Texts{"twice", "twice"}));
}

TEST(PDF417Reader, FindsNothingInNoiseOrBars) {
  const auto bars = GeneratedImage<PixelU8>(
      200, 150, [](int x, int y) { return y > 30 && y < 120 && x % 7 < 3 ? 0 : 255; });
  for (const TestImage& image :
       {RandomImage<PixelU8>(16, 16), RandomImage<PixelU8>(17, 900), bars}) {
    const PDF417Read read(image);
    // Finding nothing is no failure: there is a result, and it is empty.
    EXPECT_TRUE(read.reports && read.count == 0);
  }
}

TEST(PDF417Reader, ServesTheHost) {
  const TestImage image = DrawSymbol(EncodeSymbol({BARCODE_PDF417, "host", 4}), Scene(0)).image;
  HostError error;
  uint32_t count = 0;
  GW_ReadPDF417Barcode(image.ref(), nullptr, OVRA_CODE2D_SEARCH_FIRST, &count, nullptr, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(count, 1u);
  // This search mode is refused for PDF417, and the host must learn of it through the error.
  GW_ReadPDF417Barcode(image.ref(), nullptr, OVRA_CODE2D_SEARCH_FIRST_THOROUGHLY, &count, nullptr,
                       &error);
  EXPECT_NE(error.Take(), kSuccess);
}

}  // namespace
