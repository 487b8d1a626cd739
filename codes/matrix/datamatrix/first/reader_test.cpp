/*
 * Tests the reader through its two exported calls, on symbols drawn with known text, angle and
 * corners. Most tests go through Read, which copies the reports and texts out and frees the
 * library's memory; the last one uses the host's call and its arrays. They cover angles,
 * polarities, the older levels, each option, dotted symbols, regions, parallel calls, refused
 * arguments and noise.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "gw.h"
#include "ovra.h"
#include "platform/services/regions/roi.h"
#include "testing/host.h"
#include "testing/old_data_matrix.h"
#include "testing/symbols.h"

namespace {

using Options = DataMatrixReadOptions_struct;
using Texts = std::vector<std::string>;
constexpr Options kAll{};  // every square symbol

// Changes one field of kAll, so that a difference in the result can be put down to that option.
Options With(uint32_t Options::*field, uint32_t value) {
  Options options = kAll;
  options.*field = value;
  return options;
}

struct Reading {
  Status status;
  std::vector<Code2DReport_struct> reports;  // without their data
  Texts texts;
};

Reading Read(const TestImage& image, const Options* options = nullptr,
             const ROI_struct* roi = nullptr) {
  // Starts at a wrong value: a call that fails must set it to 0, or the range built from a null
  // pointer below would be invalid.
  uint32_t count = 99;
  Code2DReport_struct* reports = ovraReadDataMatrixBarcode(image, roi, options, &count);
  // Null means that the call has failed or has nothing to report, and the last error tells which.
  Reading reading{reports ? kSuccess : Status(ovraGetLastError()), {reports, reports + count}, {}};
  for (const auto& report : reading.reports)
    reading.texts.emplace_back(report.data, report.dataLength);
  // The texts have been copied by now. The data pointers in the copied reports must not be
  // followed after this.
  if (reports) ovraDispose(reports);
  return reading;
}

// Sizes are numbered from 1.
SymbolModules Symbol(const std::string& text, int size) {
  return EncodeSymbol({BARCODE_DATAMATRIX, text, -1, size});
}

// The angle grows by 47 degrees with each size, which spreads the 14 symbols over all quarters of
// the circle, and odd sizes are drawn light on dark.
TEST(DataMatrixFirstGeneration, ReadsAnyAngleAndBothPolarities) {
  for (int size = 1; size <= 14; ++size) {
    // Half of the symbol's codewords leaves room for the text; the table counts from 0, the sizes
    // from 1.
    const std::string text = MixedText(kDataMatrixSizes[size - 1].totalDataCodewords / 2, size);
    SymbolScene scene{.degrees = 47.0 * size};
    if (size % 2) std::swap(scene.ink, scene.paper);
    const SymbolPicture picture = DrawSymbol(Symbol(text, size), scene);
    const Reading reading = Read(picture.image);
    ASSERT_EQ(reading.texts, Texts{text}) << size;
    const Code2DReport_struct& report = reading.reports[0];
    EXPECT_EQ(report.codeType, OVRA_CODE2D_DATA_MATRIX_ECC_200);
    EXPECT_EQ(report.rows, kDataMatrixSizes[size - 1].rows);
    for (int i = 0; i < 4; ++i) {
      // Reports begin at the finder corner, which is number 3 in the drawn picture, so report
      // corners 0, 1, 2, 3 are held against 3, 0, 1, 2.
      const PointFloat truth = picture.corners[(i + 3) % 4], found = report.corners[i];
      EXPECT_LT(std::hypot(found.x - truth.x, found.y - truth.y), scene.moduleSize) << size;
    }
  }
}

TEST(DataMatrixFirstGeneration, ReadsTheOlderLevelsWithAWrongModule) {
  // `type` moves on by one with each level, so the test also holds the codes to the order of the
  // levels.
  for (uint32_t type = OVRA_CODE2D_DATA_MATRIX_ECC_000; const int level : {0, 50, 80, 100, 140}) {
    SymbolModules modules{21, 21, OldDataMatrixModules("AB12", level, 21)};
    // Level 0 has no error correction and stays whole. From the others one flipped module has to
    // come back as exactly one corrected error.
    if (level > 0) modules.at(5, 7) ^= 1;
    const Reading reading = Read(DrawSymbol(modules, {.degrees = 2.0 * level + 10}).image);
    ASSERT_EQ(reading.texts, Texts{"AB12"}) << level;
    EXPECT_EQ(reading.reports[0].codeType, type++);
    EXPECT_EQ(reading.reports[0].correctedErrors, level > 0);
  }
}

TEST(DataMatrixFirstGeneration, OptionsDecideWhatIsRead) {
  struct Case {
    const char* name;
    int size;
    SymbolScene scene;
    // The same picture must be read with the first set and give no text with the second. Empty
    // braces mean all fields zero, as in kAll.
    Options reads, misses;
  };
  // Modules of 2.8 pixels are below the 4 under which a failed crop may be doubled. The last
  // symbol is read when the thorough search adds the whole image as a region, and missed without
  // that.
  const Case cases[] = {
      {"polarity",
       4,
       {.degrees = 20},
       With(&Options::polarity, OVRA_CODE2D_DARK_ON_LIGHT),
       With(&Options::polarity, OVRA_CODE2D_LIGHT_ON_DARK)},
      {"family",
       4,
       {.degrees = 20},
       With(&Options::eccKind, OVRA_CODE2D_ECC_200_ONLY),
       With(&Options::eccKind, OVRA_CODE2D_ECC_000_140_ONLY)},
      {"rectangle", 28, {.degrees = 100}, With(&Options::rectangular, 1), {}},
      {"slimmest rectangle", 26, {.degrees = 37}, With(&Options::rectangular, 1), {}},
      {"small modules",
       6,
       {.moduleSize = 2.8, .degrees = 200, .blur = 0.5},
       {},
       With(&Options::polarity, OVRA_CODE2D_LIGHT_ON_DARK)},
      {"too small for a region",
       1,
       {.moduleSize = 4, .degrees = 29},
       With(&Options::searchMode, OVRA_CODE2D_SEARCH_FIRST_THOROUGHLY),
       {}},
  };
  for (const Case& c : cases) {
    const TestImage image = DrawSymbol(Symbol("123456", c.size), c.scene).image;
    EXPECT_EQ(Read(image, &c.reads).texts, Texts{"123456"}) << c.name;
    EXPECT_EQ(Read(image, &c.misses).texts, Texts{}) << c.name;
  }
}

TEST(DataMatrixFirstGeneration, TheWideSearchJoinsDots) {
  constexpr int kFine = 5;  // a dot fills three fifths of its module
  const SymbolModules modules = Symbol("dots", 4);
  SymbolModules dots{modules.rows * kFine, modules.columns * kFine, {}};
  for (int y = 0; y < dots.rows; ++y) {
    for (int x = 0; x < dots.columns; ++x) {
      // Of the cells 0 to 4 of a module, x % 5 % 4 is nonzero for 1, 2 and 3, so a gap of two
      // cells parts neighbouring dots.
      dots.ink.push_back(modules.at(y / kFine, x / kFine) && x % kFine % 4 && y % kFine % 4);
    }
  }
  const Options wide = With(&Options::wideLocate, 1);
  // Two slants, 10 and 25 degrees, in each of the four quarter turns, so that the finder corner
  // takes every position.
  for (const double degrees : {10, 25, 100, 115, 190, 205, 280, 295}) {
    const SymbolPicture picture = DrawSymbol(dots, {.moduleSize = 1.6, .degrees = degrees});
    const Reading reading = Read(picture.image, &wide);
    ASSERT_EQ(reading.texts, Texts{"dots"}) << degrees;
    const PointFloat finder = reading.reports[0].corners[0], truth = picture.corners[3];
    // One module: five cells of 1.6 pixels make 8.
    EXPECT_LT(std::hypot(finder.x - truth.x, finder.y - truth.y), 8) << degrees;
  }
}

// Six symbols, "0" to "5", in three columns 220 pixels apart.
TestImage Tray() {
  const TestImage tray =
      GeneratedImage<PixelU8>(660, 440, [](int, int) { return SymbolScene{}.paper; });
  for (int i = 0; i < 6; ++i) {
    // Offsets count from the centre of the image. Symbol 5 gets 220 and 110, which puts its centre
    // at 330 + 220 = 550 and 220 + 110 = 330.
    PaintSymbol(tray, Symbol(std::to_string(i), 2 + i),
                {.degrees = 55.0 * i, .offset = {220.0 * (i % 3 - 1), 220.0 * (i / 3) - 110}});
  }
  // Done once after all symbols are painted, so that none is blurred twice.
  BlurAndAddNoise(tray, {});
  return tray;
}

// Three calls share one image at the same time. The matcher also fails on a symbol that is
// reported twice.
TEST(DataMatrixFirstGenerationThreads, EachSymbolOfATrayIsReadOnce) {
  const TestImage tray = Tray();
  const auto readAll = [&] {
    EXPECT_THAT(Read(tray, &kAll).texts,
                testing::UnorderedElementsAre("0", "1", "2", "3", "4", "5"));
  };
  // The threads are joined before the tray is destroyed, as it was declared first.
  const std::jthread first(readAll), second(readAll);
  EXPECT_EQ(Read(tray).texts.size(), 1);
}

TEST(DataMatrixFirstGeneration, ARegionSelectsSymbolsWhereverItLies) {
  const TestImage tray = Tray();
  // The cell of symbol 5, the last one painted.
  const Rect_struct lastCell{.top = 220, .left = 440, .height = 220, .width = 220};
  const AutoROI rectangle, oval, outside, line;
  ThrowIfError(AddRectContour(rectangle, lastCell));
  ThrowIfError(AddOvalContour(oval, lastCell));
  ThrowIfError(AddOvalContour(outside, {.top = -50, .left = -50, .height = 20, .width = 20}));
  ThrowIfError(AddLineContour(line, {0, 0}, {99, 99}));
  const Options dark = With(&Options::polarity, OVRA_CODE2D_DARK_ON_LIGHT);
  for (const ROI_struct* roi : {rectangle.get(), oval.get()}) {
    const Reading reading = Read(tray, &dark, roi);
    ASSERT_EQ(reading.texts, Texts{"5"});
    const PointFloat* corners = reading.reports[0].corners;
    // The middle of a diagonal is the symbol's centre, here in pixels of the whole image and not
    // of the region.
    EXPECT_NEAR((corners[0].x + corners[2].x) / 2, 550, 3);
    EXPECT_NEAR((corners[0].y + corners[2].y) / 2, 330, 3);
  }
  // An oval entirely off the image does not restrict the search: all six symbols are read.
  EXPECT_EQ(Read(tray, &kAll, outside).texts.size(), 6);
  // The oval that worked with a fixed polarity is refused when either polarity is allowed. A line
  // is refused as a region.
  EXPECT_EQ(Read(tray, &kAll, oval).status, kCode2dNoPolarity);
  EXPECT_EQ(Read(tray, &kAll, line).status, kBadRegion);
}

TEST(DataMatrixFirstGeneration, RefusesBadImagesAndOptions) {
  EXPECT_EQ(Read(TestImage()).status, kNoPixels);
  EXPECT_EQ(Read(TestImage(OVRA_IMAGE_U16, 20, 20)).status, kTypeNotSupported);
  // The fields are put right one by one from the left, and the error must name the first that is
  // still wrong. The last set holds the highest values accepted.
  const std::pair<Options, Status> cases[] = {
      {{3, 3, 2, 2, 3}, kCode2dBadSearchMode},       {{2, 3, 2, 2, 3}, kCode2dBadPolarityOption},
      {{2, 2, 2, 2, 3}, kCode2dBadWideSearchOption}, {{2, 2, 1, 2, 3}, kCode2dBadShape},
      {{2, 2, 1, 1, 3}, kCode2dBadEccOption},        {{2, 2, 1, 1, 2}, kSuccess}};
  for (const auto& [options, status] : cases)
    EXPECT_EQ(Read(TestImage(OVRA_IMAGE_U8, 15, 200), &options).status, status);
}

TEST(DataMatrixFirstGeneration, BlocksOfNoiseHoldNothing) {
  // A fixed seed repeats the same blocks in each run.
  std::mt19937 random(1);
  for (uint32_t trial = 0; trial < 60; ++trial) {
    const int rows = 1 + random() % 30, columns = trial % 2 ? rows : 1 + random() % 30;
    SymbolModules noise{rows, columns, std::vector<uint8_t>(rows * columns)};
    for (uint8_t& module : noise.ink) module = random() & 1;
    const SymbolScene scene{
        .moduleSize = 1. + random() % 6, .degrees = 15. * trial, .margin = 1. + random() % 30};
    // The divisors make the options vary independently of each other: trial 7 is square, with the
    // wide search and rectangles on and 1 as the kind of code.
    const Options options{OVRA_CODE2D_SEARCH_FIRST_THOROUGHLY, 0, trial / 2 % 2, trial / 4 % 2,
                          trial % 3};
    const Reading reading = Read(DrawSymbol(noise, scene).image, &options);
    EXPECT_EQ(reading.status, kSuccess);
    EXPECT_EQ(reading.texts, Texts{});
  }
}

TEST(DataMatrixFirstGeneration, TheHostGetsBytesAndAClosedOutline) {
  // The length is given because the text holds a zero byte, at which it would otherwise end.
  const std::string text("a\0\xE9", 3);
  const TestImage image = DrawSymbol(Symbol(text, 4), {.degrees = 30}).image;
  const HostArray<GW_Code2DReport> reports;
  HostError error;
  uint32_t count = 0;
  GW_ReadDataMatrixBarcode(image.ref(), nullptr, &kAll, &count, reports, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  ASSERT_EQ(count, 1);
  const GW_Code2DReport report = reports.elements().at(0);
  EXPECT_TRUE(report.binaryData);
  EXPECT_EQ(report.columns, 16);
  EXPECT_THAT(HostElements<char>(report.data), testing::ElementsAreArray(text));
  const auto corners = HostElements<PointFloat>(report.corners);
  // The host gets the first corner again as a fifth point, which closes the outline.
  ASSERT_EQ(corners.size(), 5);
  EXPECT_EQ(corners[4].x, corners[0].x);
  EXPECT_EQ(corners[4].y, corners[0].y);

  // The array still holds the report from before. A call that finds nothing must empty it.
  GW_ReadDataMatrixBarcode(TestImage(OVRA_IMAGE_U8, 20, 20).ref(), nullptr, &kAll, &count, reports,
                           &error);
  EXPECT_EQ(count, 0);
  EXPECT_TRUE(reports.elements().empty());
}

}  // namespace
