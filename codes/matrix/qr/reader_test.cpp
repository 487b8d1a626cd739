/*
 * Draws QR symbols with known content, reads them back through the public entry points and
 * compares the report with what was drawn. Most tests encode a text to a grid of modules, change
 * modules where damage is wanted, paint the grid into a picture and hand that to QRReader, whose
 * three option records a test may alter between reads. Others build the picture pixel by pixel, to
 * bend or tilt the symbol or to leave it out. The last tests cover refused arguments, the host
 * interface with its reused arrays, and reads from several threads.
 */
#include <thread>

#include "gw/qr.h"
#include "ovra.h"
#include "platform/services/regions/roi.h"
#include "testing/checks.h"
#include "testing/owned.h"
#include "testing/symbols.h"

namespace {

constexpr int32_t kAuto = OVRA_CODE_AUTO;

// Passes its records explicitly, where a test that hands over null records gets the reader's own
// defaults. Tests build it as an aggregate, so a record they leave out keeps the initial values
// given here.
struct QRReader {
  QRSymbolOptions_struct symbol{0, kAuto, kAuto, OVRA_QR_ANY_MODEL};
  QRSizeLimits_struct limits{};
  // The fourth to sixth values are the sampling method, the samples per module and the cell
  // filter: GivenOptionsAreKeptAndBind sets them to 2, 5 and 1 and finds them so in the report.
  QRSearchSettings_struct search{0, 0, 30, kAuto, kAuto, kAuto, 5};

  auto Read(const TestImage& image, const ROI_struct* roi = nullptr) const {
    return Owned(ovraReadQRCode(image, roi, 0, &symbol, &limits, &search));
  }
};

// Goes by textLength and not by a terminator. A failed read gives "nothing", so that a comparison
// with the expected text also covers `found`; no symbol here may therefore hold that word.
std::string TextOf(const CallerResult<QRCodeReport_struct>& report) {
  return report->found ? std::string(report->text, report->textLength) : "nothing";
}

SymbolPicture Draw(const SymbolContent& content, double degrees = 0) {
  return DrawSymbol(EncodeSymbol(content), {.moduleSize = 4, .degrees = degrees, .margin = 20});
}

// Overwrites a square of modules, row by row, with 1 for dark or 0 for light. The square must lie
// within the symbol.
void Blot(SymbolModules& modules, int top, int left, int size, uint8_t ink) {
  for (int i = 0; i < size * size; ++i) modules.at(top + i / size, left + i % size) = ink;
}

// The running number i, from 1 to 8, picks the variant: odd symbols are light on dark, and those
// with i % 4 of 2 or 3 are mirrored. Four symbols in a row thus go through all four combinations,
// once for QR and once for Micro QR.
TEST(QRReader, ReadsAtAnyAngleInEitherPolarityAndMirrored) {
  const std::pair<int, int> kinds[] = {
      {BARCODE_QRCODE, 1},  {BARCODE_QRCODE, 2},  {BARCODE_QRCODE, 7},  {BARCODE_QRCODE, 22},
      {BARCODE_MICROQR, 1}, {BARCODE_MICROQR, 2}, {BARCODE_MICROQR, 3}, {BARCODE_MICROQR, 4}};
  for (int i = 0; const auto& [symbology, version] : kinds) {
    SCOPED_TRACE(++i);
    const bool micro = symbology == BARCODE_MICROQR;
    // The smallest Micro QR symbol takes digits only, and no more than five.
    const std::string text = micro ? "40712" : MixedText(6 * version, i);
    const SymbolModules modules = EncodeSymbol({symbology, text, 1, version});
    SymbolScene scene{.moduleSize = micro ? 7. : 4., .degrees = 47. * i, .mirrored = i % 4 >= 2};
    if (i % 2) std::swap(scene.ink, scene.paper);
    const SymbolPicture picture = DrawSymbol(modules, scene);

    const auto report = Owned(ovraReadQRCode(picture.image, nullptr, 0, nullptr, nullptr, nullptr));
    ASSERT_EQ(TextOf(report), text);
    // The terminator comes after the text and is not counted in textLength.
    EXPECT_EQ(report->text[text.size()], 0);
    EXPECT_EQ(report->model, micro ? OVRA_QR_MICRO : OVRA_QR_MODEL_2);
    EXPECT_EQ(report->version, version);
    EXPECT_EQ(report->symbolSize, modules.rows);
    EXPECT_EQ(report->polarity, i % 2);
    EXPECT_EQ(report->mirrored, scene.mirrored);
    EXPECT_GE(report->contrast, 30u);
    EXPECT_LT(WorstCornerDistance(picture.corners, report->corners), 1);
    // WorstCornerDistance gives one figure for all corners; this one also pins down which corner
    // comes first, in a turned or mirrored symbol too.
    EXPECT_NEAR(report->corners[0].x, picture.corners[0].x, 1);
    EXPECT_EQ(std::tuple(report->samplesPerModule, report->samplingMethod, report->cellFilter),
              std::tuple(3u, 0u, 0u));
  }
}

// The finder patterns of these suggest 4 modules too many or too few.
TEST(QRReader, CountsTheModulesOfLargeSymbols) {
  // A symbol has 17 + 4 * version modules a side, so version 34 has 153. A count that is out by 4
  // is the legal size of a neighbouring version, and a check for legal sizes can't reveal it.
  for (const auto& [version, module] : {std::pair{34, 3.35}, {35, 3.26}, {39, 3.53}}) {
    const SymbolModules modules = EncodeSymbol({BARCODE_QRCODE, "a pallet", 1, version});
    const SymbolScene scene{.moduleSize = module, .blur = 0.2, .margin = 15};
    EXPECT_EQ(TextOf(QRReader().Read(DrawSymbol(modules, scene).image)), "a pallet") << version;
  }
}

TEST(QRReader, CorrectsBlotsAndDoesWithoutOneFinderWhenTheModelIsNamed) {
  const SymbolModules clean = EncodeSymbol({BARCODE_QRCODE, "blotted", 4, 4});
  SymbolModules modules = clean;
  // Covers rows and columns 12 to 20 of 33, clear of the finder patterns, the timing patterns and
  // the alignment pattern. Error correction alone has to make up for it.
  Blot(modules, 12, 12, 9, 1);
  QRReader reader;
  EXPECT_EQ(TextOf(reader.Read(DrawSymbol(modules, {.degrees = 20}).image)), "blotted");

  for (const auto& [top, left] : {std::pair(1, 1), {1, 27}, {27, 1}}) {
    modules = clean;
    // A finder pattern is 7 modules wide with its light ring just inside the frame. Five dark
    // modules from the second row and column on fill that ring, and a plain dark square remains.
    // The three places are the corners that have such a pattern.
    Blot(modules, top, left, 5, 1);
    const TestImage image = DrawSymbol(modules, {.degrees = 20}).image;
    reader.symbol.model = OVRA_QR_MODEL_2;
    EXPECT_EQ(TextOf(reader.Read(image)), "blotted") << top << " " << left;
  }
}

// A Model 2 symbol of 25 modules has an alignment pattern near its fourth corner; Model 1 has
// none, so a reader that relied on one would go astray here.
TEST(QRReader, SeeksNoAlignmentPatternInANamedModel1) {
  // Its rows, from the left. No public encoder writes Model 1.
  constexpr uint32_t kRows[] = {0x1FC477F, 0x105C841, 0x175025D, 0x175EE5D, 0x175A65D,
                                0x105B641, 0x1FD557F, 0x0008600, 0x1ADB5BE, 0x0C3A198,
                                0x0F48E2A, 0x0B0112E, 0x07516DF, 0x0CA6690, 0x1F7F22C,
                                0x0E8852C, 0x08F25DC, 0x0017099, 0x1FC432F, 0x10553AE,
                                0x174025D, 0x175A226, 0x1743D9B, 0x105F0AC, 0x1FD801D};
  SymbolModules modules{25, 25, {}};
  for (const uint32_t row : kRows) {
    // The highest of the 25 bits is the leftmost module. The modules are appended row by row, the
    // order in which SymbolModules keeps them.
    for (int bit = 24; bit >= 0; --bit) modules.ink.push_back(row >> bit & 1);
  }
  QRReader reader;
  reader.symbol.model = OVRA_QR_MODEL_1;
  const auto report =
      reader.Read(DrawSymbol(modules, {.moduleSize = 4, .degrees = 20, .margin = 20}).image);
  ASSERT_EQ(TextOf(report), "Model 1");
  // Shows that the codewords were read right as they stand, and not merely repaired.
  EXPECT_EQ(report->errorCount, 0u);
}

// Places where no symbol can lie are told by their fixed patterns. None of these is one.
TEST(QRReader, ReadsSymbolsThatLackSomeOfTheirFixedPatterns) {
  struct Case {
    const char* name;
    int version, size;
    uint8_t ink;
  };
  // From row and column 6, a stain of 9 covers 7 of the 9 timing modules on either line of version
  // 2. In version 5 a stain of 12 leaves 11 of 21 in sight, where HasTimingPattern wants 14 that
  // alternate. The last alignment pattern stays clear, and CouldBeSymbol can turn to it.
  for (const Case& c : {Case{"a stain hides both timing patterns", 2, 9, 1},
                        Case{"a bright one", 2, 9, 0}, Case{"half of each is hidden", 5, 12, 0}}) {
    SymbolModules modules = EncodeSymbol({BARCODE_QRCODE, "stained", 4, c.version});
    Blot(modules, 6, 6, c.size, c.ink);
    EXPECT_EQ(TextOf(QRReader().Read(DrawSymbol(modules, {.degrees = 20}).image)), "stained")
        << c.name;
  }

  // With all three finder patterns painted over there is nothing left to locate the symbol by.
  SymbolModules modules = EncodeSymbol({BARCODE_QRCODE, "located", 4, 4});
  for (const auto& [top, left] : {std::pair(0, 0), {0, 26}, {26, 0}})
    Blot(modules, top, left, 7, 1);
  QRReader reader;
  reader.symbol.symbolSize = 33;
  // The outline of the picture now serves as that of the symbol. Hence the margin of 0 below, and
  // hence the given size of 33, which is 17 + 4 * 4.
  reader.search.skipLocation = 1;
  EXPECT_EQ(TextOf(reader.Read(DrawSymbol(modules, {.margin = 0}).image)), "located");
}

// There the grid misses a third of the modules of two finder patterns.
TEST(QRReader, ReadsRoundABottle) {
  constexpr double kHalfAngle = 0.86;  // that the symbol covers, radians
  constexpr int kPixels = 8;           // a module
  const SymbolModules flat = EncodeSymbol({BARCODE_QRCODE, "bent", 4, 2});
  const int size = flat.rows * kPixels;
  SymbolModules bent{size, size, std::vector<uint8_t>(size * size)};
  for (int i = 0; i < size * size; ++i) {
    // From the centre of a pixel, so x stays strictly between -1 and 1 and the column computed
    // below stays less than flat.columns.
    const double x = (i % size + 0.5) / size * 2 - 1;
    // The picture shows the sine of the angle round the bottle, and the arcsine leads back to the
    // place on the label. Modules of 8 pixels become about 9 wide in the middle and about 6 at the
    // left and right edges.
    const double along = std::asin(x * std::sin(kHalfAngle)) / kHalfAngle;  // from -1 to 1
    bent.ink[i] = flat.at(i / size / kPixels, int((along + 1) / 2 * flat.columns));
  }
  // Each pixel of the bent picture is a module of its own here, so it is drawn at one pixel a
  // module.
  EXPECT_EQ(TextOf(QRReader().Read(DrawSymbol(bent, {.moduleSize = 1}).image)), "bent");
}

// The first guess of the corner without a finder pattern is then so far out that its grid misses
// the timing patterns.
TEST(QRReader, ReadsATiltedSymbolWhoseAlignmentPatternIsHidden) {
  constexpr int kPixels = 7;  // a module
  SymbolModules flat = EncodeSymbol({BARCODE_QRCODE, "tilted", 4, 4});
  // Hides rows and columns 22 to 29, and with them the alignment pattern at 24 to 28.
  Blot(flat, 22, 22, 8, 1);
  const int size = flat.rows * kPixels, side = size * 3 / 2;
  const TestImage image = GeneratedImage<PixelU8>(side, side, [&](int x, int y) {
    const double right = (x - side / 2.) / size, down = (y - side / 2.) / size;
    // Grows towards the bottom left, where the symbol is drawn about 3% larger, and shrinks
    // towards the top right, where it is about 3% smaller. A parallelogram completed from the
    // other three corners would miss the bottom right one by about a module both across and down.
    const double distance = 1 - 0.03 * right + 0.035 * down;
    const double column = (right / distance + 0.5) * flat.columns;
    const double row = (down / distance + 0.5) * flat.rows;
    // Tested before the conversion to int, which cuts towards zero: -0.5 would become module 0 and
    // add a false strip at the top and left. It also keeps at() within the grid.
    const bool isInside = std::min(row, column) >= 0 && std::max(row, column) < flat.rows;
    return isInside && flat.at(int(row), int(column)) ? 40 : 215;
  });
  QRReader reader;
  reader.search.maxAngleDeviation = 30;
  EXPECT_EQ(TextOf(reader.Read(image)), "tilted");
}

TEST(QRReader, ReadsModulesThatAreWiderThanHighWhicheverWayTheyAreTurned) {
  const SymbolModules modules = EncodeSymbol({BARCODE_QRCODE, "seen from below", 1, 5});
  for (const double degrees : {0, 90, 180, 270}) {
    // Modules are 5 pixels wide and 4.4 high. A quarter turn swaps the two, so a reader that
    // measured along one direction only would fail at some of the angles.
    const SymbolScene scene{.moduleSize = 5, .degrees = degrees, .rowHeight = 0.88};
    EXPECT_EQ(TextOf(QRReader().Read(DrawSymbol(modules, scene).image)), "seen from below")
        << degrees;
  }
}

TEST(QRReader, ReadsPrintWhoseInkHasSpread) {
  for (const auto& [module, spread] : {std::pair{6.0, 1.0}, {3.5, 0.5}}) {  // pixels
    for (const int version : {7, 15, 30}) {
      const SymbolModules modules = EncodeSymbol({BARCODE_QRCODE, "wet paper", 1, version});
      const int side = int(module * modules.rows) + 40;
      const TestImage image = GeneratedImage<PixelU8>(side, side, [](int, int) { return 215; });
      // Four paintings shifted to the corners of a square thicken the dark parts by twice the
      // spread but leave the centre where it was. At 6 pixels a module and a spread of 1, a lone
      // light module shrinks from 6 pixels to 4.
      for (const double x : {-spread, spread}) {
        for (const double y : {-spread, spread})
          PaintSymbol(image, modules, {.moduleSize = module, .offset = {x, y}});
      }
      BlurAndAddNoise(image, {});
      EXPECT_EQ(TextOf(QRReader().Read(image)), "wet paper") << module << ' ' << version;
    }
  }
}

TEST(QRReader, FindsASymbolAtTheEdgeOfATallImage) {
  // The symbol of 84 pixels is centred 645 pixels above the middle, at row 55, so about 13 pixels
  // remain above it.
  const SymbolScene scene{.moduleSize = 4, .width = 130, .height = 1400, .offset = {0, -645}};
  const auto picture = DrawSymbol(EncodeSymbol({BARCODE_QRCODE, "top"}), scene);
  EXPECT_EQ(TextOf(QRReader().Read(picture.image)), "top");
}

// Any three of them could belong to a symbol, and they come first.
TEST(QRReader, ReadsAPaleSymbolAmongDarkSquaresInFrames) {
  const TestImage image = GeneratedImage<PixelU8>(480, 480, [](int, int) { return 215; });
  SymbolModules square{7, 7, std::vector<uint8_t>(49, 1)};
  // The two blots turn a solid square into a finder pattern: a light ring of 5 modules, then a
  // dark centre of 3.
  Blot(square, 1, 1, 5, 0);
  Blot(square, 2, 2, 3, 1);
  for (int i = 0; i < 16; ++i) {
    const PointDouble offset{i % 4 * 120. - 180, i / 4 * 120. - 180};
    // The offsets are -180, -60, 60 and 180. The four places in the middle are left free for the
    // symbol, and 12 squares remain round it.
    if (std::max(std::abs(offset.x), std::abs(offset.y)) > 60)
      PaintSymbol(image, square, {.moduleSize = 4, .offset = offset});
  }
  PaintSymbol(image, EncodeSymbol({BARCODE_QRCODE, "among", 1, 1}), {.moduleSize = 4, .ink = 90});
  EXPECT_EQ(TextOf(QRReader().Read(image)), "among");
}

TEST(QRReader, GivenOptionsAreKeptAndBind) {
  const TestImage image = Draw({BARCODE_QRCODE, "given", 1, 3}, 100).image;
  // These options fit the drawn symbol: version 3 has 17 + 4 * 3 = 29 modules.
  QRReader reader{{29, 0, 0, OVRA_QR_MODEL_2}, {3, 5}, {0, 0, 30, 2, 5, 1, 5}};
  const auto report = reader.Read(image);
  EXPECT_EQ(TextOf(report), "given");
  EXPECT_EQ(std::tuple(report->samplesPerModule, report->samplingMethod, report->cellFilter),
            std::tuple(5u, 2u, 1u));
  // Each record contradicts the symbol in one point: its size, polarity, mirroring or model. The
  // reader must then report nothing and not fall back on what it could find. Limits and search
  // settings stay as they were.
  for (const QRSymbolOptions_struct& wrong : {QRSymbolOptions_struct{25, 0, 0, 0},
                                              {0, 1, 0, 0},
                                              {0, 0, 1, 0},
                                              {0, 0, 0, OVRA_QR_MODEL_1},
                                              {0, 0, 0, OVRA_QR_MICRO}}) {
    reader.symbol = wrong;
    EXPECT_FALSE(reader.Read(image)->found);
  }
}

TEST(QRReader, ARegionLimitsTheSearchOrIsTheSymbol) {
  const SymbolScene scene{.moduleSize = 4, .ink = 220, .paper = 30, .width = 300, .height = 124};
  // The symbol is 21 * 4 = 84 pixels wide and centred, so it spans columns 108 to 192 and rows 20
  // to 104. The regions below follow from this.
  const TestImage image = DrawSymbol(EncodeSymbol({BARCODE_QRCODE, "here", 1, 1}), scene).image;
  const auto read = [&](const QRReader& reader, int left, int top, int side) {
    const AutoROI roi;
    ThrowIfError(
        AddROIContour(roi, OVRA_CONTOUR_RECT, std::array{left, top, left + side, top + side}));
    return reader.Read(image, roi);
  };
  QRReader reader;
  EXPECT_EQ(TextOf(read(reader, 90, 2, 120)), "here");
  // This region ends at column 120 and cuts the symbol off.
  EXPECT_FALSE(read(reader, 0, 2, 120)->found);
  reader.search.skipLocation = 1;
  // The region fits the symbol exactly, yet without location its outline doesn't tell how many
  // modules it holds. The same read succeeds once the size is given.
  EXPECT_FALSE(read(reader, 108, 20, 84)->found);
  reader.symbol.symbolSize = 21;
  const auto report = read(reader, 108, 20, 84);
  EXPECT_EQ(TextOf(report), "here");
  EXPECT_EQ(report->polarity, OVRA_CODE_LIGHT_ON_DARK);
  // Exact, because the corner is that of the region, 108 + 84, and was not measured in the
  // picture.
  EXPECT_EQ(report->corners[2].x, 192);
}

TEST(QRReader, ReportsSegmentsAndFraming) {
  const SymbolContent content{.symbology = BARCODE_QRCODE,
                              .data = "abc12345678901234",
                              .eci = 899,
                              .structuredAppend = {2, 3, "77"}};
  const auto report = QRReader().Read(Draw(content).image);
  ASSERT_EQ(TextOf(report), content.data);
  EXPECT_EQ(std::tuple(report->appendPosition, report->appendTotal, report->appendParity),
            std::tuple(2u, 3u, 77u));
  // The designator is reported as it is coded, in two bytes that begin with the bits 10: 0x8000 +
  // 899 is 0x8383.
  EXPECT_EQ(report->eciDesignator, 0x8383u);
  EXPECT_EQ(report->dataType, OVRA_QR_ECI);
  // The text itself makes two: "abc" has to be coded as bytes, since alphanumeric mode has no
  // small letters, and the 14 digits are numeric. The framing accounts for the others.
  ASSERT_EQ(report->segmentCount, 4u);
  const QRCodeSegment_struct& last = report->segments[3];
  EXPECT_EQ(last.type, OVRA_QR_NUMERIC);
  EXPECT_EQ(std::string(last.data, last.length), "12345678901234");
}

TEST(QRReader, FindsNothingInPicturesWithoutASymbol) {
  const TestImage finders = GeneratedImage<PixelU8>(200, 150, [](int x, int y) {
    // Repeats every 9 modules of 3 pixels. Rings 2 and 4 are light, which gives a finder pattern
    // of 7 modules with a light border, but no data between the patterns.
    const int ring = std::max(std::abs(x / 3 % 9 - 4), std::abs(y / 3 % 9 - 4));
    return ring == 2 || ring == 4 ? 255 : 0;
  });
  for (const TestImage& image :
       {TestImage(), RandomImage<PixelU8>(3, 90), RandomImage<PixelU8>(60, 60), finders}) {
    const auto report = QRReader().Read(image);
    // Finding nothing is no failure, even for an image without pixels: a report exists, with its
    // fields empty.
    ASSERT_TRUE(report);
    EXPECT_FALSE(report->found || report->text || report->symbolSize);
    EXPECT_EQ(int32_t(report->polarity), kAuto);
  }
}

TEST(QRReader, RefusesBadArguments) {
  const TestImage image(OVRA_IMAGE_U8, 20, 20);
  // 19 lies between the sizes of Micro QR, which end at 17, and those of QR, which begin at 21.
  // Limits of {3, 2} are reversed, while two equal limits are accepted however large.
  const std::pair<QRReader, Status> cases[] = {
      {{.symbol = {19, 0, 0, 0}}, kQrBadSymbolSize},
      {{.symbol = {0, 2, 0, 0}}, kCode2dBadPolarity},
      {{.symbol = {0, 0, -1, 0}}, kCode2dBadMirrorMode},
      {{.symbol = {0, 0, 0, 4}}, kQrFormatUnreadable},
      {{.limits = {3, 2}}, kSizeRangeReversed},
      {{.search = {5, 0, 30, 0, 1, 0, 5}}, kCode2dBadRotationMode},
      {{.search = {0, 0, 30, 0, 8, 0, 5}}, kCode2dBadCellSampleSize},
      {{.limits = {UINT32_MAX, UINT32_MAX}}, kSuccess}};
  for (const auto& [reader, status] : cases) EXPECT_EQ(Outcome(bool(reader.Read(image))), status);
  EXPECT_EQ(Outcome(ovraReadQRCode(image, nullptr, 1, nullptr, nullptr, nullptr)),
            kQrBadReservedArgument);
  EXPECT_EQ(Outcome(bool(QRReader().Read(TestImage(OVRA_IMAGE_I16, 9, 9)))), kTypeNotSupported);
}

TEST(QRReader, FillsAndEmptiesTheHostsArrays) {
  const QRReader reader;
  HostArray<char> text;
  HostArray<PointFloat> corners;
  HostArray<GW_QRCodeSegment> segments;
  GW_QRMatrixCodeReport report{};
  report.text = text, report.corners = corners;
  HostError error;
  // Both calls fill the same arrays, so the second has to remove what the first one left in them.
  const auto read = [&](const TestImage& image) {
    GW_ReadQRCode(image.ref(), nullptr, &reader.symbol, &reader.limits, &reader.search, 7, &report,
                  segments, &error);
    EXPECT_EQ(error.Take(), kSuccess);
  };
  read(Draw({BARCODE_QRCODE, "host"}).image);
  EXPECT_EQ(report.symbolSize, 21u);
  EXPECT_EQ(text.elements(), HostText("host").elements());
  // The outline is closed: the fifth point repeats the first.
  EXPECT_EQ(corners.elements().at(4).x, corners.elements()[0].x);
  EXPECT_EQ(HostElements<char>(segments.elements().at(0).text).size(), 4u);
  read(TestImage(OVRA_IMAGE_U8, 30, 30));
  EXPECT_FALSE(report.found);
  EXPECT_TRUE(segments.elements().empty());
}

TEST(QRReaderThreads, ReadSideBySide) {
  const TestImage image = Draw({BARCODE_QRCODE, "shared", 1, 5}, 10).image;
  // Declared after the image, so it is destroyed first. That joins the threads while the pixels
  // they read still exist.
  std::jthread readers[4];
  for (std::jthread& reader : readers)
    reader = std::jthread([&] { EXPECT_EQ(TextOf(QRReader().Read(image)), "shared"); });
}

}  // namespace
