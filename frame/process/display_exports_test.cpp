/*
 * Drives displays through their numbered entries and then looks into Display_struct to see what
 * was stored. The tests make their own displays with NewDisplay, whose result disposes of the
 * display when it goes out of scope, so they share no state. Between them they cover copying of
 * images and elements, the on/off switches, values that are read back, and palettes.
 */
#include "frame/calls/results.h"
#include "platform/host/windows/display.h"
#include "private/contours.h"
#include "testing/checks.h"

namespace {

// EXPECT is used because ASSERT returns without a value, which does not compile in a function that
// has one to return.
CallerResult<Display_struct> NewDisplay() {
  Display_struct* display;
  EXPECT_EQ(Ord_13(/*parent=*/1, &display), kSuccess);
  return CallerResult<Display_struct>(display);
}

TEST(Display, KeepsItsOwnCopyOfTheImageUntilItIsDisposedOf) {
  auto owner = NewDisplay();
  Display_struct* display = owner.get();
  ASSERT_EQ(Ord_12(display, RandomImage<PixelRGB32>(10, 6)), kSuccess);
  // A display is a live object of the wrong kind, so it must be refused, and the next line shows
  // that the first image survived.
  EXPECT_EQ(Ord_12(display, reinterpret_cast<GRImage_struct*>(display)), kNotAnImage);
  EXPECT_TRUE(SamePixels(display->image.get(), RandomImage<PixelRGB32>(10, 6)));
  Point_struct centre;
  ASSERT_EQ(Ord_77(display, &centre), kSuccess);
  // The centre follows from the image size: 10 / 2 = 5 and 6 / 2 = 3.
  EXPECT_EQ(std::pair(centre.x, centre.y), std::pair(5, 3));
  owner.reset();
  EXPECT_EQ(Ord_77(display, &centre), kNullPointer);
}

TEST(Display, EachSwitchHasItsOwnNumber) {
  using D = Display_struct;
  const std::pair<int32_t (*)(D*, uint32_t), bool D::*> switches[] = {
      {Ord_16, &D::showCoordinates},   {Ord_17, &D::showColour},   {Ord_19, &D::showIndicators},
      {Ord_66, &D::showScrollBars},    {Ord_287, &D::showToolbar}, {Ord_71, &D::autoDelete},
      {Ord_232, &D::contextSensitive}, {Ord_309, &D::nonTearing},  {Ord_356, &D::zoomToFit}};
  for (const auto& [set, field] : switches) {
    // A new display for each switch keeps a flag set by one entry from hiding a fault in the next.
    const auto display = NewDisplay();
    EXPECT_EQ(set(display.get(), 256), kSuccess);
    EXPECT_TRUE(*display.*field);
  }
}

TEST(Display, TellsTheViewAndTheToolsThatWereSet) {
  const auto owner = NewDisplay();
  Display_struct* display = owner.get();
  Point_struct centre;
  Ord_356(display, 1), Ord_362(display, 2, 3, {7, 9}), Ord_77(display, &centre);
  // Zoom-to-fit was turned on first, so false here shows that the zoom turned it off.
  EXPECT_EQ(std::tuple(display->xZoom, display->yZoom, display->zoomToFit, centre.x, centre.y),
            std::tuple(2, 3, false, 7, 9));
  const DisplayMapping mapping{1, 10, 900, 2};
  DisplayMapping told{};
  Ord_222(display, &mapping), Ord_223(display, &told);
  EXPECT_EQ(told.high, 900);
  uint32_t tool = 0, most = 0;
  Ord_11(display, OVRA_CONTOUR_ANNULUS), Ord_302(display, 4);
  Ord_361(display, &tool), Ord_360(display, &most);
  EXPECT_EQ(std::tuple(tool, most), std::tuple(OVRA_CONTOUR_ANNULUS, 4));
}

TEST(Display, ElementsAreCopiedInAndOut) {
  const auto owner = NewDisplay();
  Display_struct* display = owner.get();
  const AutoROI roi;
  ThrowIfError(AddPointContour(roi, {1, 2}));
  ThrowIfError(AddLineContour(roi, {3, 4}, {5, 6}));
  uint32_t id;
  ASSERT_EQ(Ord_358(display, roi), kSuccess);
  ASSERT_EQ(Ord_33(display, roi->first, &id), kSuccess);
  // The region brought in two elements, so the new one is the third.
  EXPECT_EQ(id, 3u);

  const RGB_struct red{0, 0, 255, 0};
  ROIContour_struct* copy;
  ASSERT_EQ(Ord_32(display, id, roi->last), kSuccess);
  ASSERT_EQ(Ord_44(display, id, &red), kSuccess);
  ASSERT_EQ(Ord_34(display, id, &copy), kSuccess);
  // The line from (3, 4) to (5, 6) is stored as the words 3, 4, 5, 6, so word 3 is 6. Red is the
  // third member of RGB_struct.
  EXPECT_EQ(std::tuple(Ord_38(copy), copy->words[3], copy->colour.red), std::tuple(2u, 6, 255));
  Ord_36(copy);

  EXPECT_EQ(Ord_43(display, id), kSuccess);
  EXPECT_EQ(Ord_34(display, id, &copy), kBadRegion);
  // The pointer still held the earlier copy's address before the call, so null proves that a
  // failure writes it too.
  EXPECT_EQ(copy, nullptr);
  EXPECT_EQ(display->elements.size(), 2u);
}

TEST(Display, TakesABuiltInPaletteOrTheFirst256OfTheCallers) {
  const auto display = NewDisplay();
  // Ord_64 fills the first 256 rows; the other 44 stay 0 and must not reach the palette.
  uint8_t entries[300][3] = {};
  Array1D array;
  ASSERT_EQ(Ord_64(kPaletteRainbow, entries), kSuccess);
  // The entries live on the stack, so the array must not own them.
  ThrowIfError(QBX_PtrToArray1D_v2(&array, entries, 300, /*own=*/false));
  ASSERT_EQ(Ord_63(display.get(), 5, &array), kSuccess);
  const FullPalette callers = display->palette;
  ASSERT_EQ(Ord_63(display.get(), kPaletteRainbow, nullptr), kSuccess);
  EXPECT_EQ(Ord_63(display.get(), 6, &array), kBadPaletteType);
  // Type 5 with the rainbow's entries and the built-in rainbow must agree, and the refused type 6
  // must change nothing.
  EXPECT_EQ(display->palette, callers);
}

}  // namespace
