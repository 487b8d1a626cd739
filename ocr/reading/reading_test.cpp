/*
 * Drives the whole way from a drawn image to text, boxes, scores and thresholds, mostly through a
 * TextReader. A typical test draws a scene or computes pixels from a formula, sets options, trains
 * or reads, and compares with values that follow from the drawing. The options stay in the reader
 * between calls, so the order of steps within a test counts. For turned regions the boxes are in
 * the coordinates of the upright result, not of the image.
 */
#include <thread>

#include "ocr/reading/text_region.h"
#include "ocr/segmentation/automatic_threshold.h"
#include "ocr/session/session.h"
#include "ovra/errors.h"
#include "private/ocr.h"
#include "testing/checks.h"
#include "testing/print_scenes.h"
#include "testing/regions.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::Ge;
using testing::Le;

// Black boxes on white.
TestImage Boxes(int width, int height, std::initializer_list<RectBounds> boxes) {
  // Right and bottom are exclusive, so {2, 5, 12, 15} is 10 by 10 pixels. Boxes may touch, which
  // is how bridged characters are drawn.
  return GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
    const auto holds = [&](const RectBounds& b) {
      return x >= b.left && x < b.right && y >= b.top && y < b.bottom;
    };
    return std::ranges::any_of(boxes, holds) ? 0 : 255;
  });
}

std::vector<std::array<int, 4>> BoxesOf(const TextReadReport4& report) {
  std::vector<std::array<int, 4>> boxes;
  for (const CharReadReport3& c : std::span(report.characters, report.count))
    boxes.push_back({c.left, c.top, c.left + c.width, c.top + c.height});
  return boxes;
}

// The twelve cases pair each value of i % 3 with each of i % 4 once, because 3 and 4 have no
// common factor. The compare variant alternates, so it is tied to the threshold mode.
TEST(ReadText, ReadsOtherSizesUnderEveryComparisonAndThreshold) {
  TextReader reader = TrainedOnDots();
  reader.read->acceptanceLevel = 600;
  PrintScene scene{.text = "K4T2EAC73", .height = 28, .noise = 6, .blur = 0.5};
  for (const bool dark : {true, false}) {
    const PrintPicture picture = DrawPrint(scene);
    for (uint32_t i = 0; i < 12; ++i) {
      reader.read->featureMode = i % 3;
      reader.read->compareVariant = i % 2;
      reader.threshold.mode = i % 4;
      reader.threshold.dualThreshold = i >= 4 && i < 8;
      reader.threshold.histogramTails =
          reader.threshold.dualThreshold || i % 4 == OVRA_OCR_NONLINEAR;
      reader.threshold.darkCharacters = dark;
      // The fixed mode gets 0 to 125 for dark print and 125 to 255 for bright; the others get the
      // full range.
      reader.threshold.lower = i % 4 == OVRA_OCR_FIXED && !dark ? 125 : 0;
      reader.threshold.upper = i % 4 == OVRA_OCR_FIXED && dark ? 125 : 255;
      EXPECT_EQ(reader.Text(picture), scene.text) << "case " << i << ", dark " << dark;
    }
    // The second round prints bright on dark; `dark` changes with it, so scene and settings stay
    // matched.
    std::swap(scene.ink, scene.paper);
  }
}

// `trained` knows the letters already, while `fresh` learns the very picture it reads, under
// unrelated names. Getting wxyz back shows that training and reading cut a turned or bent line
// into the same characters in the same order.
TEST(ReadText, ReadsAndPlacesTurnedAndBentLinesUnderEveryStrategy) {
  const std::pair<double, double> poses[] = {{0, 0}, {33, 0}, {180, 0}, {-100, 0}, {70, 70}};
  TextReader trained = TrainedOnDots();
  for (const uint32_t strategy : {OVRA_OCR_GLOBAL, OVRA_OCR_LOCAL, OVRA_OCR_COLOR}) {
    for (const auto& [degrees, radius] : poses) {
      SCOPED_TRACE(testing::Message() << strategy << ", " << degrees);
      const double lastLight = strategy == OVRA_OCR_LOCAL ? 0.5 : 1;
      PrintPicture picture =
          DrawPrint({.text = "A2KE", .degrees = degrees, .radius = radius, .lastLight = lastLight});
      TextReader fresh;
      for (TextReader* reader : {&trained, &fresh}) {
        if (strategy == OVRA_OCR_COLOR) reader->SelectRed();
        reader->threshold.strategy = strategy;
      }
      if (strategy == OVRA_OCR_COLOR) picture.image = InRedOnGreen(picture.image);
      const auto report = trained.Read(picture.image, picture.region);
      EXPECT_STREQ(report->text, "A2KE");
      EXPECT_LT(WorstCentreDistance(report->outlines, picture), 2);
      ASSERT_TRUE(fresh.Train(picture, "wxyz"));
      EXPECT_EQ(fresh.Text(picture), "wxyz");
    }
  }
}

// Around a grey label that lies whole in the image, with its region reaching beyond on all sides.
TEST(ReadText, ReadsRegionsThatReachBeyondTheImage) {
  TextReader reader = TrainedOnDots();
  for (const uint32_t strategy : {OVRA_OCR_GLOBAL, OVRA_OCR_LOCAL, OVRA_OCR_COLOR}) {
    reader.threshold.strategy = strategy;
    if (strategy == OVRA_OCR_COLOR) reader.SelectRed();
    for (const auto& [degrees, radius] : {std::pair{33, 0}, {180, 0}, {70, 70}}) {
      PrintPicture picture = DrawPrint({.text = "A2KE",
                                        .degrees = double(degrees),
                                        .radius = double(radius),
                                        .paper = 140,
                                        .lastLight = strategy == OVRA_OCR_COLOR ? 1 : 0.8});
      const std::span<const int32_t> tight = ContourWords(picture.region->first);
      std::vector<int32_t> words(tight.begin(), tight.end());
      const int side = picture.image->width;
      if (radius) {
        words[3] += side;
      } else {
        // Each side moves out by half the image's width, so the centre of the rectangle, about
        // which it is turned, stays where it is.
        words[0] -= side / 2, words[1] -= side / 2, words[2] += side / 2, words[3] += side / 2;
      }
      picture.region = RegionOf({{uint32_t(picture.region->first->kind), words}});
      if (strategy == OVRA_OCR_COLOR) picture.image = InRedOnGreen(picture.image);
      EXPECT_EQ(reader.Text(picture), "A2KE") << strategy << ", " << degrees;
    }
  }
}

// The region measures 40 by 30, so its corners lie 25 from the centre: images with sides of 50 or
// more hold it at any angle, smaller ones do not. All 1200 pixels must come out as 139 or 140 all
// the same, so what lies beyond has to be filled from the image's own level and not with the 255
// of `bright`.
TEST(TextRegion, BeyondTheImageThereIsPaperAndPrintAtItsRimStays) {
  const TestImage storage;
  std::vector<uint8_t> outside;
  const Ocr::Paper bright{255, &outside};
  for (int side = 40; side < 60; ++side) {
    const TestImage bare = GeneratedImage<PixelU8>(side, side, [](int, int) { return 140; });
    for (int degrees = 1; degrees < 360; degrees += 4) {
      const int left = side / 2 - 20, top = side / 2 - 15;
      const AutoROI roi =
          RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {left, top, left + 40, top + 30, degrees * 1000}}});
      const Ocr::GreyPlane greys = Ocr::TextRegion::Of(bare, roi, {}).Greys(storage, bright);
      // Sampling truncates, and may give 139.
      EXPECT_EQ(Ocr::CountPixelsInRange(greys, {139, 140}), 40 * 30) << side << ", " << degrees;
    }
  }
  // The region is 58 wide and turned by 180 degrees. The bar at 32 to 40 is 41 to 49 from its left
  // edge, and so appears at 58 - 49 = 9 to 17. The full 8 columns show that print at the rim is
  // neither eaten nor extended.
  const TestImage bars = Boxes(40, 20, {{0, 0, 8, 20}, {16, 0, 24, 20}, {32, 0, 40, 20}});
  const AutoROI beyond = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {-9, -9, 49, 29, 180'000}}});
  EXPECT_THAT(
      BoxesOf(*TextReader().Read(bars, beyond)),
      ElementsAre(std::array{9, 9, 17, 29}, std::array{25, 9, 33, 29}, std::array{41, 9, 49, 29}));
}

// The region of side 30 is centred on the bar, at (27, 20), and that of side 31 lies half a pixel
// off, where a rounding slip in mapping back would shift the outline at some of the turns.
TEST(ReadText, OutlinesLieOnTheCharactersWhicheverWayTheRegionIsTurned) {
  const TestImage bar = Boxes(60, 40, {{24, 10, 30, 30}});
  TextReader reader;
  for (const int side : {30, 31}) {
    for (const int degrees : {0, 90, 180, 270}) {
      const AutoROI region =
          RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {12, 5, 12 + side, 5 + side, degrees * 1000}}});
      const auto report = reader.Read(bar, region);
      const std::span<const int32_t> words = ContourWords(report->outlines->first);
      // Opposite edges are added and not halved, which keeps the centre in whole numbers.
      EXPECT_THAT((std::array{words[0] + words[2], words[1] + words[3]}),
                  ElementsAre(24 + 30, 10 + 30))
          << side << ", " << degrees;
    }
  }
}

TEST(ReadText, StrokesKeepTheirWidthBesideADarkTable) {
  // Two bars with soft sides on a label, whose table ends close around it.
  const TestImage label = GeneratedImage<PixelU8>(60, 40, [](int x, int y) {
    // The soft columns are ink only if the threshold reaches 75. Were the dark table to weigh too
    // much, the threshold could fall below that, and the bars would shrink from 6 columns to 4.
    const int table = 40, paper = 190, soft = 75;
    if (x < 6 || y < 6 || x >= 54 || y >= 34) return table;
    const int inBar = (x + 4) % 20;  // 0 to 5
    if (y < 10 || y >= 30 || x < 16 || x >= 42 || inBar > 5) return paper;
    return inBar == 0 || inBar == 5 ? soft : table;
  });
  TextReader reader;
  reader.threshold.rejectBorder = true;
  // The region reaches two columns past the right edge. Turned within its 62 columns, the bar at
  // 36 to 42 starts at 62 - 42 = 20.
  const AutoROI beyond = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {0, 0, 62, 40, 180'000}}});
  EXPECT_THAT(BoxesOf(*reader.Read(label, beyond)),
              ElementsAre(std::array{20, 10, 26, 30}, std::array{40, 10, 46, 30}));
}

// The paper at 130 lies halfway between the ink and the table, so a threshold drawn up by the
// table could take paper for ink. The six columns beyond the left edge must stay empty.
TEST(ReadText, ABrightTableAtOneEndMakesNoInkBeyondTheImageAtTheOther) {
  const TestImage label = GeneratedImage<PixelU8>(80, 40, [](int x, int y) {
    const int ink = 20, paper = 130, table = 240;
    if (x >= 62) return table;
    return x >= 10 && x < 50 && x % 20 >= 10 && x % 20 < 18 && y >= 5 && y < 35 ? ink : paper;
  });
  const AutoROI beyond = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {-6, 0, 80, 40, 180'000}}});
  EXPECT_THAT(BoxesOf(*TextReader().Read(label, beyond)),
              ElementsAre(std::array{42, 5, 50, 35}, std::array{62, 5, 70, 35}));
}

// The table frames the label at a level between ink and paper, and the ten columns beyond the left
// edge border on it. The count is three if just the bars at 10, 30 and 50 are found.
TEST(ReadText, ATableBetweenInkAndPaperIsNoInk) {
  const AutoROI beyond = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {-10, 0, 80, 40, 180'000}}});
  TextReader reader;
  for (const auto& [tails, table] : {std::pair{false, 80}, {true, 70}}) {
    const TestImage label = GeneratedImage<PixelU8>(80, 40, [table](int x, int y) {
      const int ink = 20, paper = 190;
      if (x < 6 || y < 6 || x >= 74 || y >= 34) return table;
      return x >= 10 && x < 70 && x % 20 >= 10 && x % 20 < 16 && y >= 10 && y < 30 ? ink : paper;
    });
    reader.threshold.histogramTails = tails;
    EXPECT_EQ(reader.Read(label, beyond)->count, 3u) << tails;
  }

  // Nor are embossed strokes a table, whose dark side is far less than the whole.
  const TestImage embossed = GeneratedImage<PixelU8>(80, 40, [](int x, int y) {
    // Each stroke has eight columns at 65 and two at 20. A threshold between those levels would
    // leave only the two, so the expected width of 10 shows that both are ink. The histogram tails
    // are still on from the last round above.
    const int shade = 20, stroke = 65, paper = 220;
    if (x < 10 || x % 20 < 10 || y < 5 || y >= 35) return paper;
    return x % 20 >= 18 ? shade : stroke;
  });
  EXPECT_THAT(BoxesOf(*reader.Read(embossed, nullptr)),
              ElementsAre(std::array{10, 5, 20, 35}, std::array{30, 5, 40, 35},
                          std::array{50, 5, 60, 35}, std::array{70, 5, 80, 35}));
}

// The paper is darkest, at 40, on the left edge, just where the region reaches 20 columns beyond.
// With bright paper filled in there, the dark rim could pass for ink and add a box.
TEST(ReadText, DarkPaperAtTheImagesRimGoesOnBeyondIt) {
  const TestImage label = GeneratedImage<PixelU8>(90, 40, [](int x, int y) {
    const int paper = 40 + x;
    return x >= 10 && x < 70 && x % 20 >= 10 && x % 20 < 16 && y >= 10 && y < 30 ? 5 : paper;
  });
  TextReader reader;
  reader.threshold.mode = OVRA_OCR_NONLINEAR;
  const AutoROI beyond = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {-20, 0, 90, 40, 180'000}}});
  for (const uint32_t strategy : {OVRA_OCR_GLOBAL, OVRA_OCR_LOCAL}) {
    reader.threshold.strategy = strategy;
    EXPECT_THAT(BoxesOf(*reader.Read(label, beyond)),
                ElementsAre(std::array{34, 10, 40, 30}, std::array{54, 10, 60, 30},
                            std::array{74, 10, 80, 30}))
        << strategy;
  }
}

// The deep image holds the same levels times 256; in the colour image two channels carry the print
// and the third stays at 90. For the local strategy StrategySource asks for U8 where the region is
// turned, while an upright one keeps the 16 bits, so both ways are read.
TEST(ReadText, TakesDeepAndColourImages) {
  TextReader reader = TrainedOnDots();
  for (const double degrees : {0, 20}) {
    const PrintPicture picture = DrawPrint({.text = "C47", .degrees = degrees});
    const auto greys = PixelsOf<PixelU8>(picture.image);
    const TestImage deep = GeneratedImage<PixelU16>(
        greys.width, greys.height, [&](int x, int y) { return greys(x, y) * 256; });
    const TestImage rgb = GeneratedImage<PixelRGB32>(greys.width, greys.height, [&](int x, int y) {
      return RGB_struct{greys(x, y), greys(x, y), 90, 0};
    });
    for (const uint32_t strategy : {OVRA_OCR_GLOBAL, OVRA_OCR_LOCAL}) {
      reader.threshold.strategy = strategy;
      EXPECT_STREQ(reader.Read(deep, picture.region)->text, "C47");
      EXPECT_STREQ(reader.Read(rgb, picture.region)->text, "C47");
    }
  }
}

TEST(ReadText, ReadsTiltedLinesWithSpacesAndSeparators) {
  TextReader reader = TrainedOnDots();
  reader.spacing.readLines = true;
  reader.spacing.spaceGap = 15;
  // The two small tilts are read without a region, so the slope of the lines has to be found from
  // the print itself. At 130 degrees the region supplies the direction.
  for (const double degrees : {-8, 5, 130}) {
    const PrintPicture picture =
        DrawPrint({.text = "AC 234K\nKEA7T32\n4E3C 2A", .degrees = degrees});
    const auto report = reader.Read(picture.image, degrees > 20 ? picture.region.get() : nullptr);
    EXPECT_STREQ(report->text, "AC 234K\r\nKEA7T32\r\n4E3C 2A") << degrees;
    EXPECT_EQ(report->lineCount, 3u);
    EXPECT_LT(WorstCentreDistance(report->outlines, picture), 2.5) << degrees;
  }
}

// The text stands 100 pixels in from the left and top, and its company in that margin. The shapes
// there may be read as extra characters in front, hence EndsWith.
TEST(ReadText, ReadsLinesWhateverStandsBesideThem) {
  TextReader reader = TrainedOnDots();
  reader.spacing.readLines = true;
  reader.spacing.lineSeparator = OVRA_OCR_LF;
  const std::string text = "AC234K\nKEA7T32\n4E3C2A";
  const TestImage label = DrawPrint({text}).image;
  const int width = label->width, height = label->height;
  const auto disc = [](int x, int y) { return std::hypot(x, y) < 45; };
  // Coordinates count from the label's corner, so the margin is negative. The table is six columns
  // wide, from -100 to -95. For the bars, % keeps the sign of x, so x % 7 runs from -6 to 0, and
  // -6, -5 and -4 make bars of three columns in seven.
  const std::pair<const char*, std::function<bool(int, int)>> company[] = {
      {"a table", [&](int x, int) { return x < -94; }},
      {"a disc", [&](int x, int y) { return disc(x + 50, y - height / 2); }},
      {"a disc above", [&](int x, int y) { return disc(x - width / 2, y + 46); }},
      {"bars", [&](int x, int y) { return x < -4 && x % 7 < -3 && y > 5 && y < height - 5; }}};
  for (const auto& [name, isInk] : company) {
    const TestImage scene = GeneratedImage<PixelU8>(width + 100, height + 100, [&](int x, int y) {
      x -= 100, y -= 100;
      if (isInk(x, y)) return uint8_t{40};
      return x < 0 || y < 0 ? uint8_t{210} : PixelsOf<PixelU8>(label)(x, y);
    });
    EXPECT_THAT(reader.Read(scene, nullptr)->text, testing::EndsWith(text)) << name;
  }
}

TEST(ReadText, ReadsLinesOfDotsAndOfLooselySetPrint) {
  Typeface apart{{}, 35};  // round dots of 4 pixels, 5 from one to the next
  for (const auto& [character, solid] : DotTypeface().glyphs) {
    Glyph& glyph = apart.glyphs[character] = {25, 35, {}};
    for (int y = 0; y < 35; ++y) {
      for (int x = 0; x < 25; ++x) {
        // The corners of a 4 by 4 dot have remainders 0 or 3 both ways, and % 3 turns both into 0,
        // so they are left out and 12 pixels remain.
        const bool isRound = x % 5 < 4 && y % 5 < 4 && (x % 5 % 3 || y % 5 % 3);
        glyph.ink.push_back(isRound ? solid.ink[y / 5 * 5 + x / 5] : 0);
      }
    }
  }
  struct Case {
    const Typeface* typeface;
    double gap;
    int maxGap;
  };
  // The round dots are one pixel apart, so a gap of 1 is the least that holds a character
  // together. The largest gap in each case stays below the space between characters, 10 or 6.
  for (const auto& [typeface, gap, maxGap] :
       {Case{&apart, 10, 1}, Case{&apart, 10, 3}, Case{&DotTypeface(), 6, 4}}) {
    TextReader reader;
    reader.spacing.maxHorizontalGap = reader.spacing.minSpacing = maxGap;
    PrintScene scene{.text = kDotAlphabet, .typeface = typeface, .height = 35, .gap = gap};
    ASSERT_TRUE(reader.Train(DrawPrint(scene), kDotAlphabet));
    reader.spacing.readLines = true;
    reader.spacing.lineSeparator = OVRA_OCR_LF;
    scene.text = "7724A2K\nKEA7T32";
    EXPECT_EQ(reader.Text(DrawPrint(scene)), scene.text) << gap << ", " << maxGap;
  }
}

TEST(ReadText, FindsLinesOfCloseLettersOfMarksAndAmongSpecks) {
  std::mt19937 random(1);
  struct Case {
    const char* name;
    TestImage image;
    std::vector<std::array<int, 4>> expected;
  };
  // The three heavy letters come out as one box, since one empty column is within the default gap,
  // but they must still form a line apart from the lower one. The marks lie 5 or 9 rows from what
  // they belong to and the caption 6 rows above the large letters, so distance alone does not tell
  // a mark from a line.
  const Case cases[] = {
      {"heavy letters, a column apart in the first of two lines",
       Boxes(80, 70,
             {{10, 10, 22, 28},
              {23, 10, 35, 28},
              {36, 10, 48, 28},
              {10, 40, 22, 58},
              {26, 40, 38, 58},
              {42, 40, 54, 58}}),
       {{10, 10, 48, 28}, {10, 40, 22, 58}, {26, 40, 38, 58}, {42, 40, 54, 58}}},
      {"a letter and a colon",
       Boxes(60, 50, {{10, 10, 24, 34}, {30, 15, 35, 20}, {30, 29, 35, 34}}),
       {{10, 10, 24, 34}, {30, 15, 35, 34}}},
      {"an umlaut between letters",
       Boxes(70, 50,
             {{10, 20, 22, 36},
              {26, 20, 38, 36},
              {26, 10, 31, 15},
              {33, 10, 38, 15},
              {42, 20, 54, 36}}),
       {{10, 20, 22, 36}, {26, 10, 38, 36}, {42, 20, 54, 36}}},
      {"a small caption close above large letters",
       Boxes(80, 70,
             {{10, 10, 15, 20},
              {18, 10, 23, 20},
              {26, 10, 31, 20},
              {10, 26, 26, 58},
              {30, 26, 46, 58},
              {50, 26, 66, 58}}),
       {{10, 10, 15, 20},
        {18, 10, 23, 20},
        {26, 10, 31, 20},
        {10, 26, 26, 58},
        {30, 26, 46, 58},
        {50, 26, 66, 58}}},
      {"specks around two letters",
       GeneratedImage<PixelU8>(200, 200,
                               [&](int x, int y) {
                                 // Specks cover about 8 percent of the rows above 80 and from 120
                                 // on, which leaves five clear rows on either side of the letters.
                                 const bool isBeside = y < 80 || y >= 120;
                                 const bool isLetter = !isBeside && y >= 85 && y < 115 && x >= 80 &&
                                                       x < 120 && (x < 95 || x >= 105);
                                 return isLetter || (isBeside && random() % 100 < 8) ? 0 : 255;
                               }),
       {{80, 85, 95, 115}, {105, 85, 120, 115}}}};
  TextReader reader;
  reader.spacing.readLines = true;
  for (const auto& [name, image, expected] : cases)
    EXPECT_EQ(BoxesOf(*reader.Read(image, nullptr)), expected) << name;
}

TEST(ReadText, KeepsTheBestLines) {
  TextReader reader;
  reader.spacing.readLines = true;
  reader.spacing.lineSeparator = OVRA_OCR_LF;
  ASSERT_TRUE(reader.Train(DrawPrint({"AC\n23"}), "AC\n23"));
  const TestImage label = DrawPrint({"32\nKK\nCA"}).image;
  EXPECT_STREQ(reader.Read(label, nullptr)->text, "32\n??\nCA");
  // The third argument is the number of lines expected. K is not trained, so the middle line falls
  // furthest short of the acceptance level, and KeepBestLines drops it.
  const auto best = reader.Read(label, nullptr, 2);
  EXPECT_STREQ(best->text, "32\nCA");
  EXPECT_EQ(best->lineCount, 2u);
}

TEST(ReadText, KeepsTheLinesThatHoldWhatIsValid) {
  TextReader reader = TrainedOnDots();
  reader.spacing.readLines = true;
  reader.spacing.lineSeparator = OVRA_OCR_LF;
  const auto read = [&](const char* label, uint32_t lines,
                        std::initializer_list<const char*> valid) {
    // The count starts again for each call and ends as the number of positions, which also limits
    // how many characters are read.
    reader.read->validCount = 0;
    for (const char* characters : valid)
      std::strcpy(reader.read->validCharacters[reader.read->validCount++], characters);
    return std::string(reader.Read(DrawPrint({label}).image, nullptr, lines)->text);
  };
  const char *const digit = "2347", *const letter = "ACEKT";
  // Only 7342 fits four digits. In the next call 73 and 242 fill the five positions together. In
  // the last, KA and ET both suit the two letters, and among equals the upper one wins; 42 stands
  // above them, so it could only take the positions of letters.
  EXPECT_EQ(read("KATE\n7342\nTACK", 1, {digit, digit, digit, digit}), "7342");
  EXPECT_EQ(read("KATE\nACE\n73\n242", 2, {digit, digit, digit, digit, digit}), "73\n242");
  EXPECT_EQ(read("42\nKA\nET\n73", 2, {letter, letter, digit, digit}), "KA\n73");
}

TEST(ReadText, CutsBySpacingSettings) {
  using List = std::vector<std::array<int, 4>>;
  // Two bars a column apart, a bar with a dot three rows above it, and two tall ones with a bridge.
  const TestImage image = Boxes(60, 30,
                                {{2, 10, 6, 20},
                                 {7, 10, 11, 20},
                                 {15, 4, 19, 7},
                                 {15, 10, 19, 20},
                                 {25, 10, 39, 26},
                                 {39, 12, 40, 13},
                                 {40, 10, 50, 26}});
  // With maxWidth = 17 the bridged shape is cut at 25 + 17 = 42 and goes on at 43, so one column
  // is lost. By the weakest column the cut falls behind column 39, where the bridge has a single
  // pixel, and the rest starts at 41.
  const std::array<int, 4> pair{2, 10, 11, 20}, dotted{15, 4, 19, 20}, bridged{25, 10, 50, 26};
  // The pair holds 2 * 40 = 80 pixels and the dotted bar 12 + 40 = 52, so sizes from 53 to 80 keep
  // just the pair. The dot is three rows above its bar, hence the change between vertical gaps of
  // 2 and 3. A minimum height of 11 drops the pair, which is 10 high, and a minimum width of 5 the
  // dotted bar, which is 4 wide.
  const std::pair<void (*)(CharSpacingOptions2&), List> cases[] = {
      {[](auto&) {}, {pair, dotted, bridged}},
      {[](auto& s) { s.maxHorizontalGap = s.minSpacing = 0; },
       {{2, 10, 6, 20}, {7, 10, 11, 20}, dotted, bridged}},
      {[](auto& s) { s.maxVerticalGap = 2; }, {pair, {15, 10, 19, 20}, bridged}},
      {[](auto& s) { s.maxVerticalGap = 3; }, {pair, dotted, bridged}},
      {[](auto& s) { s.minWidth = 5; }, {pair, bridged}},
      {[](auto& s) { s.minHeight = 11; }, {dotted, bridged}},
      {[](auto& s) { s.minSize = 53, s.maxSize = 80; }, {pair}},
      {[](auto& s) { s.maxHeight = 10; }, {pair, {15, 10, 19, 20}, {25, 10, 50, 20}}},
      {[](auto& s) { s.maxWidth = 17; }, {pair, dotted, {25, 10, 42, 26}, {43, 10, 50, 26}}},
      {[](auto& s) { s.maxWidth = 17, s.cutAtWeakestColumn = true; },
       {pair, dotted, {25, 10, 40, 26}, {41, 10, 50, 26}}},
      {[](auto& s) { s.minSpacing = INT32_MAX; }, {pair}},
  };
  for (const auto& [change, expected] : cases) {
    TextReader reader;
    change(reader.spacing);
    EXPECT_EQ(BoxesOf(*reader.Read(image, nullptr)), expected);
  }
}

TEST(ReadText, FollowsTheSettingsThatHaveNoSetter) {
  using namespace Ocr;
  struct Case {
    ThresholdMethod method;
    bool wideMargins;
    int inkColumns;
    uint32_t dark, bright;  // the thresholds
  };
  // Of 100 columns, the ink's start at level 20 and the paper's at 150, and rise by 1 each.
  for (const Case& c :
       {Case{kByShare, false, 60, 54, 201}, Case{kByShare, true, 60, 37, 212},
        Case{kByShare, true, 4, 166, 100}, Case{kByHistogramTails, false, 60, 72, 183},
        Case{kByHistogramTails, true, 60, 67, 186}, Case{kByHistogramTails, true, 4, 119, 132},
        Case{kBySampledHistogram, false, 60, 39, 216},
        Case{kBySampledHistogram, false, 4, 146, 109},
        Case{kByContrastShare, false, 60, 39, 216}}) {
    // The bright image is the dark one under 255 - level, and its lower threshold is the one
    // compared. Without wide margins the two results mirror as well, as in 54 + 201 = 255; with
    // them they do not, as in 37 + 212 = 249, so the table lists both.
    for (const bool dark : {true, false}) {
      const TestImage image = GeneratedImage<PixelU8>(100, 16, [&](int x, int) {
        const int level = x < c.inkColumns ? 20 + x : 150 + x - c.inkColumns;
        return dark ? level : 255 - level;
      });
      const TextReader reader;
      Settings& settings = reader.set->settings;
      settings.darkCharacters = dark;
      settings.thresholdMethod = c.method;
      settings.wideMargins = c.wideMargins;
      const auto report = Owned(Ord_2083(image, reader.set.get(), nullptr));
      // Where the threshold rises into the paper, as at 166 with 4 ink columns, the paper's levels
      // from 150 to 166 join the ink right beside them, and the count stays 1.
      ASSERT_EQ(report->count, 1u);
      const CharReadReport3& found = report->characters[0];
      EXPECT_EQ(dark ? found.upperThreshold : found.lowerThreshold, dark ? c.dark : c.bright)
          << c.method << ", " << c.wideMargins << ", " << c.inkColumns << ", " << dark;
    }
  }

  // The scan goes on inside what is too wide, until the rest fits.
  const TextReader reader;
  Settings& settings = reader.set->settings;
  settings.boundingRectangle = true;
  // The box at 16 is 11 high and goes. The last one is 20 wide and is narrowed from the left until
  // 10 columns remain, 40 to 50.
  settings.maxWidth = settings.maxHeight = 10;
  const TestImage image = Boxes(60, 30, {{2, 5, 12, 15}, {16, 5, 20, 16}, {30, 5, 50, 15}});
  EXPECT_THAT(BoxesOf(*Owned(Ord_3002(image, 0, reader.set.get(), nullptr))),
              ElementsAre(std::array{2, 5, 12, 15}, std::array{40, 5, 50, 15}));
}

TEST(ReadText, RemovesBorderAndSmallParticles) {
  const TestImage image = Boxes(50, 30, {{0, 5, 6, 25}, {12, 5, 14, 25}, {22, 5, 32, 25}});
  TextReader reader;
  reader.threshold.rejectBorder = true;
  EXPECT_EQ(reader.Read(image, nullptr)->count, 2u);
  // The erosion uses up the bar of width 2, while the box of width 10 must keep its full size.
  reader.threshold.erosions = 1;
  EXPECT_THAT(BoxesOf(*reader.Read(image, nullptr)), ElementsAre(std::array{22, 5, 32, 25}));
}

TEST(ReadText, ComputesThresholdsByBlocks) {
  // Bars of half the paper's level, which falls in steps of 40.
  const TestImage image = GeneratedImage<PixelU8>(81, 20, [](int x, int) {
    const int paper = 240 - 40 * std::min(x / 20, 3);
    return x % 20 >= 8 && x % 20 < 12 ? paper / 2 : paper;
  });
  TextReader reader;
  reader.threshold.mode = OVRA_OCR_LINEAR;
  const auto report = reader.Read(image, nullptr);
  ASSERT_EQ(report->count, 4u);
  // 168, 140, 112 and 84 are 70 percent of the papers at 240, 200, 160 and 120, so the threshold
  // follows the light.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(report->characters[i].upperThreshold, 168u - 28 * i);
  // The region is 8 by 4 pixels and holds a piece of the first bar, yet nothing is to be read in
  // it.
  EXPECT_EQ(reader.Read(image, RegionOf({{OVRA_CONTOUR_RECT, {6, 0, 14, 4}}}))->count, 0u);

  // Bars that almost touch in the middle of a bare field.
  const TestImage pair = GeneratedImage<PixelU8>(120, 30, [](int x, int y) {
    const int ink = 40, between = 170, paper = 200;
    if (x < 52 || x >= 68 || y < 5 || y >= 25) return paper;
    return x < 58 || x >= 62 ? ink : between;
  });
  EXPECT_THAT(BoxesOf(*reader.Read(pair, nullptr)),
              ElementsAre(std::array{52, 5, 58, 25}, std::array{62, 5, 68, 25}));

  // Erosions leave a thin bar there that has soft sides.
  const TestImage thin = GeneratedImage<PixelU8>(120, 30, [](int x, int y) {
    // The sides at 170 are not to become ink. That leaves four full columns, which must outlast
    // two erosions and keep their width, 58 to 62.
    const int ink = 40, side = 170, paper = 200;
    if (x < 57 || x >= 63 || y < 5 || y >= 25) return paper;
    return x == 57 || x == 62 ? side : ink;
  });
  reader.threshold.erosions = 2;
  EXPECT_THAT(BoxesOf(*reader.Read(thin, nullptr)), ElementsAre(std::array{58, 5, 62, 25}));
  reader.threshold.erosions = 0;

  reader.threshold.mode = OVRA_OCR_NONLINEAR;
  EXPECT_EQ(reader.Read(image, nullptr)->characters[1].upperThreshold, 101u);

  // All that reaches into the third block is three pixels of a foot.
  EXPECT_THAT(BoxesOf(*reader.Read(Boxes(41, 30, {{12, 5, 18, 25}, {18, 24, 23, 25}}), nullptr)),
              ElementsAre(std::array{12, 5, 23, 25}));
}

TEST(ReadText, ShortestCutPartsTouchingCharacters) {
  // Two blocks and a U, a column apart and joined by thin bridges.
  const TestImage image = Boxes(60, 30,
                                {{5, 5, 17, 25},
                                 {17, 20, 18, 22},
                                 {18, 5, 22, 25},
                                 {22, 21, 25, 25},
                                 {25, 5, 29, 25},
                                 {29, 8, 30, 10},
                                 {30, 5, 42, 25}});
  TextReader reader;
  EXPECT_EQ(reader.Read(image, nullptr)->count, 1u);
  reader.spacing.shortestCut = true;
  reader.spacing.maxWidth = 14;
  // Uncut, the shape is 37 wide. The pieces are 13 wide each, within the limit of 14, and
  // neighbours share the column of their bridge: column 17 belongs to the first and second, 29 to
  // the second and third.
  const auto pieces = reader.Read(image, nullptr);
  EXPECT_THAT(BoxesOf(*pieces), ElementsAre(std::array{5, 5, 18, 25}, std::array{17, 5, 30, 25},
                                            std::array{29, 5, 42, 25}));
  // The block of 12 by 20 and the two pixels of its bridge.
  EXPECT_EQ(pieces->characters[0].pixelCount, 12u * 20 + 2);

  // Trained characters tell the width, and which of the cuts to take.
  ASSERT_TRUE(reader.Train(
      {Boxes(60, 30, {{5, 5, 18, 25}, {28, 5, 32, 25}, {32, 21, 36, 25}, {36, 5, 40, 25}}), {}, {}},
      "IU"));
  reader.spacing.maxWidth = 65536;
  EXPECT_STREQ(reader.Read(image, nullptr)->text, "IUI");

  // A hyphen is no measure of width, and the widest character stays whole.
  ASSERT_TRUE(reader.Train({Boxes(60, 30, {{5, 14, 25, 18}, {35, 5, 40, 25}}), {}, {}}, "-l"));
  // The hyphen is 20 wide and 4 high. Were its ratio of 5 to count, the whole shape, 37 by 20,
  // could pass as one character.
  EXPECT_STREQ(reader.Read(image, nullptr)->text, "IUI");
  const TestImage wide = Boxes(60, 30, {{5, 5, 32, 25}, {40, 5, 50, 25}});
  ASSERT_TRUE(ovraDeleteChar(reader.set.get(), OVRA_ALL_CHARACTERS));
  // Off while W and i are trained, so that the 27 columns of the W are stored uncut. With it on
  // again, the W must not be parted.
  reader.spacing.shortestCut = false;
  ASSERT_TRUE(reader.Train({wide, {}, {}}, "Wi"));
  reader.spacing.shortestCut = true;
  EXPECT_EQ(reader.Read(wide, nullptr)->count, 2u);
}

TEST(ReadText, TheLastCharacterEndsAtItsInk) {
  const TestImage pair = Boxes(60, 30, {{5, 5, 12, 25}, {25, 5, 32, 25}});
  // The region ends 3 columns behind the second bar, less than the allowed gap of 4, so it is the
  // region's end and not a gap that closes the character. The stored width must still be 32 - 25 =
  // 7.
  const AutoROI closelyBehind = RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 35, 30}}});
  TextReader reader;
  reader.spacing.maxHorizontalGap = reader.spacing.minSpacing = 4;
  ASSERT_TRUE(ovraTrainChars2(pair, reader.set.get(), OVRA_ALL_CHARACTERS, "II", closelyBehind,
                              &reader.threshold, &reader.spacing));
  for (const Ocr::TrainedCharacter& character : reader.set->characters.all())
    EXPECT_EQ(character.width, 7);
}

TEST(ReadText, ValidCharactersDoNotLimitSamples) {
  const TextReader reader;
  reader.set->settings.valid.SetCount(2);  // as a file may have set it
  EXPECT_TRUE(reader.Train(DrawPrint({"A2KE"}), "A2KE"));
}

TEST(ReadText, FollowsValidCharactersAcceptanceAndSize) {
  TextReader reader = TrainedOnDots();
  const PrintPicture picture = DrawPrint({.text = "EEE4", .height = 35});
  // Position 0 stays as it was, position 1 takes just a space, and position 2 takes 4 or 7, which
  // an E is not. The count of 3 also leaves the final 4 unread.
  std::strcpy(reader.read->validCharacters[1], " ");
  std::strcpy(reader.read->validCharacters[2], "47");
  reader.read->validCount = 3;
  EXPECT_EQ(reader.Text(picture), "E ?");
  reader.read->validCount = 0;
  // At a height of 35 the print is too far from the trained size for a tolerance of 150, but not
  // for 200.
  reader.read->sizeTolerance = 150;
  EXPECT_EQ(reader.Text(picture), "????");
  reader.read->sizeTolerance = 200;
  EXPECT_EQ(reader.Text(picture), "EEE4");
  reader.read->acceptanceLevel = 0;
  EXPECT_EQ(reader.Text(picture), "    ");
}

TEST(ReadText, ScoresTheLeadOverAnotherValue) {
  const PrintPicture dash = DrawPrint({"-"});
  const TextReader reader;
  // The same picture is trained three times. A second example of the same value is no rival, so
  // the score stays 1000. Once it is also trained as an underscore, another value fits just as
  // well and the lead is 0.
  for (const auto& [value, score] : {std::pair{"-", 1000u}, {"-", 1000u}, {"_", 0u}}) {
    ASSERT_TRUE(reader.Train(dash, value));
    EXPECT_EQ(reader.Read(dash.image, nullptr)->characters[0].classificationScore, score);
  }
  // Among equal matches the one trained first counts as used, in each of the three reads.
  EXPECT_EQ(reader.set->characters.At(0).uses, 3u);
  EXPECT_EQ(reader.set->characters.At(1).uses, 0u);
}

TEST(ReadText, RegionsAndBlocksWithoutPrintHoldNothing) {
  TextReader reader = TrainedOnDots();
  const PrintPicture half = DrawPrint({"AK    "});
  for (const double noise : {0, 1, 3}) {
    const PrintPicture bare = DrawPrint({.text = "      ", .noise = noise});
    for (const uint32_t mode : {OVRA_OCR_UNIFORM, OVRA_OCR_LINEAR, OVRA_OCR_NONLINEAR}) {
      reader.threshold.mode = mode;
      reader.spacing.readLines = mode == OVRA_OCR_LINEAR;
      // The option itself is the loop variable, so it ends at the colour strategy and has to be
      // set back before the reads further down.
      for (reader.threshold.strategy = OVRA_OCR_GLOBAL; reader.threshold.strategy < OVRA_OCR_COLOR;
           ++reader.threshold.strategy)
        EXPECT_EQ(reader.Text(bare), "") << "noise " << noise << ", mode " << mode;
    }
    reader.threshold.strategy = OVRA_OCR_GLOBAL;
  }
  const TestImage wide = GeneratedImage<PixelU8>(200, half.image->height, [&](int x, int y) {
    return x < half.image->width ? half.image.at<PixelU8>(x, y) : 210;
  });
  EXPECT_STREQ(reader.Read(wide, nullptr)->text, "AK");

  for (const bool dark : {true, false}) {
    reader.threshold.darkCharacters = dark;
    for (const auto& [text, ink, noise] : {std::tuple{"      ", 50.0, 2.0},
                                           {"AK       ", 50, 2},
                                           {"   A2KE    ", 50, 2},
                                           {"AK       ", 0, 4}}) {
      PrintScene scene{.text = text, .ink = ink, .paper = 170, .noise = noise, .lastLight = 0.65};
      if (!dark) std::swap(scene.ink, scene.paper);
      const PrintPicture field = DrawPrint(scene);
      std::string print = text;
      // The blanks just place the print within the field; they are not expected in the text.
      std::erase(print, ' ');
      for (const uint32_t mode : {OVRA_OCR_LINEAR, OVRA_OCR_NONLINEAR}) {
        reader.threshold.mode = mode;
        for (const uint32_t tails : {0, 1}) {
          reader.threshold.histogramTails = reader.threshold.dualThreshold = tails;
          EXPECT_EQ(reader.Text(field), print)
              << "'" << text << "', dark " << dark << ", mode " << mode << ", tails " << tails;
        }
      }
    }
  }
}

TEST(ReadText, BlackPrintIsInkUnderTheDualThreshold) {
  TextReader reader = TrainedOnDots();
  reader.threshold.histogramTails = reader.threshold.dualThreshold = true;
  for (const double black : {0, 8, 9}) {
    const PrintPicture picture = DrawPrint({.text = "K4T2", .ink = black});
    EXPECT_EQ(reader.Text(picture), "K4T2") << "level " << black;
  }
}

TEST(ReadText, FindsPrintOnMuchGroundAndUnderUnevenLight) {
  TextReader reader = TrainedOnDots();
  for (const bool dark : {true, false}) {
    reader.threshold.darkCharacters = dark;
    reader.threshold.mode = OVRA_OCR_UNIFORM;
    reader.threshold.histogramTails = reader.threshold.dualThreshold = false;
    PrintScene scene{.text = "K4T2", .ink = 70, .paper = 150};
    if (!dark) std::swap(scene.ink, scene.paper);
    const TestImage print = DrawPrint(scene).image;
    // The print covers a small part of a sheet whose ground varies from 8 below the paper's level
    // to 8 above it. The many pixels of the ground must not outweigh the few of the print.
    const TestImage sheet = GeneratedImage<PixelU8>(500, 300, [&](int x, int y) {
      const bool inside = x >= 200 && y >= 100 && x < 200 + print->width && y < 100 + print->height;
      return inside ? print.at<PixelU8>(x - 200, y - 100)
                    : uint8_t(scene.paper + (x + 3 * y) % 17 - 8);
    });
    EXPECT_STREQ(reader.Read(sheet, nullptr)->text, "K4T2") << "dark " << dark;

    reader.threshold.mode = OVRA_OCR_LINEAR;
    reader.threshold.histogramTails = reader.threshold.dualThreshold = true;
    for (const double lastLight : {0.7, 1.4}) {
      PrintScene lit{.text = "K4T2EAC73", .ink = 60, .paper = 170, .lastLight = lastLight};
      if (!dark) std::swap(lit.ink, lit.paper);
      EXPECT_EQ(reader.Text(DrawPrint(lit)), lit.text)
          << "dark " << dark << ", light " << lastLight;
    }

    // The first paper hardly differs from the last bars.
    reader.threshold.mode = OVRA_OCR_UNIFORM;
    reader.threshold.dualThreshold = false;
    const TestImage bars = GeneratedImage<PixelU8>(160, 30, [dark](int x, int y) {
      const bool isBar = x % 20 >= 8 && x % 20 < 12 && y >= 5 && y < 25;
      // The paper rises from 150 to 219. The last bar, at x = 148 to 151, lies 80 below its paper,
      // at 134 to 136, so a single threshold has to fall between 136 and 150 to part all eight
      // bars from the paper.
      const int level = 150 + 70 * x / 160 - 80 * isBar;
      return dark ? level : 255 - level;
    });
    EXPECT_EQ(reader.Read(bars, nullptr)->count, 8u) << "dark " << dark;
  }
}

TEST(ReadText, AReadLeavesNothingBehind) {
  TextReader reader = TrainedOnDots();
  const PrintPicture picture = DrawPrint({"AK"});
  reader.spacing = {
      1, 1, 65536, 1, 0, 1, 65536, 1, 65536, 0, /*readLines=*/1, 0, /*shortestCut=*/1, 65536};
  const TestImage comb = GeneratedImage<PixelU8>(
      1300, 12, [](int x, int y) { return x % 5 == 2 && y > 1 && y < 10 ? 0 : 255; });
  // 1300 / 5 = 260 blobs exceed the 255 that CutShortest accepts, so SegmentLines empties the
  // result. Without the shortest cut up to 1023 are allowed in lines.
  EXPECT_STREQ(reader.Read(comb, nullptr)->text, "");  // too many for the shortest cut
  reader.spacing.shortestCut = false;
  EXPECT_EQ(reader.Read(comb, nullptr)->count, 260u);
  EXPECT_EQ(reader.Text(picture), "AK");

  reader.SelectRed();
  reader.threshold.lower = 7;
  EXPECT_STREQ(reader.Read(InRedOnGreen(picture.image), nullptr)->text, "AK");
  // The settings still ask for red, which a grey picture cannot give.
  EXPECT_EQ(reader.Text(picture), "(failed)");
  uint32_t mode = 0;
  int32_t lower = 0, upper = 0;
  Ord_2003(reader.set.get(), &mode);
  Ord_2007(reader.set.get(), &lower, &upper);
  // The session gives back the caller's own mode and limits, since Page puts the thresholds of a
  // strategy into a copy.
  EXPECT_THAT((std::array{int(mode), lower, upper}), ElementsAre(OVRA_OCR_UNIFORM, 7, 255));
}

TEST(ReadText, EndsOnNoiseUnderWildSettings) {
  TextReader reader = TrainedOnDots();
  reader.MarkAllAsReferences();
  std::mt19937 random(5);
  const auto any = [&](std::initializer_list<int32_t> values) {
    return values.begin()[random() % values.size()];
  };
  const auto flag = [&] { return uint32_t(random() % 2); };
  // A read may fail here, but not with kInternalError, and one that succeeds must have an outline
  // for each character. Plain values are mixed with extremes such as INT32_MAX, where the sum or
  // difference of two coordinates no longer fits in 32 bits.
  for (int i = 0; i < 400; ++i) {
    const TestImage image =
        RandomImage(any({0, 0, 1, 4, 5, 7}), any({0, 1, 7, 60, 60}), any({1, 3, 25, 25}), i);
    const int32_t spacing = any({0, 1, 3, INT32_MAX}), limit = any({1, 2, 9, 65536, INT32_MAX});
    reader.spacing = {spacing,
                      1,
                      any({30, INT32_MAX}),
                      any({0, spacing}),
                      any({0, 1, INT32_MAX}),
                      any({1, limit}),
                      limit,
                      1,
                      any({1, 9, INT32_MAX}),
                      flag(),
                      flag(),
                      0,
                      flag(),
                      uint32_t(any({-1, 2}))};
    reader.threshold = {uint32_t(any({0, 0, 1, 2})),
                        uint32_t(any({0, 1, 2, 3})),
                        any({0, 20}),
                        any({20, 40, 255}),
                        any({4, 50}),
                        flag(),
                        flag(),
                        flag(),
                        3,
                        3,
                        0,
                        {{0, 90}, {0, 255}, {0, 255}},
                        flag(),
                        any({0, 0, 1, INT32_MAX})};
    reader.read->validCount = any({0, 0, -5, 300, INT32_MIN});
    const int32_t left = any({-9, 0, 3, 99}), angle = any({0, 17000, -90000, INT32_MAX});
    // The upright rectangle starts at INT32_MIN and ends at 20, so its height alone is more than a
    // signed 32-bit number holds.
    const AutoROI regions[] = {
        {},
        RegionOf({{OVRA_CONTOUR_RECT, {left, INT32_MIN, any({5, INT32_MAX}), 20}}}),
        RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {left, 2, left + any({0, 50}), 22, angle}}}),
        RegionOf({{OVRA_CONTOUR_ANNULUS, {left, 9, 3, 20, 0, angle}}})};
    const ROI_struct* region = regions[random() % 4];
    if (const auto report = reader.Read(image, region, flag())) {
      EXPECT_EQ(report->outlines->contourCount, report->count);
    } else {
      EXPECT_NE(ovraGetLastError(), kInternalError) << i;
    }
    reader.set->settings.thresholdMethod = any({0, 1, 2, 3});
    reader.set->settings.wideMargins = flag();
    reader.set->settings.boundingRectangle = i % 8 == 0;
    // The scores are not looked at; the call just has to come back.
    reader.Verify(image, region, "A");
  }
}

TEST(VerifyText, GradesPrintAgainstItsReference) {
  TextReader reader = TrainedOnDots();
  ASSERT_TRUE(reader.Train(DrawPrint({"-"}), "-"));
  const auto scores = [&](const PrintScene& scene, const std::string& expected) {
    return reader.Verify(DrawPrint(scene).image, nullptr, expected);
  };
  // No character is marked as a reference yet, so the score is 0.
  EXPECT_THAT(scores({"E"}, "E"), ElementsAre(0));
  reader.MarkAllAsReferences();
  EXPECT_THAT(scores({.text = kDotAlphabet, .noise = 6}, kDotAlphabet),
              testing::AllOf(testing::SizeIs(9), Each(Ge(850))));
  // The first two prints match their references and score 1000. The third differs somewhat from
  // the E expected, and the fourth is a T held against an A.
  EXPECT_THAT(scores({"-EeT"}, "-EEA"), ElementsAre(1000, 1000, Le(800), Le(400)));
  EXPECT_THAT(scores({"E"}, ""), ElementsAre());
  EXPECT_THAT(scores({" "}, "E"), ElementsAre());
  for (const char* expected : {"E", "EEE"}) {
    // The scores are dropped, since the error is what counts: two characters are found where one
    // or three are expected.
    scores({"EE"}, expected);
    EXPECT_EQ(ovraGetLastError(), kOcrRegionCountDiffers);
  }

  reader.spacing.readLines = true;
  reader.spacing.spaceGap = 15;
  const PrintPicture label = DrawPrint({"AE K\nC23"});
  EXPECT_EQ(reader.Read(label.image, nullptr)->characters[0].referenceFound, 1u);
  // The space and the line separator stand in the expected text but get no score, so six
  // characters give six scores.
  EXPECT_THAT(reader.Verify(label.image, nullptr, "AE K\r\nC2T"),
              ElementsAre(Ge(850), Ge(850), Ge(850), Ge(850), Ge(850), Le(400)));
}

TEST(VerifyText, SeesWhatTheStrategySeesAlsoInSingleBoxes) {
  TextReader reader;
  reader.SelectRed();
  PrintPicture picture = DrawPrint({"AK"});
  picture.image = InRedOnGreen(picture.image);
  ASSERT_TRUE(reader.Train(picture, "AK"));
  // The K gets a name of four letters, so the expected values go in below as separate patterns and
  // not as one string.
  ASSERT_TRUE(ovraRenameChar(reader.set.get(), 1, "Kilo"));
  reader.MarkAllAsReferences();
  const auto report = reader.Read(picture.image, nullptr);
  const OcrText patterns[] = {"A", "Kilo"};
  // First the region as a whole is cut into two characters, then each outline of the report serves
  // as a region of its own. Both ways must score 1000.
  for (const ROI_struct* region : {picture.region.get(), report->outlines}) {
    int32_t count = 0;
    const auto scores =
        Owned(ovraVerifyPatterns(picture.image, reader.set.get(), patterns, 2, region, &count));
    EXPECT_THAT(std::vector(scores.get(), scores.get() + count), ElementsAre(1000, 1000));
  }
}

TEST(VerifyText, TurnedOutlinesHoldTheirCharacters) {
  TextReader reader = TrainedOnDots();
  reader.MarkAllAsReferences();
  reader.threshold.mode = OVRA_OCR_FIXED;
  reader.threshold.upper = 125;
  for (const double degrees : {90, 120, 180, 270}) {
    const PrintPicture picture = DrawPrint({.text = "E2KT", .degrees = degrees});
    const auto report = reader.Read(picture.image, picture.region);
    EXPECT_THAT(reader.Verify(picture.image, report->outlines, "E2KT"),
                testing::AllOf(testing::SizeIs(4), Each(Ge(850))))
        << degrees;
  }
}

TEST(VerifyText, AFaintBarThatFillsItsBoxIsNoPaper) {
  TextReader reader;
  // The ink is faint, and within its own outline a dash leaves hardly any paper to compare with.
  // Taken for bare paper, it would get no score.
  const PrintPicture bars = DrawPrint({.text = "--", .ink = 192, .blur = 1});
  ASSERT_TRUE(reader.Train(bars, "--"));
  reader.MarkAllAsReferences();
  const auto report = reader.Read(bars.image, bars.region.get());
  EXPECT_THAT(reader.Verify(bars.image, report->outlines, "--"), ElementsAre(Ge(850), Ge(850)));
}

TEST(ReadTextThreads, ShareASetOrHaveTheirOwn) {
  const TextReader shared = TrainedOnDots();
  const PrintPicture picture = DrawPrint({"T4C"});
  // Declared last, so destroyed first: each jthread is joined there, before `shared` and
  // `picture`, which the lambdas hold by reference, go away.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      // Trains the same picture under other names, so a mix-up between the sets would show in the
      // text.
      const TextReader own;
      own.Train(picture, "abc");
      for (int round = 0; round < 20; ++round)
        EXPECT_EQ(shared.Text(picture) + own.Text(picture), "T4Cabc");
    });
  }
}

}  // namespace
