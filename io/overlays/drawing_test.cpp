/*
 * Draws small shapes and words through both sets of entry points and compares the pixels. Shapes
 * are checked against pictures written out as text or against a second drawing, and words by the
 * box around their ink, which leaves room for small differences in how glyphs are rendered.
 */
#include "gw/drawing.h"

#include "platform/services/regions/rectangles.h"
#include "testing/checks.h"

namespace {

// Around all pixels that are not 0.
RectBounds InkOf(const TestImage& image) {
  // Starts inside out, so that the first pixel found sets all four edges. The rows are visited
  // downwards, so the bottom is simply the latest row with ink.
  RectBounds ink{image->width, image->height, 0, 0};
  for (int y = 0; y < image->height; ++y) {
    for (int x = 0; x < image->width; ++x) {
      if (image.at<PixelU8>(x, y))
        ink = {std::min(ink.left, x), std::min(ink.top, y), std::max(ink.right, x + 1), y + 1};
    }
  }
  return ink;
}

TEST(Draw, GoesIntoACopyOfTheSourceWithALimitedValue) {
  const TestImage source = Drawn({"7....", ".....", "....."}), drawn(OVRA_IMAGE_FLOAT);
  // The rectangle has its top at 0, its left at 2, a height of 3 and a width of 9, so its right
  // edge falls outside the 5 columns. The value 300 is limited to 255, and the float image takes
  // on the type of the source.
  ASSERT_TRUE(
      ovraDrawShapeOnImage(drawn, source, {0, 2, 3, 9}, OVRA_DRAW_OUTLINE, OVRA_SHAPE_RECT, 300));
  // Starts far outside the image and draws in place; 4.9 is cut to 4.
  ASSERT_TRUE(ovraDrawLineOnImage(drawn, drawn, OVRA_DRAW_OUTLINE, {INT32_MIN, 2}, {1, 2}, 4.9f));
  EXPECT_TRUE(SamePixels(drawn, Drawn({"7.###", "..#..", "44###"}, 255)));
  EXPECT_EQ(Outcome(ovraDrawLineOnImage(drawn, source, OVRA_DRAW_FILL, {}, {}, 0)),
            kBadLineDrawMode);
  EXPECT_EQ(Outcome(ovraDrawShapeOnImage(drawn, source, {}, 0, OVRA_SHAPE_LINE, 0)), kBadShape);
  EXPECT_EQ(Outcome(ovraDrawLineOnImage(drawn, TestImage(OVRA_IMAGE_COMPLEX), 0, {}, {}, 0)),
            kTypeNotSupported);
}

TEST(Draw, InvertingTouchesEachPixelOfTheShapeOnce) {
  for (const uint32_t shape : {OVRA_SHAPE_RECT, OVRA_SHAPE_OVAL}) {
    // One pixel, two rows, a box beyond the image and a single column. In the thin ones opposite
    // edges meet, and a pixel inverted twice would be black again.
    for (const Rect_struct rect :
         {Rect_struct{2, 1, 1, 1}, {0, 0, 2, 9}, {-3, 4, 15, 22}, {1, 1, 9, 1}}) {
      for (const uint32_t mode : {OVRA_DRAW_OUTLINE, OVRA_DRAW_FILL}) {
        const TestImage black(OVRA_IMAGE_U16, 20, 14), painted, inverted;
        ASSERT_TRUE(ovraDrawShapeOnImage(painted, black, rect, mode, shape, 65535));
        ASSERT_TRUE(
            ovraDrawShapeOnImage(inverted, black, rect, mode | OVRA_DRAW_INVERTED, shape, 0));
        EXPECT_TRUE(SamePixels(inverted, painted));
        EXPECT_FALSE(SamePixels(inverted, black));
      }
    }
  }
}

TEST(Draw, RedIsTheLowByteInCAndTheHighOneForTheHost) {
  const TestImage image(OVRA_IMAGE_RGB32, 2, 1);
  HostError error;
  GW_GRImage_struct inPlace{};
  ASSERT_TRUE(ovraDrawLineOnImage(image, image, 0, {0, 0}, {0, 0}, 0x123456));
  // The zeroed destination makes the call draw into the source, so the pixel from the line before
  // is still there to compare.
  GW_Draw(image.ref(), &inPlace, OVRA_SHAPE_LINE, HostArray<int32_t>{1, 0, 1, 0}, 0, 0x123456,
          &error);
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(image), (std::vector<uint32_t>{0x563412, 0x123456}));
}

TEST(DrawText, LiesWhereAlignmentAndAnglePutIt) {
  struct Case {
    int16_t horizontal, vertical;
    double angle;
    RectBounds within;  // the ink of "HH" at size 40 is about 52 x 29
  };
  // All are anchored at (100, 100): to the right and below, centred above, ending at the anchor,
  // and turned a quarter so that the text runs upwards.
  for (const Case& c : {Case{0, 0, 0, {100, 105, 160, 139}}, Case{1, 2, 0, {72, 69, 128, 101}},
                        Case{2, 1, 0, {42, 59, 100, 92}}, Case{0, 2, 90, {69, 41, 101, 100}}}) {
    const TestImage image(OVRA_IMAGE_U8, 200, 200);
    const GW_Font font{{0, nullptr, 40, 0, 0, 0, 0, 0, 0}, c.angle, c.horizontal, c.vertical};
    HostError error;
    GW_DrawText_v2("HH", OVRA_TEXT_WHITE, image.ref(), image.ref(), &font,
                   HostArray<int32_t>{100, 100}, nullptr, nullptr, &error);
    const Rect_struct ink = RectOf(InkOf(image));
    EXPECT_TRUE(Covers(c.within, InkOf(image)))
        << ink.left << " " << ink.top << " " << ink.width << " " << ink.height;
    // The full ink covers about 52 x 29 = 1508 pixels, so a word that is cut off falls short of
    // 1400.
    EXPECT_GT(ink.width * ink.height, 50 * 28);
  }
}

TEST(DrawText, TakesBothEncodingsAndTellsOfAMissingFont) {
  const TestImage grey = GeneratedImage<PixelU8>(40, 30, [](int, int) { return 128; }), utf8,
                  singleByte;
  DrawTextOptions_struct options{"No Such Family",        20, 0, 0, 0, 0, OVRA_TEXT_LEFT,
                                 OVRA_TEXT_BLACK_ON_WHITE};
  // Neither 0 nor 1, so both results must have been written.
  int32_t found = 9;
  // The two strings are the same letter, Ä, in UTF-8 and in a single byte.
  ASSERT_TRUE(ovraDrawTextOnImage(utf8, grey, {0, 0}, "\xC3\x84", &options, &found));
  EXPECT_EQ(found, 0);
  strcpy(options.fontName, "dejavu sans");
  ASSERT_TRUE(ovraDrawTextOnImage(singleByte, grey, {0, 0}, "\xC4", &options, &found));
  EXPECT_EQ(found, 1);
  EXPECT_TRUE(SamePixels(utf8, singleByte));
  EXPECT_EQ(std::pair(utf8.at<PixelU8>(0, 0), utf8.at<PixelU8>(39, 0)),
            (std::pair<uint8_t, uint8_t>(255, 128)));
  EXPECT_LT(std::ranges::min(AllPixels<PixelU8>(utf8)), 20);
}

}  // namespace
