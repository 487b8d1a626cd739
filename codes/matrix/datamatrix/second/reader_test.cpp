/*
 * Checks the reader on drawn symbols, whose text, corners and colours are known. Most tests go
 * through DataMatrixReader with one or a few settings changed; two call a locating stage directly,
 * and one calls the exported C and host functions. Failures count as much as finds here: several
 * cases expect that a symbol is refused. The last two tests cover threads, where the order of
 * attempts must not depend on the number of cores.
 */
#include "codes/matrix/datamatrix/second/stages.h"
#include "gw/data_matrix.h"
#include "platform/services/images/convert.h"
#include "testing/checks.h"
#include "testing/data_matrix_reads.h"
#include "testing/old_data_matrix.h"
#include "testing/regions.h"

namespace {

// Encoded once and shared by the tests. The initialisation of a local static is safe across
// threads.
const SymbolModules& Hello() {
  static const SymbolModules modules = EncodeSymbol({BARCODE_DATAMATRIX, "Hello, line 7", -1, 4});
  return modules;
}
constexpr char kHello[] = "Hello, line 7";

TEST(DataMatrixReader, ReadsAnyAngleColourAndHand) {
  struct Case {
    int rows, columns;
    double degrees;
    bool light, mirrored, sizeGiven;
    double rowHeight = 1;
  };
  // The cases mix sizes, turns, colours and hands. Three give the size in advance, and the last of
  // these has rows of 0.8 of the module width.
  for (const Case& c : {Case{10, 10, 0, false, false, false}, Case{14, 14, 100, true, false, false},
                        Case{20, 20, 225, false, true, false}, Case{32, 32, 290, true, true, false},
                        Case{12, 26, 20, false, false, false}, Case{16, 36, 80, false, true, false},
                        Case{12, 36, 190, true, true, true}, Case{72, 72, 3, false, false, true},
                        Case{12, 26, 20, false, false, true, 0.8}}) {
    SCOPED_TRACE(testing::Message() << c.rows << " x " << c.columns);
    const auto [text, modules] = FillDataMatrix(c.rows, c.columns);
    const auto [image, corners] = DrawSymbol(modules, {.degrees = c.degrees,
                                                       .rowHeight = c.rowHeight,
                                                       .ink = c.light ? 215 : 40,
                                                       .paper = c.light ? 40 : 215,
                                                       .mirrored = c.mirrored,
                                                       .margin = 25});
    DataMatrixReader reader;
    // Has to be set for the rectangles whose size is not given; with a given size the counts
    // decide.
    reader.symbol.rectangle = c.rows != c.columns;
    if (c.sizeGiven) reader.symbol.rows = c.rows, reader.symbol.columns = c.columns;
    const auto report = reader.Read(image);
    ASSERT_EQ(TextOf(report), text);
    // The polarity is compared with the flag itself, so light on dark has to be reported as 1.
    EXPECT_EQ(
        std::tuple(report->rows, report->columns, report->ecc, report->polarity, report->mirrored),
        std::tuple(c.rows, c.columns, 200, c.light, c.mirrored));
    EXPECT_LT(WorstCornerDistance(corners, report->corners), 1.5);
    // The place of one particular corner in the report is checked for the symbols that are not
    // mirrored.
    if (!c.mirrored) {
      EXPECT_LT(SegmentLength(corners[3], report->corners[3]), 1.5);
    }
    // Rows of 0.8 mean modules wider than high, so the ratio expected is 1 / 0.8 = 1.25.
    EXPECT_NEAR(report->aspectRatio, 1 / c.rowHeight, 0.02);
  }
}

TEST(DataMatrixReader, ReadsTheOlderLevelsWithAWrongModule) {
  for (const int level : {0, 50, 80, 100, 140}) {
    SymbolModules modules{21, 21, OldDataMatrixModules("AB12", level, 21)};
    // Level 0 cannot correct anything, so its symbol stays whole. In the others one module is
    // flipped, and exactly one corrected error is expected below.
    if (level != 0) modules.ink[ECC000140StreamModules(21)[60]] ^= 1;
    // The turn grows with the level, from 12 to 152 degrees, and one level is also mirrored.
    const auto report = DataMatrixReader().Read(
        DrawSymbol(modules, {.degrees = 12.0 + level, .mirrored = level == 80}).image);
    ASSERT_EQ(TextOf(report), "AB12") << level;
    EXPECT_EQ(report->ecc, level);
    EXPECT_EQ(report->correctedErrors, level != 0);
  }
}

TEST(DataMatrixReader, ErasuresCountUnlessLuckCouldHaveDoneAsWell) {
  struct Case {
    int side;
    uint32_t erasures, errors;
    bool read;
  };
  // An erasure costs one check codeword and an error two. A 12 by 12 symbol has 7, so 4 erasures
  // and 1 error, at a cost of 6, would fit, yet they must be refused. In the 14 by 14 cases the
  // cost is 10 of 10 both times, but 2 erasures with 4 errors pass and 4 with 3 do not.
  for (const Case& c :
       {Case{12, 4, 0, true}, Case{12, 4, 1, false}, Case{10, 2, 1, false}, Case{14, 2, 4, true},
        Case{14, 4, 3, false}, Case{18, 6, 4, true}, Case{20, 8, 5, true}}) {
    SCOPED_TRACE(testing::Message() << c.side << ": " << c.erasures << " and " << c.errors);
    auto [text, modules] = FillDataMatrix(c.side, c.side);
    const std::span<const uint16_t> places = CodewordModules(*FindDataMatrixSize(c.side, c.side));
    // A codeword has 8 modules, so 4 erasures blacken the first 32 places.
    for (const int place : places.first(8 * c.erasures)) modules.ink[place] = 1;
    // The errors begin two codewords after the erasures and flip one module each. With 4 erasures
    // the first is at place 8 * 6 = 48.
    for (uint32_t i = 0; i < c.errors; ++i) modules.ink[places[8 * (c.erasures + 2 + i)]] ^= 1;
    const auto report = DataMatrixReader().Read(DrawSymbol(modules).image);
    EXPECT_EQ(TextOf(report), c.read ? text : "(not found)");
    EXPECT_EQ(report->erasures, c.read ? c.erasures : 0);
    // An unread symbol leaves the fill setting automatic in the report; a read one settles it.
    EXPECT_EQ(report->cellFill == OVRA_CODE_AUTO, !c.read);
  }
}

TEST(DataMatrixReader, AnErasedZeroUsesUpACheckCodewordToo) {
  // The first check codeword of this text is 0.
  SymbolModules modules = EncodeSymbol({BARCODE_DATAMATRIX, "A194", -1, 2});
  const std::span<const uint16_t> places = CodewordModules(*FindDataMatrixSize(12, 12));
  // Blackens the last three codewords, and the next line puts one error into the first. That costs
  // 3 + 2 = 5 of the 7 check codewords, and still the symbol must not be read.
  for (const int place : places.last(3 * 8)) modules.ink[place] = 1;
  modules.ink[places[0]] ^= 1;
  EXPECT_EQ(TextOf(DataMatrixReader().Read(DrawSymbol(modules).image)), "(not found)");
}

TEST(DataMatrixReader, ReadsEachPixelTypeAlsoSharpened) {
  const TestImage grey = DrawSymbol(Hello(), {.degrees = 30}).image;
  for (const uint32_t type :
       {OVRA_IMAGE_I16, OVRA_IMAGE_RGB32, OVRA_IMAGE_HSL32, OVRA_IMAGE_RGBU64}) {
    const TestImage image(type);
    ThrowIfError(Convert(grey, image));
    DataMatrixReader reader;
    // The channels of this type have 16 bits, so the contrast is larger and the threshold is
    // scaled with it, from 30 to 7680.
    if (type == OVRA_IMAGE_RGBU64) reader.search.edgeThreshold *= 256;
    EXPECT_EQ(TextOf(reader.Read(image)), kHello) << type;
    reader.advanced = {{OVRA_DATA_MATRIX_SHARPEN, 1}};
    EXPECT_EQ(TextOf(reader.Read(image)), kHello) << type;
  }
  // An unsupported type has to end in a status, not in a report without a symbol.
  EXPECT_EQ(Outcome(bool(DataMatrixReader().Read(TestImage(OVRA_IMAGE_U16, 9, 9)))),
            kTypeNotSupported);
}

TEST(DataMatrixReader, OptionsNarrowTheSearch) {
  // One dark, unmirrored square symbol turned by 92 degrees serves all the cases, so each setting
  // that excludes one of these traits must make the read fail.
  const TestImage image = DrawSymbol(Hello(), {.degrees = 92}).image;
  const AutoROI around = RegionOf({{OVRA_CONTOUR_RECT, {20, 20, 160, 160}}});
  const AutoROI beside = RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 70, 170}}});
  using R = DataMatrixReader;
  // Each change is made to a new reader, so no case affects the next.
  const std::pair<bool, std::function<void(R&)>> cases[] = {
      {true, [&](R& r) { r.roi = around; }},
      {false, [&](R& r) { r.roi = beside; }},
      {true, [](R& r) { r.search.rotationMode = 2; }},
      {false, [](R& r) { r.search.rotationMode = 4; }},
      {false, [](R& r) { r.symbol.polarity = OVRA_CODE_LIGHT_ON_DARK; }},
      {false, [](R& r) { r.symbol.mirror = 1; }},
      {false, [](R& r) { r.symbol.ecc = 100; }},
      {false, [](R& r) { r.symbol.rectangle = true; }},
      {false, [](R& r) { r.symbol.rows = r.symbol.columns = UINT32_MAX; }},
      {false, [](R& r) { r.limits.maxSize = 80; }},
      {false, [](R& r) { r.search.maxIterations = 1; }},
      {true, [](R& r) { r.search.demodulationMode = 1, r.search.cellFilterMode = 3; }},
      {true, [](R& r) { r.search.demodulationMode = 2, r.search.cellSampleSize = 4; }},
      {true, [](R& r) {
         // The id 99 is beyond the known options and has to be ignored without an error.
         r.advanced = {{OVRA_DATA_MATRIX_REFINE_CORNERS, 1}, {99, 1}};
       }}};
  for (int number = 0; const auto& [found, change] : cases) {
    R reader;
    change(reader);
    // The trace shows the index of the case, counted from 0.
    SCOPED_TRACE(number++);
    EXPECT_EQ(TextOf(reader.Read(image)), found ? kHello : "(not found)");
  }
}

TEST(DataMatrixReader, RefusesInvalidOptions) {
  const TestImage image(OVRA_IMAGE_U8, 20, 20);
  const AutoROI oval = RegionOf({{OVRA_CONTOUR_OVAL, {0, 0, 9, 9}}});
  // The polygon repeats its first point, so it has three corners and cannot stand for a symbol's
  // four.
  const AutoROI triangle = RegionOf({{OVRA_CONTOUR_POLYGON, {0, 0, 9, 0, 9, 9, 0, 0}}});
  using R = DataMatrixReader;
  // One setting is spoilt at a time, so the status expected does not depend on the order of the
  // checks.
  const std::pair<Status, std::function<void(R&)>> cases[] = {
      {kDataMatrixBadAspectRatio, [](R& r) { r.symbol.aspectRatio = NAN; }},
      {kDataMatrixBadBorderIntegrity, [](R& r) { r.symbol.minBorderIntegrity = 100.5; }},
      {kDataMatrixBadEccLevel, [](R& r) { r.symbol.ecc = 201; }},
      {kCode2dBadPolarity, [](R& r) { r.symbol.polarity = -1; }},
      {kCode2dBadCellFillMode, [](R& r) { r.symbol.cellFill = 2; }},
      {kCode2dBadMirrorMode, [](R& r) { r.symbol.mirror = 2; }},
      {kSizeRangeReversed,
       [](R& r) {
         // The least size, 30, is above the greatest, 20. A greatest size of 0 would pass, as it
         // means no limit.
         r.limits = {30, 20, 0};
       }},
      {kCode2dBadRotationMode, [](R& r) { r.search.rotationMode = 5; }},
      {kDataMatrixBadIterations, [](R& r) { r.search.maxIterations = 0; }},
      {kCode2dBadDemodulationMode, [](R& r) { r.search.demodulationMode = 4; }},
      {kCode2dBadCellSampleSize, [](R& r) { r.search.cellSampleSize = 0; }},
      {kCode2dBadCellFilterMode, [](R& r) { r.search.cellFilterMode = 7; }},
      {kDataMatrixBadGradingMode, [](R& r) { r.gradingMode = 2; }},
      {kBadEdgeSearchWidth, [](R& r) { r.search.searchVectorWidth = 4; }},
      {kBadRegion, [&](R& r) { r.roi = oval; }},
      {kBadRegion, [&](R& r) { r.roi = triangle, r.search.skipLocation = true; }}};
  for (const auto& [failure, change] : cases) {
    R reader;
    change(reader);
    EXPECT_EQ(Outcome(bool(reader.Read(image))), failure);
  }
}

TEST(DataMatrixReader, TakesARegionAsTheSymbol) {
  const TestImage image =
      DrawSymbol(Hello(), {.degrees = 30, .ink = 220, .paper = 30, .width = 201, .height = 201})
          .image;
  // The rectangle is centred at 100, like the image of 201 pixels, and turned as the symbol is, so
  // its corners fall on those of the symbol.
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {52, 52, 148, 148, 30000}}});
  DataMatrixReader reader;
  reader.roi = roi, reader.search.skipLocation = true;
  const auto report = reader.Read(image);
  EXPECT_EQ(TextOf(report), kHello);
  // The symbol is light on dark, and dark on light is tried first, so the read takes two attempts.
  EXPECT_EQ(report->iterations, 2u);
  // The outline is measured after the read in this mode; the result has to exceed the default
  // threshold of 30.
  EXPECT_GT(report->minEdgeStrength, 30u);

  reader.roi = nullptr;
  // Without a region the corners of the image are used, so the symbol is drawn with no margin.
  const TestImage whole = DrawSymbol(Hello(), {.margin = 0}).image;
  EXPECT_EQ(TextOf(reader.Read(whole)), kHello);
  // A wrong level makes the read fail after sampling. The aspect ratio measured on the way is
  // expected in the report all the same.
  reader.symbol.ecc = 100;
  const auto unread = reader.Read(whole);
  EXPECT_EQ(TextOf(unread), "(not found)");
  EXPECT_NEAR(unread->aspectRatio, 1, 0.02);
}

TEST(DataMatrixReader, FindsASymbolBetweenStrongerEdges) {
  // Three bars on each side, so that the symbol's own sides are not among the first two edges.
  SymbolModules bars{1, 27, std::vector<uint8_t>(27)};
  // Columns 5 to 21 stay empty, which at 7 pixels a column leaves 119 pixels for the symbol.
  for (const int column : {0, 2, 4, 22, 24, 26}) bars.ink[column] = 1;
  const TestImage image =
      DrawSymbol(bars, {.moduleSize = 7, .rowHeight = 15, .width = 350, .height = 180}).image;
  // The lighter ink makes the symbol's edges weaker than those of the bars, so that strength does
  // not favour them either.
  PaintSymbol(image, Hello(), {.ink = 90});
  EXPECT_EQ(TextOf(DataMatrixReader().Read(image)), kHello);
}

TEST(DataMatrixReader, RefinesCornersWhateverTheShape) {
  // The shapes are a square and two rectangles, one of them only 8 rows high.
  for (const auto& [rows, columns] : {std::pair(16, 16), {12, 36}, {8, 32}}) {
    // 0.3 degrees gives sides that shift by a pixel only over a long stretch, a different case
    // from the steep turns.
    for (const double degrees : {0.3, 10.0, 50.0, 100.0}) {
      const auto [image, corners] =
          DrawSymbol(FillDataMatrix(rows, columns).modules, {.moduleSize = 8, .degrees = degrees});
      DataMatrixReader reader;
      reader.symbol.rectangle = rows != columns;
      reader.advanced = {{OVRA_DATA_MATRIX_REFINE_CORNERS, 1}};
      const auto report = reader.Read(image);
      ASSERT_TRUE(report->found);
      // Much stricter than the 1.5 pixels allowed without refinement.
      EXPECT_LT(WorstCornerDistance(corners, report->corners), 0.2) << columns << ", " << degrees;
    }
  }
}

TEST(DataMatrixReader, FindsTheSymbolAtTwoLinesOfItsL) {
  const auto [image, corners] = DrawSymbol(Hello(), {.degrees = 200});
  // The first line is a decoy. The other two are neighbouring sides of the symbol and meet at
  // corner 3.
  const DetectedLine lines[] = {{{5, 5}, {150, 9}, 145, 0, 950},
                                {corners[3], corners[0], 96, 110, 950},
                                {corners[2], corners[3], 96, 20, 950}};
  for (const double refine : {0, 1}) {
    // An advanced option is on for a value above 0, so this loop runs once without the refinement
    // and once with it.
    const DataMatrixAdvancedOption_struct option[] = {{OVRA_DATA_MATRIX_REFINE_CORNERS, refine}};
    DataMatrixReadState state(image, nullptr, {0, nullptr, nullptr, nullptr, option});
    // The first two lines hold just one side of the symbol, so no suitable pair is among them. The
    // same state is used for the next call, which may read on as nothing has been found.
    LocateAtLinePairs(state, lines, /*firstGroup=*/2);
    EXPECT_FALSE(state.found);
    LocateAtLinePairs(state, lines, /*firstGroup=*/3);
    EXPECT_EQ(state.result.data, kHello);
    EXPECT_LT(WorstCornerDistance(corners, state.result.symbol.corners.data()), 1.5);
  }
}

TEST(DataMatrixReader, TheLineSearchAloneFindsTurnedSymbols) {
  for (const double degrees : {0, 20, 130, 245}) {
    for (const int ink : {40, 215}) {
      const TestImage image =
          DrawSymbol(Hello(), {.degrees = degrees, .ink = ink, .paper = 255 - ink, .margin = 40})
              .image;
      // The stage is called directly, because a full read goes on to the scan lines, which could
      // hide that the line search found nothing.
      DataMatrixReadState state(image, nullptr, {});
      LocateByFinderLines(state);
      EXPECT_EQ(state.result.data, kHello) << degrees << " degrees, ink " << ink;
    }
  }
}

TEST(DataMatrixReader, TheLineSearchNeedsSymbolsThatOutlastItsReduction) {
  const TestImage image = DrawSymbol(Hello(), {.degrees = 20}).image;
  DataMatrixReader reader;
  reader.advanced = {{OVRA_DATA_MATRIX_LINE_SEARCH, 1}};
  // 12 is the least size that the line search takes here. 11 is valid for the options themselves,
  // which allow 8, but has to be refused once that search is on.
  reader.limits.minSize = 12;
  EXPECT_EQ(TextOf(reader.Read(image)), kHello);
  reader.limits.minSize = 11;
  EXPECT_EQ(Outcome(bool(reader.Read(image))), kBadShapeSizeLimits);
}

TEST(DataMatrixReader, OnlyTheLaterCFunctionsReadGS1ByDefault) {
  const TestImage image =
      DrawSymbol(EncodeSymbol({BARCODE_DATAMATRIX, "[10]AB[21]7", -1, 4, 0, GS1_MODE})).image;
  using Report = CallerResult<DataMatrixReport_struct>;
  // Version 2 has no option list, so the GS1 symbol is read as plain text without a separator.
  EXPECT_EQ(
      TextOf(Report(ovraReadDataMatrixBarcode2(image, nullptr, 0, nullptr, nullptr, nullptr))),
      "10AB217");
  // GS1 reading puts the symbology identifier `]d2` in front and the separator, octal 035, after
  // the batch of variable length. The escape ends after three digits, so 217 is text.
  EXPECT_EQ(TextOf(Report(ovraReadDataMatrixBarcode3(image, nullptr, 0, nullptr, nullptr, nullptr,
                                                     nullptr, 0))),
            "]d210AB\035217");

  const DataMatrixReader defaults;
  const HostArray<char> data;
  const HostArray<PointFloat> corners;
  GW_DataMatrixReport report{};
  // The arrays belong to the test, and the report just refers to them; the function fills them in
  // place.
  report.data = data, report.corners = corners;
  HostError error;
  const auto text = [&] {
    const std::vector<char> bytes = data.elements();
    return std::string(bytes.begin(), bytes.end());
  };
  GW_ReadDataMatrixBarcode2(image.ref(), nullptr, &defaults.symbol, &defaults.limits,
                            &defaults.search, 0, &report, &error);
  EXPECT_EQ(text(), "10AB217");
  ASSERT_EQ(corners.elements().size(), 5u);
  // The host gets a closed outline, with the first corner repeated as the fifth.
  EXPECT_EQ(corners.elements()[4], corners.elements()[0]);
  // The host functions have no default list, so GS1 is asked for explicitly.
  const HostArray<DataMatrixAdvancedOption_struct> options{{OVRA_DATA_MATRIX_GS1, 1}};
  GW_ReadDataMatrixBarcode3(image.ref(), nullptr, &defaults.symbol, &defaults.limits,
                            &defaults.search, 0, options, &report, &error);
  EXPECT_EQ(text(), "]d210AB\035217");
  // Looked at once, after both calls.
  EXPECT_EQ(error.Take(), kSuccess);
}

TEST(DataMatrixReader, FindsNothingInAwkwardImagesWhateverTheOptions) {
  // Light dots of 6 pixels, 12 apart, on a dark ground: many regular edges but no symbol.
  const auto dots = [](int x, int y) { return x / 6 % 2 && y / 6 % 2 ? 220 : 20; };
  // Its width of 4000000000 is more than a signed 32-bit integer holds, so the size limits have to
  // be computed in 64 bits.
  const AutoROI huge =
      RegionOf({{OVRA_CONTOUR_RECT, {-2000000000, -2000000000, 2000000000, 2000000000}}});
  // The images range from an empty one over a single pixel and a strip three pixels high to noise
  // and a pattern.
  for (const TestImage& image :
       {TestImage(), TestImage(OVRA_IMAGE_U8, 1, 1), RandomImage<PixelI16>(90, 3),
        RandomImage<PixelU8>(90, 70), GeneratedImage<PixelU8>(90, 90, dots)}) {
    // The three bits stand for taking the region as the symbol, the huge region and the extreme
    // options, which gives all eight combinations.
    for (int variant = 0; variant < 8; ++variant) {
      DataMatrixReader reader;
      // Keeps the search through noise short.
      reader.search.maxIterations = 40;
      reader.search.skipLocation = variant & 1;
      if (variant & 2) reader.roi = huge;
      if (variant & 4) {
        reader.symbol = {1e30f, 0, 0, true, -2, -2, -2, 0, -2};
        reader.limits = {1, UINT32_MAX, 0};
        reader.search.rotationMode = 2;
        // The greatest value is odd, so it passes the check of the search width.
        reader.search.skewDegrees = reader.search.searchVectorWidth = UINT32_MAX;
        reader.advanced = {{OVRA_DATA_MATRIX_REFINE_CORNERS, 1}};
      }
      const auto report = reader.Read(image);
      ASSERT_EQ(TextOf(report), "(not found)") << image->width << ", variant " << variant;
      // With nothing found the rows are 0, and the settings left open come back as -2, not as what
      // the last attempt tried.
      EXPECT_EQ(std::tuple(report->rows, report->polarity, report->cellSampleSize),
                std::tuple(0, -2, -2));
    }
  }
}

TEST(DataMatrixReaderThreads, AttemptsCountInTheSameOrderOnAnyNumberOfCores) {
  // The search comes to the sides of the block first.
  const TestImage image = DrawSymbol({1, 1, {1}}, {.moduleSize = 80,
                                                   .degrees = 8,
                                                   .rowHeight = 1.25,
                                                   .width = 360,
                                                   .height = 340,
                                                   .offset = {0, -30}})
                              .image;
  // The symbol lies below the block, so the many attempts spent on the block come before it in the
  // count.
  PaintSymbol(image, Hello(), {.moduleSize = 5, .degrees = 20, .offset = {20, 110}});
  DataMatrixReader reader;
  // The temporary lives to the end of the full expression, so this read runs on one core. It is
  // the reference for the others.
  const auto alone = (ScopedCores(1), reader.Read(image));
  ASSERT_EQ(TextOf(alone), kHello);
  // The loop takes away up to 110 attempts, so this leaves a valid limit above 0.
  ASSERT_GT(alone->iterations, 120u);
  for (const uint32_t cores : {1, 2, 3, 4, 7, 8}) {
    const ScopedCores scope(cores);
    for (const uint32_t missing : {0, 1, 2, 5, 20, 60, 110}) {
      SCOPED_TRACE(testing::Message() << cores << " cores, " << missing << " attempts missing");
      // With exactly as many attempts as one core needed the symbol is found; with one fewer it
      // must not be, however the work is divided.
      reader.search.maxIterations = alone->iterations - missing;
      const auto report = reader.Read(image);
      EXPECT_EQ(TextOf(report), missing == 0 ? kHello : "(not found)");
      // The count has to reach the limit exactly in both cases, so attempts made ahead on other
      // cores must not show.
      EXPECT_EQ(report->iterations, reader.search.maxIterations);
      if (report->found) {
        // The corners must be equal to the last bit, which shows that the same attempt won.
        EXPECT_TRUE(std::ranges::equal(report->corners, alone->corners));
      }
    }
  }
}

TEST(DataMatrixReaderThreads, ReadSideBySide) {
  const TestImage model = DrawSymbol(Hello()).image;
  // A jthread joins when it is destroyed, so the checks in the threads are done before the test
  // ends.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back(
        [image = model] { EXPECT_EQ(TextOf(DataMatrixReader().Read(image)), kHello); });
}

}  // namespace
