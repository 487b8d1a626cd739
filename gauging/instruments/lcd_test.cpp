/*
 * Draws displays with chosen texts, finds the boxes of their digits and checks what is read back.
 * DigitsOf calibrates on one image, and its region then serves to read other texts drawn in the
 * same places. The Lcd tests cover reading, the LcdCalibration tests ovraFindLCDSegments.
 */
#include "gw/instruments.h"
#include "testing/checks.h"
#include "testing/instruments.h"

namespace {

AutoROI WholeDisplay() {
  AutoROI roi;
  ThrowIfError(AddRectContour(roi, kDisplayDigits));
  return roi;
}

// Starts from one rectangle round the whole display, which ovraFindLCDSegments replaces, in the
// same region, with the digit boxes it finds.
AutoROI DigitsOf(const TestImage& allLit, uint32_t bright = false) {
  AutoROI roi = WholeDisplay();
  const LCDOptions options{bright, 8, 0, 0};
  EXPECT_TRUE(ovraFindLCDSegments(roi, allLit, &options));
  return roi;
}

void Darken(const TestImage& image, const RectBounds& box) {
  const uint8_t dark = 50;
  ThrowIfError(FillImageRect(image, box, &dark));
}

TEST(Lcd, ReadsEveryDigitWithSignAndPoint) {
  struct Case {
    const char* text;
    double value;
  };
  for (const uint32_t bright : {false, true}) {
    HostRegion digits(DigitsOf(DisplayImage(" 8888", bright), bright));
    // Together the texts show all ten digits. In the second only the first point divides the
    // value; in the third the blanks count as 0, so the value is 90.
    for (const auto [shown, expected] :
         {Case{"-12.34", -12.34}, Case{" 5.67.8", 5.678}, Case{"   90.", 90}}) {
      const HostArray<char> text;
      const HostArray<GW_LCDSegments> segments;
      double value;
      HostError error;
      GW_ReadLCD(DisplayImage(shown, bright).ref(), digits, bright, 8, true, true, text, &value,
                 segments, &error);
      ASSERT_EQ(error.Take(), kSuccess);
      EXPECT_EQ(text.elements(), HostText(shown).elements());
      EXPECT_DOUBLE_EQ(value, expected);
      ASSERT_EQ(segments.elements().size(), 5u);
      // Index 6 is the middle bar, the one segment a minus lights.
      EXPECT_EQ(segments.elements()[0].lit[6], expected < 0);
    }
  }
}

TEST(Lcd, ReportsSegmentsAndTheMostSimilarDigit) {
  const AutoROI digits = DigitsOf(DisplayImage(" 8888"));
  const TestImage image = DisplayImage("-2.718");
  const uint8_t ground = 200;
  ASSERT_EQ(FillImageRect(image, {150, 20, 166, 32}, &ground), kSuccess);  // upper left of the 8
  const auto report = Owned(ovraReadLCD(image, digits, nullptr));
  ASSERT_TRUE(report);
  // The damaged 8 is 0x5F, one segment from 2, 3 and 8, and the tie goes to the smallest. Null
  // options leave out sign and point.
  EXPECT_STREQ(report->text, "2712");
  EXPECT_EQ(std::vector(report->segmentInfo, report->segmentInfo + report->numberOfDigits),
            (std::vector<uint32_t>{0x5B, 0x07, 0x06, 0x5F}));

  const HostArray<char> text;
  float value;
  GW_LCDSegments segments;
  HostError error;
  GW_ReadSingleDigitLCD(image.ref(), HostRegion(digits), 0, 8, /*decimalPointOption=*/true, text,
                        &value, &segments, &error);
  EXPECT_EQ(text.elements(), HostText("2.").elements());
  EXPECT_EQ(value, 2);
  EXPECT_EQ(std::vector(segments.lit, segments.lit + 7),
            (std::vector<uint8_t>{1, 1, 0, 1, 1, 0, 1}));
}

TEST(Lcd, ReadsPolygonsInEitherOrderAndBoxesBeyondTheImage) {
  // The same box in both orders, then one whose height needs more than 32 bits; it lies beyond the
  // drawn image and reads as a blank.
  const AutoROI digits = RegionOf({{OVRA_CONTOUR_POLYGON, {36, 11, 64, 11, 64, 59, 36, 59, 36, 11}},
                                   {OVRA_CONTOUR_POLYGON, {36, 11, 36, 59, 64, 59, 64, 11, 36, 11}},
                                   {OVRA_CONTOUR_RECT, {300, INT32_MIN, INT32_MAX, INT32_MAX}}});
  const LCDOptions options{0, 8, 0, /*decimalPointOption=*/true};
  EXPECT_STREQ(Owned(ovraReadLCD(DisplayImage(" 4"), digits, &options))->text, "44 ");
  const AutoROI counterClockwise =
      RegionOf({{OVRA_CONTOUR_POLYGON, {36, 11, 36, 59, 64, 59, 64, 11, 36, 11}}});
  const LCDOptions withSign{0, 8, /*signOption=*/true, 0};
  EXPECT_STREQ(Owned(ovraReadLCD(DisplayImage("-4"), counterClockwise, &withSign))->text, "-4");
  const AutoROI triangle = RegionOf({{OVRA_CONTOUR_POLYGON, {0, 0, 9, 0, 0, 9}}});
  EXPECT_EQ(Outcome(ovraReadLCD(DisplayImage(""), triangle, nullptr)), kBadRegion);
}

TEST(LcdCalibration, CopesWithALeadingOneAndASmudge) {
  // A 1 lights only its right-hand segments, yet its box must serve to read another text.
  const TestImage allLit = DisplayImage(" 1888");
  Darken(allLit, {89, 23, 92, 26});
  EXPECT_STREQ(Owned(ovraReadLCD(DisplayImage(" 1507"), DigitsOf(allLit), nullptr))->text, "1507");
}

TEST(LcdCalibration, AMarkOnTheUpperLineAloneMayStandBehindTheDigits) {
  const TestImage behind = DisplayImage(" 888"), between = DisplayImage(" 888");
  // Both marks end at row 34, above the middle of the digits. Past the last digit the mark is
  // ignored, between two digits the search fails.
  Darken(behind, {152, 13, 156, 34});
  Darken(between, {108, 13, 112, 34});
  EXPECT_EQ(DigitsOf(behind)->contourCount, 3u);
  EXPECT_EQ(Outcome(ovraFindLCDSegments(WholeDisplay(), between, nullptr)), kLcdSegmentsNotFound);
}

TEST(LcdCalibration, FindsNothingWithoutContrastOrWhereTheTwoLinesDisagree) {
  // These calls succeed but leave no contour, not even the rectangle. A 9 lacks the lower left and
  // a 6 the upper right, so the two lines cross different segments.
  EXPECT_EQ(DigitsOf(DisplayImage(""))->contourCount, 0u);
  EXPECT_EQ(DigitsOf(DisplayImage(" 8899"))->contourCount, 0u);
  EXPECT_EQ(DigitsOf(DisplayImage(" 8866"))->contourCount, 0u);
}

TEST(LcdCalibration, AFailureLeavesTheRegionAlone) {
  const AutoROI roi = WholeDisplay();
  // A 0 lacks the middle bar. This is an error, unlike the cases above, and the rectangle stays.
  EXPECT_EQ(Outcome(ovraFindLCDSegments(roi, DisplayImage(" 8808"), nullptr)),
            kLcdSegmentsNotFound);
  ASSERT_EQ(roi->contourCount, 1u);
  EXPECT_EQ(WordsOf(roi->first), WordsOf(WholeDisplay()->first));

  for (const auto& [thousandths, status] : {std::pair{-50, kSuccess}, {60, kBadRegion}}) {
    const AutoROI turned = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {32, 8, 999, 62, thousandths}}});
    EXPECT_EQ(Outcome(ovraFindLCDSegments(turned, DisplayImage(" 8888"), nullptr)), status);
  }
}

}  // namespace
