/*
 * Draws labels into pictures, runs the exported readers on them and compares the answers with what
 * was drawn. Picture makes an image of a label and a scene, FindLabels searches it, and Texts
 * keeps the trusted readings, so that a guess shows as a missing label. Labels come from given
 * texts or fixed seeds and are the same in each run. The later tests turn to grades, refused
 * arguments, extreme input and the handles of the host.
 */
#include "codes/linear/grading/grading.h"
#include "geometry/points.h"
#include "gw/barcodes.h"
#include "platform/services/images/convert.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/barcode_labels.h"
#include "testing/checks.h"
#include "testing/regions.h"

namespace {

const LabelKind& kCode128 = KindOf(OVRA_BARCODE_CODE128);

// The row height counts in modules and the margin in pixels. One test below computes a column from
// this margin of 60.
SymbolScene Scene(double degrees, double moduleSize = 3) {
  return {.moduleSize = moduleSize, .degrees = degrees, .rowHeight = 35, .margin = 60};
}

TestImage Picture(const Label& label, const SymbolScene& scene) {
  return DrawSymbol(ModulesOf(label.widths), scene).image;
}

// Those that are trusted.
std::vector<std::string> Texts(const CallerResult<BarcodeResultList>& list) {
  std::vector<std::string> texts;
  for (const BarcodeResult2& result : std::span(list->results, list->count)) {
    if (IsTrusted(result)) texts.push_back(WholeText(result));
  }
  return texts;
}

std::string ReadOne(const GRImage_struct* image, uint32_t type, const ROI_struct* roi = nullptr) {
  const auto result = Owned(ovraReadBarcode(image, type, roi, 0));
  // A missing result and one below full confidence give the same words, so a failed comparison
  // shows them in place of a text.
  return result && result->confidence == 1000 ? WholeText(*result) : "(not read)";
}

TEST(ReadBarcode2, FindsEachSymbologyAtAnyAngle) {
  for (uint32_t seed = 0; const LabelKind& kind : kLabelKinds) {
    for (int turn = 0; turn < 2; ++turn, ++seed) {
      // The seed grows with each turn, so the angles run on through 0, 75, 150 and 225 degrees
      // from kind to kind. A Pharmacode stays at 0 or -45, since upside down it would be another
      // number.
      const double degrees = kind.type == OVRA_BARCODE_PHARMACODE ? -45.0 * turn : 75.0 * seed;
      const Label label = RandomLabel(kind, seed);
      const auto [image, corners] = DrawSymbol(ModulesOf(label.widths), Scene(degrees, 2.6));
      const auto list = FindLabels(image, {kind.type});
      // Must stop the test on a mismatch, because the next check reads the first result of the
      // list.
      ASSERT_EQ(Texts(list), std::vector{label.text}) << kind.name << ' ' << degrees;
      EXPECT_LT(WorstCornerDistance(corners, list->results->bounds), 20)
          << kind.name << ' ' << degrees;
    }
  }
}

TEST(ReadBarcode2, ListsEachLabelOfASheetOnceFromTheTop) {
  for (const int width : {800, 1600}) {  // whose larger cells make these labels low ones
    const TestImage sheet = GeneratedImage<PixelU8>(width, 420, [](int, int) { return 215; });
    std::vector<std::string> texts;
    // The centres lie 110 and 90 pixels above the middle and 90 and 110 below it, on alternate
    // sides and the right one first. So the painting order is that from the top, though labels of
    // one row differ by 20 pixels only.
    for (int i = 0; const uint32_t type : {OVRA_BARCODE_EAN8, OVRA_BARCODE_CODE128,
                                           OVRA_BARCODE_EAN13, OVRA_BARCODE_CODE39}) {
      const Label label = RandomLabel(KindOf(type), 1);
      PaintSymbol(sheet, ModulesOf(label.widths),
                  {.moduleSize = 2,
                   .rowHeight = 35,
                   .offset = {i % 2 ? -210.0 : 210.0, i / 2 * 200 + i % 2 * 20 - 110.0}});
      texts.push_back(label.text), ++i;
    }
    BlurAndAddNoise(sheet, {});
    // Six are asked for where four exist, so a label listed twice would show.
    EXPECT_EQ(Texts(FindLabels(sheet, kAllButPharmacode, 6)), texts) << width;
  }
}

TEST(ReadBarcode2, ListsTheLabelsOfASheetOnItsSide) {
  const TestImage sheet = GeneratedImage<PixelU8>(1000, 1000, [](int, int) { return 215; });
  std::vector<std::string> texts;
  // The centres run from 375 pixels left of the middle to 375 right of it, 150 apart. Each label
  // is 25 * 4 = 100 pixels wide, which leaves gaps of 50.
  for (int i = 0; i < 6; ++i) {
    const Label label = LabelOf(KindOf(OVRA_BARCODE_EAN13), "40063813339" + std::to_string(i));
    PaintSymbol(sheet, ModulesOf(label.widths),
                {.moduleSize = 4, .degrees = 90, .rowHeight = 25, .offset = {150 * (i - 2.5), 0}});
    texts.push_back(label.text);
  }
  std::vector<std::string> found =
      Texts(FindLabels(sheet, {OVRA_BARCODE_EAN13}, 6, nullptr, {3, 30, 8, 0}));
  // The labels stand at one height, so their order from the top depends on tiny differences. They
  // were painted in rising order of their last digit, which sorting restores.
  std::ranges::sort(found);
  EXPECT_EQ(found, texts);
}

// Any part of a Pharmacode is one too.
TEST(ReadBarcode2, APharmacodeIsReadWhole) {
  struct Case {
    const char* name;
    std::string number;
    double moduleSize, degrees;
    int width;
    bool besideEdge = false;
  };
  for (const Case& c : {Case{"with wide bars between the narrow ones", "34011", 4, 0, 640},
                        Case{"on its end", "118574", 3, 90, 640},
                        Case{"turned, in a place that holds a part", "82606", 6, 20, 800},
                        Case{"small in its place", "83304", 2.3, 42, 2448},
                        Case{"before the carton's edge", "34011", 3, 0, 1280, true}}) {
    const Label label = LabelOf(KindOf(OVRA_BARCODE_PHARMACODE), c.number);
    const SymbolModules bars = ModulesOf(label.widths);
    const TestImage image = Picture(label, {.moduleSize = c.moduleSize,
                                            .degrees = c.degrees,
                                            .rowHeight = 20,
                                            .width = c.width,
                                            .height = c.width * 3 / 4});
    // The edge stands twelve modules behind the last bar, 36 pixels at 3 pixels a module. It must
    // not be taken for a further bar of the code.
    const int edge = c.width / 2 + int((bars.columns / 2 + 12) * c.moduleSize);
    // The flag is part of the loop condition, so the other cases get no edge.
    for (int y = 0; c.besideEdge && y < image->height; ++y)
      std::fill_n(&image.at<PixelU8>(edge, y), 3, 40);
    EXPECT_EQ(Texts(FindLabels(image, {OVRA_BARCODE_PHARMACODE})), std::vector{c.number}) << c.name;
  }
}

TEST(ReadBarcode2, APharmacodeAmongOthersDoesNotHideALongLabel) {
  const Label label = LabelOf(kCode128, "A long label of 30 characters.");
  // Pharmacode is sought as well, and nearly any bars can make one. As the whole list is compared,
  // a trusted Pharmacode read from a part of this label would fail the test.
  EXPECT_EQ(Texts(FindLabels(Picture(label, {.moduleSize = 2.5, .rowHeight = 40, .width = 1280}),
                             {OVRA_BARCODE_CODE128, OVRA_BARCODE_PHARMACODE})),
            std::vector{label.text});
}

TEST(ReadBarcode2, AnAddOnMayFollowSevenModulesBehind) {
  for (int i = 0; i < 10; ++i) {
    Label label = LabelOf(KindOf(OVRA_BARCODE_EAN13), std::to_string(978010000000 + 1234567 * i));
    // An EAN-13 ends in a bar, so the 7 is the space behind it. Then follow the guard 1 1 2 and
    // five digits of four widths, with 1 1 between them: 3 + 20 + 8 = 31 widths.
    label.widths.insert(label.widths.end(), {7, 1, 1, 2, 1, 2, 3, 1, 1, 1, 2, 2, 2, 1, 1, 1,
                                             2, 2, 1, 2, 1, 1, 1, 4, 1, 1, 1, 1, 2, 3, 1, 1});
    // Five module sizes from 2.5 to 3.5 pixels, each used for two numbers.
    const SymbolScene scene{.moduleSize = 2.5 + i % 5 * 0.25, .noise = 1, .rowHeight = 40};
    EXPECT_EQ(Texts(FindLabels(Picture(label, scene), {OVRA_BARCODE_EAN13})),
              std::vector{label.text});
  }
}

TEST(ReadBarcode2, FindsShortLabelsOfVeryWideBars) {
  for (const double moduleSize : {6, 10, 12}) {
    const Label label = LabelOf(KindOf(OVRA_BARCODE_INTERLEAVED_2_OF_5), "4159");
    // Height and margin grow with the module: at 12 pixels the bars are 156 high and the margin is
    // 144. Wide bars have few edges for their area, which is what the repeated searches for wider
    // bars are for.
    const SymbolScene scene{.moduleSize = moduleSize, .rowHeight = 13, .margin = 12 * moduleSize};
    EXPECT_EQ(Texts(FindLabels(Picture(label, scene), {OVRA_BARCODE_INTERLEAVED_2_OF_5})),
              std::vector{label.text})
        << moduleSize;
  }
}

TEST(ReadBarcode2, FindsALargeLabelAloneInTheImage) {
  for (const uint32_t type : {OVRA_BARCODE_EAN13, OVRA_BARCODE_CODE128}) {
    // Upright bars may measure as 0 or as almost 180 degrees, so both ways up are tried. An EAN-13
    // of 95 modules is 760 pixels long here.
    for (const double degrees : {0, 30, 90, 180}) {
      const Label label = RandomLabel(KindOf(type), 5);
      const SymbolScene scene{
          .moduleSize = 8, .degrees = degrees, .noise = 0, .rowHeight = 40, .margin = 80};
      EXPECT_EQ(Texts(FindLabels(Picture(label, scene), {type})), std::vector{label.text})
          << type << ' ' << degrees;
    }
  }
}

TEST(ReadBarcode2, ATurnedLabelIsReadAndOutlinedInItsOwnDirections) {
  const Label label = LabelOf(KindOf(OVRA_BARCODE_EAN13), "400638133393");
  const SymbolModules bars = ModulesOf(label.widths);
  for (const double degrees : {30, 60, 90, 120, 270}) {
    const auto [image, corners] =
        DrawSymbol(bars, {.moduleSize = 4, .degrees = degrees, .rowHeight = 40, .margin = 100});
    const auto list = FindLabels(image, {OVRA_BARCODE_EAN13});
    ASSERT_EQ(Texts(list), std::vector{label.text}) << degrees;
    const PointFloat* const found = list->results->bounds;
    const PointDouble off = (ToDouble(found[0]) + ToDouble(found[2])) / 2 -
                            (ToDouble(corners[0]) + ToDouble(corners[2])) / 2;
    // Checks the centre along the label only, within two pixels. How far the outline reaches along
    // the bars is left open.
    EXPECT_LT(std::abs(Dot(off, ScreenDirection(degrees))), 2) << degrees;
  }

  // In a narrow region at the border, and with the middle of the bars scratched away.
  const TestImage page = GeneratedImage<PixelU8>(800, 800, [](int, int) { return 215; });
  // The bars take up columns 20 to 80 and rows 210 to 590, within a region from 5 to 95 and from
  // 160 to 640.
  PaintSymbol(page, bars, {.moduleSize = 4, .degrees = 90, .rowHeight = 15, .offset = {-350, 0}});
  // Two copies of the same label, each 64 pixels high, with their centres 85 apart. The scratch
  // between them is 85 - 64 = 21 pixels wide.
  for (const double aside : {-42.5, 42.5}) {
    PaintSymbol(page, bars,
                {.moduleSize = 4, .degrees = 90, .rowHeight = 16, .offset = {100 + aside, 0}});
  }
  const AutoROI narrow = RegionOf({{OVRA_CONTOUR_RECT, {5, 160, 95, 640}}});
  EXPECT_EQ(Texts(FindLabels(page, {OVRA_BARCODE_EAN13}, 1, narrow)), std::vector{label.text});
  // Begins at column 200 to keep out the first label, which has the same text and would hide a
  // failure.
  const AutoROI scratched = RegionOf({{OVRA_CONTOUR_RECT, {200, 0, 800, 800}}});
  EXPECT_EQ(Texts(FindLabels(page, {OVRA_BARCODE_EAN13}, 1, scratched)), std::vector{label.text});
}

// Along a test tube, in a region as wide as that.
TEST(ReadBarcode2, LongEdgesBesideALabelDoNotHideIt) {
  constexpr double kDegrees = -3;
  const Label label = LabelOf(KindOf(OVRA_BARCODE_EAN13), "400076543210");
  const TestImage image = GeneratedImage<PixelU8>(260, 1100, [](int, int) { return 40; });
  // A single light module on dark ground, 87 pixels wide and 14 * 87 = 1218 high. It is longer
  // than the image, so its two edges run through from top to bottom.
  PaintSymbol(image, {1, 1, {1}},
              {.moduleSize = 87, .degrees = kDegrees, .rowHeight = 14, .ink = 210});
  PaintSymbol(image, ModulesOf(label.widths),
              {.moduleSize = 3.1, .degrees = kDegrees + 90, .rowHeight = 24, .offset = {0, -40}});
  BlurAndAddNoise(image, {});
  const AutoROI region;
  // The region is centred in the image and 96 pixels wide, nine more than the tube, so both long
  // edges lie within it beside the bars.
  ovraAddRotatedRectContour(region, {270, 82, 560, 96, kDegrees});
  EXPECT_EQ(Texts(FindLabels(image, {OVRA_BARCODE_EAN13}, 1, region)), std::vector{label.text});
}

TEST(ReadBarcode2, ReadsUpToTheBorderOfTheImage) {
  // A label that begins among the unlabelled cells, and grey paper in an image too low to search.
  const std::pair<uint32_t, SymbolScene> cases[] = {
      {OVRA_BARCODE_EAN13,
       {.moduleSize = 3, .rowHeight = 40, .width = 2048, .height = 240, .offset = {-850, 0}}},
      {OVRA_BARCODE_PHARMACODE, {.moduleSize = 3, .rowHeight = 30, .paper = 160, .height = 40}}};
  for (const auto& [type, scene] : cases) {
    // The first label has its centre at 1024 - 850 = 174 and is 285 pixels long, so it begins
    // about 31 pixels from the border.
    const Label label = LabelOf(KindOf(type), type == OVRA_BARCODE_EAN13 ? "412345678901" : "2345");
    EXPECT_EQ(Texts(FindLabels(Picture(label, scene), {type})), std::vector{label.text});
  }
}

TEST(ReadBarcode2, AGuessGivesWayToASureReading) {
  const TestImage image = GeneratedImage<PixelU8>(500, 360, [](int, int) { return 215; });
  std::vector<double> stripes(79);
  // The remainder of a square by 7 is 0, 1, 2 or 4, and a third of it in whole numbers is 1 for
  // the 4 alone. So the widths are 1, or 2 where i leaves 2 or 5: bars that resemble a label but
  // hold none.
  for (size_t i = 0; i < stripes.size(); ++i) stripes[i] = 1 + i * i % 7 / 3;
  PaintSymbol(image, ModulesOf(stripes), {.moduleSize = 3, .rowHeight = 30, .offset = {0, -90}});
  const std::vector<uint32_t> types{OVRA_BARCODE_CODABAR};
  const auto guess = FindLabels(image, types);
  // The second half of the test means something only if these stripes do give a guess.
  ASSERT_EQ(guess->count, 1u);
  EXPECT_LT(guess->results->confidence, 1000);

  PaintSymbol(image, ModulesOf(LabelOf(KindOf(types[0]), "A123B").widths),
              {.moduleSize = 3, .rowHeight = 30, .ink = 120, .offset = {0, 90}});
  // The stripes are still in the picture. Texts leaves guesses out, so what counts is that the
  // sure reading is in the list.
  EXPECT_EQ(Texts(FindLabels(image, types)), std::vector<std::string>{"A123B"});
}

TEST(ReadBarcode2, BandsThatLeaveTheBarsEarlyAreOutvoted) {
  for (const uint32_t type : {OVRA_BARCODE_INTERLEAVED_2_OF_5, OVRA_BARCODE_PHARMACODE}) {
    const Label label =
        LabelOf(KindOf(type), type == OVRA_BARCODE_PHARMACODE ? "67247" : "12345278");
    const TestImage image = Picture(label, Scene(0));
    // The cut for Interleaved 2 of 5 falls behind the start of 4 modules, two pairs of 14 and 4
    // modules of the third, at 60 + 3 * 36 = 168. The third pair is 52, whose first 4 modules are
    // a wide bar, a narrow space and half a wide bar. That looks like the stop, so the upper rows
    // read as a complete 1234.
    const int end = type == OVRA_BARCODE_PHARMACODE ? 170 : 60 + 3 * (4 + 2 * 14 + 4);
    // Paints paper over the upper rows behind the cut; the lower rows keep the whole label and
    // have to prevail.
    for (int y = 0; y < 100; ++y) std::fill_n(&image.at<PixelU8>(end, y), image->width - end, 215);
    EXPECT_EQ(Texts(FindLabels(image, {type})), std::vector{label.text});
  }
}

// A digit may look like a guard, and the region holds only a part of the label.
TEST(ReadBarcode2, APartOfALabelIsNotReadAsAWholeOne) {
  for (const uint32_t type : {OVRA_BARCODE_INTERLEAVED_2_OF_5, OVRA_BARCODE_MSI}) {
    const Label label =
        LabelOf(KindOf(type), type == OVRA_BARCODE_MSI ? "627375274720198" : "055879511211");
    for (const int degrees : {15, 75}) {
      const TestImage image = Picture(
          label, {.moduleSize = 3, .degrees = double(degrees), .rowHeight = 30, .margin = 30});
      const AutoROI region;
      // The region takes the upper left four fifths of the picture in each direction, so it cuts
      // off a part of the turned label.
      ovraAddRectContour(region, Rect_struct{0, 0, image->height * 8 / 10, image->width * 8 / 10});
      // Finding nothing passes as well. What must not happen is a trusted reading of a part.
      for (const std::string& text : Texts(FindLabels(image, {type}, 1, region)))
        EXPECT_EQ(text, label.text) << degrees;
    }
  }
}

TEST(ReadBarcode2, AFrameOrASpotBesideALabelIsNoPartOfIt) {
  // Looked up by name, since the type alone does not say which ratio of wide to narrow is meant.
  const auto& kind =
      *std::ranges::find(kLabelKinds, std::string_view("Code 39 3:1"), &LabelKind::name);
  const Label label = LabelOf(kind, "TO385Z");
  for (const bool isFrame : {true, false}) {
    const TestImage image = Picture(label, {.moduleSize = 3, .rowHeight = 35, .margin = 40});
    // The bars end 40 pixels before the right side. The frame stands 16 pixels behind them and the
    // spot 5, both less than ten modules of 3 pixels, so the mark disturbs the quiet zone.
    const int x = image->width - 40 + (isFrame ? 16 : 5), height = isFrame ? image->height : 20;
    for (int y = 0; y < height; ++y)
      std::fill_n(&image.at<PixelU8>(x, (image->height - height) / 2 + y), 5, 40);
    EXPECT_EQ(Texts(FindLabels(image, {kind.type})), std::vector{label.text}) << isFrame;
  }
}

TEST(ReadBarcode2, AScratchAlongALabelMakesNoTwo) {
  const Label label = LabelOf(KindOf(OVRA_BARCODE_INTERLEAVED_2_OF_5), "070429");
  const TestImage image = Picture(label, {.moduleSize = 4, .rowHeight = 60, .margin = 30});
  // The scratch is 3 pixels high and a module 4 wide, so it is within the gap that AreHalvesOfOne
  // allows. At two thirds of the height it leaves two parts of unequal size.
  for (int y = 0; y < 3; ++y)
    std::fill_n(&image.at<PixelU8>(0, image->height * 2 / 3 + y), image->width, 215);
  // With room for six labels in the list, a second half with the same text would appear in it.
  EXPECT_EQ(Texts(FindLabels(image, {OVRA_BARCODE_INTERLEAVED_2_OF_5}, 6)),
            std::vector{label.text});
}

// Cut to its bars, so that the scans begin and end outside the picture.
TEST(ReadBarcode2, TwelveBitsReadAsEightDo) {
  const Label label = LabelOf(KindOf(OVRA_BARCODE_EAN13), "400638133393");
  // An EAN-13 is 95 modules long, so at 3 pixels each the image has no column to spare on either
  // side.
  const TestImage image = Picture(label, {.moduleSize = 3, .rowHeight = 50, .width = 95 * 3});
  const TestImage deep = GeneratedImage<PixelI16>(
      image->width, image->height, [&](int x, int y) { return 16 * image.at<PixelU8>(x, y); });
  EXPECT_EQ(Texts(FindLabels(image, {OVRA_BARCODE_EAN13})), std::vector{label.text});
  // The second option rises with the levels: 480 is 16 times the 30 used with images of 8 bits.
  EXPECT_EQ(Texts(FindLabels(deep, {OVRA_BARCODE_EAN13}, 1, nullptr, {9, 480, 8, 0})),
            std::vector{label.text});
}

TEST(ReadBarcode, ReadsEachLevelSymbology) {
  for (const LabelKind& kind : kLabelKinds) {
    for (const double moduleSize : {2.0, 2.7, 4.0}) {
      // The seeds are 20, 27 and 40, so each size gets a label of its own.
      const Label label = RandomLabel(kind, int(10 * moduleSize));
      // Even at 2 pixels a module the bars are 60 pixels high, more than the image, so they run
      // through from top to bottom.
      const TestImage image =
          Picture(label, {.moduleSize = moduleSize, .rowHeight = 30, .height = 40});
      EXPECT_EQ(ReadOne(image, kind.type), label.text) << kind.name << ' ' << moduleSize;
    }
  }
}

TEST(ReadBarcode, ReportsAWrongCheckCharacter) {
  // The first half of one label with the second of another.
  for (const LabelKind& kind : kLabelKinds) {
    if (kind.type == OVRA_BARCODE_PHARMACODE) continue;
    const bool fixedLength = !(kind.type & (OVRA_BARCODE_CODE93 | OVRA_BARCODE_CODE128));
    // Both labels must be equally long for their halves to fit together. Where the length may
    // vary, two texts of six letters see to that.
    Label label = fixedLength ? RandomLabel(kind, 2, kind.wide) : LabelOf(kind, "ABCDEF");
    const Label other = fixedLength ? RandomLabel(kind, 3, kind.wide) : LabelOf(kind, "UVWXYZ");
    // The cut must fall between characters, or the bars would not decode at all. Code 39 has 10
    // widths a character, so 30 are the start and two more; MSI has 2 for the start and 8 a digit,
    // 26 for three digits. Code 128 has 6 each, so 24 are the start and three more. Half of the 59
    // of an EAN-13 is 29: guard 3, six digits of 4, and 2 of the five equal widths in the middle.
    const size_t cut = kind.type == OVRA_BARCODE_CODE39            ? 30
                       : kind.type == OVRA_BARCODE_MSI             ? 26
                       : kind.type == OVRA_BARCODE_DATABAR_LIMITED ? 15
                       : kind.type & (16 | 32 | 256)               ? label.widths.size() / 2
                                                                   : 24;
    std::copy_n(other.widths.begin(), cut, label.widths.begin());
    const TestImage image = Picture(label, {.moduleSize = 3, .rowHeight = 30, .height = 40});
    // Validation is on here, and the failure has to be the check itself and not bars that cannot
    // be read.
    EXPECT_EQ(Outcome(!!Owned(ovraReadBarcode(image, kind.type, nullptr, 1))), kBarcodeBadChecksum)
        << kind.name;
  }
}

TEST(ReadBarcode, BothReadersFollowARotatedRectangleInAnyTypeOfImage) {
  const Label label = LabelOf(kCode128, "Tilt");
  const TestImage grey = Picture(
      label, {.moduleSize = 3, .degrees = 30, .rowHeight = 30, .width = 400, .height = 300});
  // The rectangle is 300 by 70 pixels around the middle of the image, and its angle of 30000
  // thousandths of a degree is that of the label.
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {50, 115, 350, 185, 30000}}});
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16, OVRA_IMAGE_U16, OVRA_IMAGE_FLOAT,
                              OVRA_IMAGE_RGB32, OVRA_IMAGE_HSL32, OVRA_IMAGE_RGBU64}) {
    const TestImage image(type);
    ASSERT_EQ(Convert(grey, image), kSuccess);
    EXPECT_EQ(ReadOne(image, kCode128.type, roi), label.text) << type;
    // With 0 the rectangle limits the search; with 1 the bars are read along the rectangle itself
    // and nothing is located.
    for (const int asRegion : {0, 1}) {
      EXPECT_EQ(Texts(FindLabels(image, {kCode128.type}, 1, roi, {9, 30, 8, asRegion})),
                std::vector{label.text})
          << type;
    }
  }
}

std::string Grades(const GRImage_struct* image, uint32_t type, int lineCount = 1) {
  const BarcodeGradingRequest grading{1, lineCount};
  const auto list =
      Owned(ovraReadBarcode3(image, &kUsualBarcodeOptions, &type, 1, 1, nullptr, 0, &grading));
  // The length is given explicitly because the letters have no terminating zero.
  return {list->grades, list->count * OVRA_BARCODE_GRADE_COUNT};
}

SymbolScene Flawless(int ink = 20, double degrees = 0) {
  return {.moduleSize = 4,
          .degrees = degrees,
          .noise = 0,
          .rowHeight = 25,
          .ink = ink,
          .paper = 200,
          .margin = 130};
}

TEST(GradeBarcode, FlawlessLabelsGetTenAs) {
  for (int seed = 0; const LabelKind& kind : kLabelKinds) {
    // The kinds take turns at 90, 180, 270 and 0 degrees. The product is 0 for a Pharmacode, which
    // has to stay upright.
    const int quarterTurns = ++seed % 4 * (kind.type != OVRA_BARCODE_PHARMACODE);
    // The number of lines begins at -2 and rises by one with each kind, so requests below 1 are
    // covered too.
    EXPECT_EQ(Grades(Picture(RandomLabel(kind, seed), Flawless(20, 90 * quarterTurns)), kind.type,
                     seed - 3),
              "AAAAAAAAAA")
        << kind.name;
  }
}

TEST(GradeBarcode, TheOutlineReachesTheEndsOfUprightBars) {
  const Label label = LabelOf(KindOf(OVRA_BARCODE_EAN13), "412345678901");
  for (const auto& [width, moduleSize, rowHeight] :
       {std::tuple{1280, 3, 18}, {1920, 3, 30}, {1920, 6, 17}, {1920, 7, 17}}) {
    const auto [image, corners] =
        DrawSymbol(ModulesOf(label.widths), {.moduleSize = double(moduleSize),
                                             .rowHeight = double(rowHeight),
                                             .width = width,
                                             .height = width * 3 / 4});
    const auto list = FindLabels(image, {OVRA_BARCODE_EAN13});
    ASSERT_EQ(list->count, 1u);
    // The corners are checked first, since an outline that misses the ends of the bars would also
    // disturb the grade below.
    EXPECT_LT(WorstCornerDistance(corners, list->results->bounds), 20) << width << ' ' << rowHeight;
    EXPECT_EQ(Grades(image, OVRA_BARCODE_EAN13).at(0), 'A') << width << ' ' << rowHeight;
  }
}

TEST(GradeBarcode, EachFlawLowersItsOwnGrade) {
  const Label label = LabelOf(kCode128, "Grade");
  // Ink darkens from 128 to 76 on paper of 200. The fifth letter goes through D, C and B, and the
  // third is F once the ink is above half the paper, as 106 is and 76 is not. The first letter is
  // the lowest of the others here.
  EXPECT_EQ(Grades(Picture(label, Flawless(76)), kCode128.type), "BAAABAAAAA");
  EXPECT_EQ(Grades(Picture(label, Flawless(106)), kCode128.type), "FAFACAAAAA");
  EXPECT_EQ(Grades(Picture(label, Flawless(128)), kCode128.type), "FAFADAAAAA");

  const auto withPrint = [&](const Label& printed, double modulesFromCentre,
                             const SymbolScene& scene) {
    const TestImage image = Picture(printed, scene);
    SymbolScene print = scene;
    // The factor 4 is the size of a module in pixels, so the distance counts in modules from the
    // centre of the label to that of the print.
    print.offset.x = 4 * modulesFromCentre;
    PaintSymbol(image, ModulesOf({4}), print);
    return image;
  };
  // The label is 90 modules long: seven characters of 11 and a stop of 13. Its half of 45, 7 free
  // modules and half of the print's 4 put the print seven modules before the first bar. The first
  // letter stays A, so the last one does not enter into it.
  EXPECT_EQ(Grades(withPrint(label, -(45 + 7 + 2), Flawless()), kCode128.type), "AAAAAAAAAF");
  // Eight modules are enough behind an EAN-13, but not before it.
  const Label ean = LabelOf(KindOf(OVRA_BARCODE_EAN13), "412345678901");
  EXPECT_EQ(Grades(withPrint(ean, 47.5 + 8 + 2, Flawless()), OVRA_BARCODE_EAN13).back(), 'A');
  // Turned by 180 degrees the label has its beginning on the side of the print.
  EXPECT_EQ(Grades(withPrint(ean, 47.5 + 8 + 2, Flawless(20, 180)), OVRA_BARCODE_EAN13).back(),
            'F');
  // The outline of a low, turned label is too high and lies askew.
  for (const auto& [height, printHeight] : {std::pair(8, 25), {10, 10}}) {
    SymbolScene low = Flawless(20, 7);
    low.rowHeight = height;
    const TestImage image = Picture(label, low);
    low.rowHeight = printHeight;
    // The print is moved along the turned label and not along the row, so that the gap is again
    // seven modules.
    low.offset = -4 * (45 + 7 + 2) * ScreenDirection(low.degrees);
    PaintSymbol(image, ModulesOf({4}), low);
    EXPECT_EQ(Grades(image, kCode128.type).back(), 'F') << height;
  }

  // Every second bar is a quarter of a module late.
  Label shaky = label;
  // Four units now make a module, and the scene below draws them at one pixel each. The label
  // keeps its size but can be changed by quarters.
  for (double& width : shaky.widths) width *= 4;
  // Widths with an odd index are spaces. One grows by a quarter of a module and the next shrinks
  // by as much, so the bar between them moves and everything behind it stays in place.
  for (size_t i = 1; i + 2 < shaky.widths.size(); i += 4) ++shaky.widths[i], --shaky.widths[i + 2];
  SymbolScene fine = Flawless();
  fine.moduleSize = 1, fine.rowHeight = 100;
  // Later letters are worse grades, so greater than A means lowered.
  EXPECT_GT(Grades(Picture(shaky, fine), kCode128.type).at(OVRA_BARCODE_GRADE_DECODABILITY), 'A');

  // Eleven modules are enough, also beside bars that the ink has widened by a quarter.
  Label bold = label;
  // A bar gains a quarter of a module and a space loses one: a bar of one module becomes 5 pixels,
  // a space 3.
  for (size_t i = 0; i < bold.widths.size(); ++i)
    bold.widths[i] = 4 * bold.widths[i] + (i % 2 ? -1 : 1);
  // Here the print's 4 units are one module and not four, hence the half module for its centre.
  EXPECT_EQ(Grades(withPrint(bold, -(45 + 11 + 0.5), fine), kCode128.type).back(), 'A');
}

TEST(GradeBarcode, DecodabilityCountsFromTheNearestWholeModules) {
  barcode::DecodedBarcode label;
  label.symbology = barcode::FindSymbology(OVRA_BARCODE_CODE128);
  label.units = {2, 1, 1, 2, 3, 2, 2, 1, 2, 2, 2, 2, 2, 3, 3, 1, 1, 1, 2};
  label.widths.assign(label.units.begin(), label.units.end());
  // Both changes are within the second character, whose total stays at 11 modules.
  label.widths[6] += 0.8, label.widths[11] -= 0.8;  // one of four pairs becomes 3.8
  // The pair of 3.8 is 0.2 from the whole number 4, which is 0.4 of the half module that would
  // make it ambiguous. As one pair in four it costs a quarter of that, so the result is 0.9.
  EXPECT_NEAR(barcode::ComputeDecodability(label), 1 - 0.4 / 4, 1e-9);
}

TEST(ReadBarcode2, RefusesWhatItCannotSearch) {
  // Sixteen pixels are the least that the search accepts; the 3 by 5 below are one too few.
  const TestImage image(OVRA_IMAGE_U8, 4, 4);
  const AutoROI oval = RegionOf({{OVRA_CONTOUR_OVAL, {0, 0, 4, 4}}}),
                rect = RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 4, 4}}});
  EXPECT_EQ(Outcome(!!FindLabels(image, {8})), kSuccess);
  EXPECT_EQ(Outcome(!!FindLabels(TestImage(OVRA_IMAGE_U8, 3, 5), {8})), kNoPixels);
  EXPECT_EQ(Outcome(!!FindLabels(TestImage(OVRA_IMAGE_COMPLEX, 9, 9), {8})), kTypeNotSupported);
  // The exported function refuses the empty list before the engine sees it.
  EXPECT_EQ(Outcome(!!FindLabels(image, {})), kNullPointer);
  EXPECT_EQ(Outcome(!!FindLabels(image, {8}, 0)), kBarcodeBadCount);
  EXPECT_EQ(Outcome(!!FindLabels(image, {8}, 1, oval)), kBadRegion);
  // Reading a given region needs a region. Its shape is looked at before the count, so the next
  // line, with a proper rectangle, gets as far as the count of 2.
  EXPECT_EQ(Outcome(!!FindLabels(image, {8}, 1, nullptr, {9, 30, 8, 1})), kBadRegion);
  EXPECT_EQ(Outcome(!!FindLabels(image, {8}, 2, rect, {9, 30, 8, 1})), kBarcodeBadCount);
  EXPECT_EQ(Outcome(ovraReadBarcode(image, 8, oval, 0)), kBadRegion);
  EXPECT_EQ(Outcome(ovraReadBarcode(image, 8, rect, 0)), kBarcodeRegionTooSmall);
  // Type 3 has two bits set, and a type must be one.
  EXPECT_EQ(Outcome(ovraReadBarcode(Picture(LabelOf(kCode128, "A"), Scene(0)), 3, nullptr, 0)),
            kBarcodeBadType);
}

TEST(ReadBarcode, OddImagesRegionsAndOptionsEndCleanly) {
  const TestImage images[] = {
      TestImage(OVRA_IMAGE_U8, 90, 70),
      RandomImage<PixelU8>(90, 70),
      RandomImage<PixelU16>(200, 1),
      RandomImage<PixelRGBU64>(3, 90),
      GeneratedImage<PixelU8>(90, 70, [](int x, int) { return x / 3 % 2 * 255; }),
      GeneratedImage<PixelFloat32>(90, 70,
                                   [](int x, int y) {
                                     // Puts numbers that are none on the diagonal, an infinite
                                     // column at 40 and stripes of huge negative values into one
                                     // picture.
                                     return x == y ? NAN : x == 40 ? INFINITY : x / 3 % 2 * -1e30;
                                   }),
      Picture(LabelOf(kCode128, "A"), {.moduleSize = 2, .rowHeight = 20, .margin = 20})};
  // Holds the extremes of the type, where sums and differences overflow, besides ordinary sizes
  // and values around 0.
  constexpr int32_t kValues[] = {INT32_MIN, -30, -1, 0, 1, 2, 9, 30, 31, 69, 130, 700, INT32_MAX};
  constexpr uint32_t kTypes[] = {0, 1, 2, 3, 4, 8, 16, 32, 64, 128, 256, 1024, 512};
  std::mt19937 random(1);
  const auto any = [&] { return kValues[random() % std::size(kValues)]; };
  for (int round = 0; round < 700; ++round) {
    const TestImage& image = images[round % std::size(images)];
    // A third of the rounds have no region, a third an upright rectangle and a third a turned one.
    // Corners may be far outside the image or in the wrong order.
    const AutoROI roi =
        round % 3 == 0 ? AutoROI()
                       : RegionOf({{OVRA_CONTOUR_ROTATED_RECT,
                                    {any(), any(), any(), any(), round % 3 == 1 ? 0 : any()}}});
    // Without a region the last option must be 0, or the call would be refused for want of one.
    const BarcodeReadOptions options{any(), any(), any(), round % 3 == 0 ? 0 : any()};
    const BarcodeGradingRequest grading{1, any()};
    // The list of types contains 0 and 3, which name no single symbology and must be passed over.
    // The count is 1 where a region is read as given, and otherwise made odd, since 0 would be
    // refused.
    const auto list =
        Owned(ovraReadBarcode3(image, &options, kTypes, std::size(kTypes),
                               options.useRoiAsRegion > 0 ? 1 : any() | 1, roi, 1, &grading));
    ASSERT_EQ(Outcome(!!list), kSuccess) << round;
    // The single reader may refuse such input in its own terms. What must not come out is an
    // internal error.
    ASSERT_NE(Outcome(!!Owned(ovraReadBarcode(image, 1 << round % 11, roi, 1))), kInternalError)
        << round;
  }
}

TEST(ReadBarcode, AnswersTheHost) {
  const TestImage image = Picture(LabelOf(KindOf(OVRA_BARCODE_EAN8), "9123456"), Flawless());
  const auto textOf = [](GWHandle handle) {
    const auto characters = HostElements<const char>(handle);
    return std::string(characters.begin(), characters.end());
  };
  HostError error;
  HostArray<char> text, check;
  char first = 0, second = 0;
  double confidence = 0;
  uint32_t index = 0, count = 0;
  GW_ReadBarcode2(image.ref(), 5, nullptr, 0, text, &first, &second, &confidence, &index, check,
                  &error);
  EXPECT_EQ(error.Take(), kSuccess);
  // The parentheses make the sum start from a string; without them the two characters would be
  // added as numbers. The drawn text has seven digits, and the 8 is the check digit.
  EXPECT_EQ(first + (second + textOf(text)) + textOf(check), "91234568");
  EXPECT_EQ(std::pair(confidence, index), std::pair(1000.0, 5u));
  GW_ReadBarcode(image.ref(), 6, nullptr, 0, text, &first, &second, &confidence, &index, &error);
  // Index 6 asks for an EAN-13 where an EAN-8 is drawn.
  EXPECT_EQ(error.Take(), kBarcodeBadEan13);

  HostArray<GW_BarcodeResult> results;
  HostArray<GW_BarcodeGrades> grades;
  const BarcodeGradingRequest grading{1, 1};
  // Index 5 is the right one, and the repeated 4 must not lead to a second search result.
  GW_ReadBarcode4(image.ref(), &kUsualBarcodeOptions, HostArray<uint32_t>{4, 5, 4}, 1, nullptr, 0,
                  &grading, results, &count, grades, &error);
  ASSERT_EQ(std::pair(error.Take(), count), std::pair(kSuccess, 1u));
  const GW_BarcodeResult result = results.elements().at(0);
  // The characters come as arrays in this record, so a missing one would simply add nothing.
  EXPECT_EQ(textOf(result.firstCharacter) + textOf(result.secondCharacter) + textOf(result.text) +
                textOf(result.checkText),
            "91234568");
  EXPECT_EQ(result.typeIndex, 5u);
  // Five points are expected for the four corners of the label.
  EXPECT_EQ(HostElements<PointFloat>(result.bounds).size(), 5u);
  for (const GW_BarcodeGrades record = grades.elements().at(0); GWHandle letter : record.letters) {
    EXPECT_EQ(textOf(letter), "A");
    // These inner handles are disposed of here one by one; the results are handed to the next call
    // instead.
    DisposeHandle(letter);
  }
  GW_ReadBarcode3(image.ref(), &kUsualBarcodeOptions, HostArray<uint32_t>{6}, 1, nullptr, 0,
                  results, &count, &error);
  // A search that finds nothing succeeds with a count of 0, unlike the single reader. The record
  // from the call before has to be gone.
  EXPECT_EQ(std::pair(error.Take(), count), std::pair(kSuccess, 0u));
  EXPECT_TRUE(results.elements().empty());
}

}  // namespace
