/*
 * Tests the windows through the C and host functions, first without a screen and then on a virtual
 * one. The Windows fixture removes DISPLAY, feeds input in by DeliverInput and looks at pictures
 * from RenderPane. ScreenThreads builds on it: it starts an X server that keeps its screen in a
 * file, lets xdotool act as the user and compares the pixels in the file with the expected ones.
 * Since windows are shared by the whole process, the fixture's destructor has to put everything
 * back. Screen tests poll for results, because drawing and input happen at their own pace.
 */
#include "platform/host/windows/windows.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <future>

#include "frame/calls/results.h"
#include "gw.h"
#include "ovra.h"
#include "platform/host/modules.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/regions.h"
#include "testing/stand_in.h"

using namespace zrlumwnd;

namespace {

using Words = std::vector<int32_t>;
using Region = CallerResult<ROI_struct>;

// The third field is red, so this colour reads as 0xFF0000 when a pixel is taken as a number.
constexpr RGB_struct kRed{0, 0, 255, 0};

// Random pixels make a shift by even one pixel visible, and the oval and text show whether the
// overlay was merged.
TestImage MarkedImage() {
  TestImage image = RandomImage<PixelU16>(80, 60);
  ovraOverlayOval(image, {20, 30, 25, 31}, &kRed, OVRA_DRAW_OUTLINE, nullptr);
  ovraOverlayText(image, {32, 22}, "ok", &kRed, nullptr, nullptr);
  return image;
}

// The merged image as a window of its size shows it about its middle.
TestImage MergedAt(const GRImage_struct* image, int zoom) {
  const TestImage merged;
  ovraMergeOverlay(merged, image, nullptr, 0, nullptr);
  // Finds the image pixel behind a window pixel. With length 80 and zoom 4, position 0 gives (0 +
  // 120) / 4 = 30 and position 79 gives 199 / 4 = 49, so the middle 20 columns are shown. Zoom 1
  // changes nothing.
  const auto shown = [=](int position, int length) {
    return (position + length / 2 * (zoom - 1)) / zoom;
  };
  return GeneratedImage<PixelRGB32>(image->width, image->height, [&](int x, int y) {
    return merged.at<PixelRGB32>(shown(x, image->width), shown(y, image->height));
  });
}

// Needs no screen, which lets the tests check pictures pixel by pixel without a server.
TestImage PictureOf(int window) {
  TestImage picture;
  RenderPane(window, picture);
  return picture;
}

// The order of the result is type, window, tool, left, top, width, height, which differs from the
// order of the arguments of ovraGetLastEvent.
Words LastEvent() {
  uint32_t tool;
  int32_t window, type;
  Rect_struct rect;
  ovraGetLastEvent(&tool, &window, &type, &rect);
  return {type, window, int32_t(tool), rect.left, rect.top, rect.width, rect.height};
}

class Windows : public testing::Test {
 protected:
  // Without DISPLAY no screen is found, not even on a desktop. ScreenThreads sets the variable
  // again in SetUp, which runs after this.
  Windows() { unsetenv("DISPLAY"); }
  ~Windows() override {
    // The callback goes first, so that the closing below cannot reach a callback of a test that is
    // over.
    ovraSetEventCallback(nullptr, nullptr);
    ovraSetCurrentTool(0);
    ovraSetupToolWindow(0, 0, nullptr);
    ovraCloseToolWindow();
    ovraCloseWindow(-1);
  }

  // Presses and releases in window 0, in window pixels. The modifiers count at the press; the
  // release has none.
  static void Drag(Point_struct from, Point_struct to, uint32_t modifiers = 0) {
    DeliverInput({ScreenInput::kPress, 0, from, modifiers});
    DeliverInput({ScreenInput::kRelease, 0, to});
  }

  const TestImage image = MarkedImage();
};

TEST_F(Windows, SettingsLastFromBeforeTheFirstImageUntilClosing) {
  int32_t width, height, visible, number;
  float xZoom, yZoom;
  // The title and zoom are set while window 0 has no image yet. Displaying one must not reset
  // them.
  ASSERT_TRUE(ovraSetWindowTitle(0, "part") && ovraZoomWindow2(0, 0.5f, 2, {3, 4}) &&
              ovraDisplayImage(image, 0, 0));
  // 0 keeps the x factor of 0.5, and (-1, -1) keeps the centre (3, 4).
  ASSERT_TRUE(ovraZoomWindow(0, 0, 3, {-1, -1}) && ovraGetWindowZoom2(0, &xZoom, &yZoom));
  ASSERT_TRUE(ovraGetWindowSize(0, &width, &height) && ovraIsWindowVisible(0, &visible) &&
              ovraGetWindowHandle(&number));
  Point_struct centre;
  ASSERT_TRUE(ovraGetWindowCenterPos(0, &centre));
  // No size was set, so the window took the image's 80 by 60. The free number is 1 because window
  // 0 is open.
  EXPECT_EQ(std::tuple(xZoom, yZoom, centre.x, width, height, visible, number),
            std::tuple(0.5f, 3.f, 3, 80, 60, 1, 1));
  EXPECT_STREQ(CallerResult<char>(ovraGetWindowTitle(0)).get(), "part");
  for (const float bad : {NAN, INFINITY, -1.f})
    EXPECT_EQ(Outcome(ovraZoomWindow2(0, bad, 1, {})), kBadZoomFactor);
  // Both arguments are bad here, and the window number is the one reported.
  EXPECT_EQ(Outcome(ovraDisplayImage(nullptr, 16, 0)), kBadWindowNumber);
  EXPECT_NE(ovraGetSystemWindowHandle(0), 0u);
  ASSERT_TRUE(ovraCloseWindow(0));
  // Closing forgets the settings as well: the handle is 0 and the title is empty again.
  EXPECT_EQ(ovraGetSystemWindowHandle(0), 0u);
  EXPECT_STREQ(CallerResult<char>(ovraGetWindowTitle(0)).get(), "");
}

TEST_F(Windows, TheHostReadsZoomAndFillStyleInItsOwnWay) {
  HostError error;
  int32_t rounded[2] = {}, truncated = 0;
  uint32_t style = 0, hatch = 0;
  Point_struct centre;
  RGB_struct colour{};
  // These factors tell rounding from cutting off: 2.9 becomes 3 in one host function and 2 in the
  // other.
  ASSERT_TRUE(ovraZoomWindow2(1, 2.9f, 2.4f, {}));
  GW_WindXYZoom(1, rounded, &centre, 0, &error);
  GW_WindZoom(1, &truncated, &centre, 0, &error);
  GW_WindBackground(1, /*set=*/1, &style, &hatch, &colour, &colour, &error);
  // `style` held the host's index 0 and now receives C's number for the same style.
  ASSERT_TRUE(ovraGetWindowBackground(1, &style, nullptr, nullptr, nullptr));
  EXPECT_EQ((Words{rounded[0], rounded[1], truncated, int32_t(style)}),
            (Words{3, 2, 2, OVRA_FILL_NONE}));
  // The C number in `style` is no valid host index, so setting with it must fail.
  GW_WindBackground(1, 1, &style, &hatch, &colour, &colour, &error);
  EXPECT_EQ(error.Take(), kBadFillStyle);
  // The same leftover value does no harm on a read, which overwrites it with the index 0.
  GW_WindBackground(1, /*set=*/0, &style, &hatch, &colour, &colour, &error);
  EXPECT_EQ(std::pair(error.Take(), style), std::pair(kSuccess, 0u));
}

TEST_F(Windows, WhatTheHostSetsIsReadInC) {
  HostError error;
  Point_struct position{7, 9}, grid{2, 3}, centre{4, 5};
  int32_t size[] = {30, 20}, width, height, bars, xPitch, yPitch, visible;
  uint32_t on = 1;
  float zoom = 1.5, xZoom, yZoom;
  DisplayMapping mapping{OVRA_MAPPING_SHIFT, 0, 0, 4};
  // Window 2 is used, so that a function that ignored its window number would be noticed.
  GW_WindDraw(image.ref(), 2, nullptr, nullptr, 0, &error);
  GW_WindMove(2, &position, /*set=*/1, &error);
  GW_WindSize(2, size, &on, 1, &error);
  // One factor sets both directions, hence the comparison with (zoom, zoom) below.
  GW_WindZoom2(2, &zoom, &centre, 1, &error);
  GW_WindGrid(&grid, 1, &error);
  GW_WindDisplayMapping(2, 1, &mapping, &error);
  // Hides and raises in one call, with both outputs left out.
  GW_WindShow(2, 1, /*visible=*/0, /*top=*/1, nullptr, nullptr, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  // Clears the variables that were inputs, so their old values cannot pass for results.
  position = centre = {};
  DisplayMapping read{};
  ASSERT_TRUE(ovraGetWindowPos(2, &position) && ovraGetWindowSize(2, &width, &height) &&
              ovraAreScrollbarsVisible(2, &bars) && ovraGetWindowZoom2(2, &xZoom, &yZoom) &&
              ovraGetWindowCenterPos(2, &centre) && ovraGetWindowGrid(2, &xPitch, &yPitch) &&
              ovraGetWindowDisplayMapping(2, &read) && ovraIsWindowVisible(2, &visible));
  EXPECT_EQ((Words{position.x, position.y, width, height, bars, centre.x, centre.y, xPitch, yPitch,
                   visible}),
            (Words{7, 9, 30, 20, 1, 4, 5, 2, 3, 0}));
  EXPECT_EQ(std::pair(xZoom, yZoom), std::pair(zoom, zoom));
  EXPECT_EQ(std::memcmp(&read, &mapping, sizeof read), 0);
}

TEST_F(Windows, TheHostChoosesAToolAndGetsWhatWasDrawn) {
  HostError error;
  uint32_t tool = 0, event = 0;
  // Starts as a number that is not expected, so the 0 below shows that it was written.
  int32_t window = 9;
  const HostArray<int32_t> bounds, reserved;
  HostRegion roi(RegionOf({{OVRA_CONTOUR_POINT, {1, 2}}}));
  GW_WindDraw(image.ref(), 0, nullptr, nullptr, 0, &error);
  GW_WindSetROI(0, roi, &error);
  GW_WindToolsSetup(0, HostArray<uint32_t>{OVRA_CONTOUR_RECT}, 0, &error);
  // An assignment yields the variable itself, so its address can be passed in the same expression.
  GW_WindToolsSelect(&(tool = OVRA_CONTOUR_RECT), /*set=*/1, &error);
  // With control held, the rectangle is added to the point that is there instead of replacing it.
  Drag({3, 4}, {9, 7}, kControl);
  GW_WindLastEvent(reserved, &window, &(tool = 0), &event, bounds, reserved, &error);
  GW_WindGetROI(0, roi, &error);
  GW_WindEraseROI(0, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ((Words{window, int32_t(tool), int32_t(event)}), (Words{0, OVRA_CONTOUR_RECT, 2}));
  EXPECT_EQ(bounds.elements(), (Words{3, 4, 10, 8}));
  // The bounds span both contours: the point at (1, 2) and the rectangle that ends before (10, 8).
  EXPECT_EQ(WordsOf(AutoROI(roi)->bounds), (Words{1, 2, 10, 8}));
  EXPECT_EQ(Region(ovraGetWindowROI(0))->contourCount, 0u);
}

TEST_F(Windows, ThePictureHasMappingBackgroundAndOverlayAtEveryZoom) {
  const DisplayMapping shift{OVRA_MAPPING_SHIFT, 0, 0, 4};
  // The window is two pixels wider than the image, which leaves one column of background on either
  // side.
  ASSERT_TRUE(ovraSetWindowSize(0, 4, 1) && ovraSetWindowDisplayMapping(0, &shift));
  ASSERT_TRUE(ovraSetWindowBackground(0, OVRA_FILL_SOLID, 0, &kRed, &kRed));
  ASSERT_TRUE(ovraDisplayImage(ImageOf<PixelU16>({{31, 32}}), 0, 0));
  // Shifting right by 4 bits turns 31 into 1 and 32 into 2. The outer pixels are the red
  // background.
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(PictureOf(0)),
            (std::vector<uint32_t>{0xFF0000, 0x010101, 0x020202, 0xFF0000}));

  // The window shows 40 columns in 4 pixels, so column 21 falls into the third, which covers
  // columns 20 to 29. The line has to appear there although it is one column wide.
  const AutoROI line = RegionOf({{OVRA_CONTOUR_LINE, {21, 0, 21, 9}}});
  line->first->colour = {9, 0, 0, 0};
  CallerResult<void> overlay(ovraCreateOverlayFromROI(line));
  ASSERT_TRUE(ovraDisplayImage(TestImage(OVRA_IMAGE_U8, 40, 10), 0, 0) &&
              ovraSetWindowZoomToFit(0, 1) && ovraSetWindowOverlay(0, overlay.get()));
  HostError error;
  int32_t confirmed = 9;
  // The constructor borrows window 0 and is cancelled at once for want of a screen. The next
  // picture shows that the overlay and the fitting are back.
  GW_ConstructROI(0, nullptr, image.ref(), nullptr, nullptr, &confirmed, HostRegion(line), &error);
  EXPECT_EQ(std::pair(error.Take(), confirmed), std::pair(kSuccess, 0));  // and gives all back:
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(PictureOf(0)), (std::vector<uint32_t>{0, 0, 9, 0}));
  // The window still refers to the overlay. Disposing of it must take it off, or the next picture
  // would read freed memory.
  overlay.reset();
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(PictureOf(0)), std::vector<uint32_t>(4));
  // Factors near both ends of the float range and a centre at the lowest integer must not upset
  // the arithmetic. Just the success of drawing is checked.
  for (const float zoom : {1e-38f, 3e38f})
    ASSERT_TRUE(ovraZoomWindow2(0, zoom, zoom, {INT32_MIN, 3}) && ovraShowScrollbars(0, 1) &&
                PictureOf(0));
}

TEST_F(Windows, DragsAreInImagePixelsOnTheGridAndWithinTheLimit) {
  // At zoom 2 about (20, 15), window point (43, 31) is image point (21, 15), and (22, 4) is (11,
  // 2).
  ASSERT_TRUE(ovraDisplayImage(image, 0, 0) && ovraZoomWindow(0, 2, 2, {20, 15}) &&
              ovraSetWindowGrid(0, 5, 1));
  ASSERT_TRUE(ovraSetCurrentTool(OVRA_CONTOUR_RECT) && ovraSetWindowMaxContourCount(0, 2));
  Drag({0, 0}, {9, 9});
  Drag({43, 31}, {22, 4});
  // The grid of 5 moves columns 21 and 11 to 20 and 10. Columns 10 to 20 make a width of 11, and
  // rows 2 to 15 a height of 14.
  EXPECT_EQ(LastEvent(), (Words{OVRA_EVENT_CONTOUR_DRAWN, 0, OVRA_CONTOUR_RECT, 10, 2, 11, 14}));
  // The last drag without control left one contour. The first of these adds a second, and the
  // limit of 2 keeps the next one out.
  for (int i = 0; i < 2; ++i) Drag({0, 0}, {9, 9}, kControl);
  EXPECT_EQ(Region(ovraGetWindowROI(0))->contourCount, 2u);

  ASSERT_TRUE(ovraSetWindowGrid(0, 1, 1) && ovraSetCurrentTool(OVRA_CONTOUR_ROTATED_RECT));
  Drag({20, 20}, {40, 40});
  // Starts on the top right corner of the rectangle just drawn and goes to the top left one. That
  // turns it by a quarter, which reads as 90000, instead of drawing a new one.
  Drag({40, 20}, {20, 20});
  EXPECT_EQ(WordsOf(Region(ovraGetWindowROI(0))->first), (Words{10, 10, 21, 21, 90000}));
  // The wheel makes an event of its own kind, which still names the current tool.
  DeliverInput({.kind = ScreenInput::kWheel, .pane = 0, .steps = {0, 1}});
  EXPECT_EQ(LastEvent(), (Words{OVRA_EVENT_SCROLLED, 0, OVRA_CONTOUR_ROTATED_RECT, 20, 39, 1, 1}));
  // A user who closes the window has the same effect as ovraCloseWindow: the handle becomes 0.
  DeliverInput({ScreenInput::kClose, 0});
  EXPECT_EQ(ovraGetSystemWindowHandle(0), 0u);
}

TEST_F(Windows, WithoutAScreenDialogsAreCancelled) {
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_POINT, {1, 2}}});
  int32_t confirmed = 9, cancelled = 0;
  // Cancelling is a success with `confirmed` set to 0. The region keeps the one contour it came
  // with.
  ASSERT_TRUE(ovraConstructROI(image, roi, OVRA_CONTOUR_OVAL, nullptr, nullptr, &confirmed));
  EXPECT_EQ(
      ovraLoadImagePopup(nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 0, 0, 0, &cancelled, nullptr),
      nullptr);
  EXPECT_EQ(std::tuple(confirmed, roi->contourCount, cancelled), std::tuple(0, 1u, 1));
  // Wrong arguments are still reported, although no dialog could open anyway.
  EXPECT_EQ(Outcome(ovraConstructROI(image, roi, 8, nullptr, nullptr, nullptr)),
            kBadToolOrDegreesOfFreedom);
  EXPECT_EQ(Outcome(ovraConstructROI(nullptr, roi, 0, nullptr, nullptr, nullptr)), kNotAnImage);

  HostError error;
  HostRegion hostRoi(roi);
  GW_ConstructROI(-1, nullptr, image.ref(), nullptr, nullptr, &(confirmed = 9), hostRoi, &error);
  const HostArray<GWHandle> paths;
  // Starts with one character, so a count of 0 afterwards shows that the cancelled dialog emptied
  // it.
  const HostArray<char> path{'x'};
  uint8_t hostCancelled = 0;
  GW_LoadImageDialog2(nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr, paths, path,
                      &hostCancelled, &error);
  EXPECT_EQ(std::tuple(error.Take(), confirmed, hostCancelled, HostCount(path)),
            std::tuple(kSuccess, 0, 1, 0u));
  EXPECT_EQ(WordsOf(AutoROI(hostRoi)->first), (Words{1, 2}));
}

// Atomic because the test writes it while another thread may be sending requests.
std::atomic<uint32_t> requestsSincePlacing = 0;

}  // namespace

// The window module finds this before the X library's. A request is known by its number.
STAND_IN uint32_t xcb_configure_window(void* connection, uint32_t window, uint16_t mask,
                                       const void* values) {
  static const auto configure = reinterpret_cast<decltype(&xcb_configure_window)>(
      dlsym(dlopen("libxcb.so.1", RTLD_LAZY), "xcb_configure_window"));
  // Lowering the number makes the request look older by that many requests. Unsigned arithmetic
  // wraps, as the numbers themselves do.
  return configure(connection, window, mask, values) - requestsSincePlacing;
}

namespace {

// An X server of our own, whose screen is a file, with xdotool for a user. It takes a free display
// number, ends with this process however that ends, and repeats no key that a slow user holds.
class ScreenThreads : public Windows {
 protected:
  // Must match the screen size in the server's command line, because Screenshot finds the pixels
  // by it.
  static constexpr int kWidth = 640, kHeight = 480;
  static constexpr std::chrono::milliseconds kGlance{10}, kPatience{60'000};

  void SetUp() override {
    // A skipped test still runs TearDown, where `server` is 0 and nothing has to be stopped.
    if (system("command -v Xvfb >/dev/null && command -v xdotool >/dev/null") != 0 ||
        !FindModuleFunction(kWindowModule, "ConnectScreen"))
      GTEST_SKIP() << "needs the window module, Xvfb and xdotool";
    // The exec and setpriv replace the shell without a new process, so `server` is the number of
    // the X server itself and can be killed and waited for. `$0` is the test's folder, which
    // receives the display number and the screen file.
    const char* command =
        "exec setpriv --pdeathsig KILL Xvfb -displayfd 1 -nolisten unix -noreset -nocursor -r "
        "-extension GLX -screen 0 640x480x24 -fbdir \"$0\" >\"$0/number\"";
    const TestFile home = folder / "";
    const char* arguments[] = {"sh", "-c", command, home, nullptr};
    ASSERT_EQ(posix_spawnp(&server, "sh", nullptr, nullptr, const_cast<char**>(arguments), environ),
              0);
    // The line end comes last, so once it is there the display number is complete.
    ASSERT_TRUE(Soon([&] { return (folder / "number").Content().ends_with('\n'); }));
    setenv("DISPLAY", (":" + std::to_string(std::stoi((folder / "number").Content()))).c_str(), 1);
  }
  void TearDown() override { StopServer(); }

  // Until the library has noticed, too. The display's number may go to another test at once.
  void StopServer() {
    // Tests may stop the server themselves. TearDown then finds 0 and does nothing.
    if (!server) return;
    // Shows window 15 while the server still runs, as a probe: its handle is the server's at
    // first.
    ovraShowWindow(15, 1);
    ovraGetSystemWindowHandle(15);
    // Set before the kill, so that a new attempt to connect cannot reach a server that has taken
    // over the number.
    setenv("DISPLAY", "gone", 1);
    kill(server, SIGKILL);
    waitpid(std::exchange(server, 0), nullptr, 0);
    // Without a screen a window's handle is its number plus 1. When 15 gives 16, the library has
    // let go of the server.
    EXPECT_TRUE(Soon([] { return ovraGetSystemWindowHandle(15) == 16; }));
  }

  static bool Soon(FunctionRef<bool()> holds) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    for (; std::chrono::steady_clock::now() < deadline; std::this_thread::sleep_for(kGlance)) {
      if (holds()) return true;
    }
    // Looks once more after the deadline, in case the thread slept past it on a busy machine.
    return holds();
  }
  // A dialog that missed its input ends with the server.
  auto ResultOf(auto& dialog) {
    // Stopping the server makes the dialog return, so `get` does not wait forever and the test
    // fails instead of hanging.
    if (dialog.wait_for(kPatience) != std::future_status::ready) StopServer();
    return dialog.get();
  }
  // The assertion leaves just this function; the test goes on and fails at its next wait.
  static void User(const std::string& actions) {
    ASSERT_EQ(system(("xdotool " + actions).c_str()), 0);
  }

  TestImage Screenshot(Rect_struct part) const {
    std::vector<RGB_struct> pixels(kWidth * kHeight);
    const std::streamsize bytes = std::span(pixels).size_bytes();
    // The file begins with a header, so the pixels are read from the end: 640 * 480 * 4 = 1228800
    // bytes.
    std::ifstream((folder / "Xvfb_screen0").path, std::ios::binary)
        .seekg(-bytes, std::ios::end)
        .read(reinterpret_cast<char*>(pixels.data()), bytes);
    return GeneratedImage<PixelRGB32>(part.width, part.height, [&](int x, int y) {
      // Pixels lie row by row over the full screen width, whatever part is wanted. The fourth byte
      // is set to 0 so that it cannot spoil a comparison.
      const RGB_struct pixel = pixels[(part.top + y) * kWidth + part.left + x];
      return RGB_struct{pixel.blue, pixel.green, pixel.red, 0};
    });
  }
  bool SoonShows(const TestImage& expected, Point_struct at = {}) const {
    return Soon([&] {
      // The rectangle takes top and left before height and width, hence y before x.
      return bool(
          SamePixels(Screenshot({at.y, at.x, expected->height, expected->width}), expected));
    });
  }

  TestFolder folder;
  pid_t server = 0;
};

TEST_F(ScreenThreads, ShowsTheMergedImageAndOutlivesTheServer) {
  ASSERT_TRUE(ovraMoveWindow(3, {100, 50}) && ovraDisplayImage(image, 3, 0));
  EXPECT_TRUE(SoonShows(MergedAt(image, 1), {100, 50}));
  ASSERT_TRUE(ovraZoomWindow(3, 4, 4, {-1, -1}));
  EXPECT_TRUE(SoonShows(MergedAt(image, 4), {100, 50}));
  // The window is moved from outside the library, as a user would do it, and the library must
  // report the new place in an event.
  User("windowmove " + std::to_string(ovraGetSystemWindowHandle(3)) + " 7 9");
  EXPECT_TRUE(Soon([] { return LastEvent() == Words{OVRA_EVENT_PLACED, 3, 0, 7, 9, 80, 60}; }));
  StopServer();
  // With the server gone, calls go on as if there had been no screen, and window 4 gets the handle
  // 5.
  EXPECT_TRUE(ovraDisplayImage(image, 3, 0) && ovraDisplayImage(image, 4, 0));
  EXPECT_EQ(ovraGetSystemWindowHandle(4), 5u);
}

TEST_F(ScreenThreads, TheUserMayResizeAWindowThatWasPlacedBillionsOfRequestsAgo) {
  // Set before the window opens, as that is when it is placed. The value is above half of the
  // 32-bit range, so a signed difference of request numbers would come out negative.
  requestsSincePlacing = 3u << 30;
  ASSERT_TRUE(ovraDisplayImage(image, 3, 0));
  // Asking for the handle comes before the reset below, so the window is there and placed while
  // the shift is in force.
  const std::string window = std::to_string(ovraGetSystemWindowHandle(3));
  requestsSincePlacing = 0;
  // What comes after this was not on its way when the window was placed.
  User("mousemove 7 9");
  Point_struct mouse;
  ASSERT_TRUE(Soon([&] { return ovraGetMousePos(&mouse, nullptr) && mouse.x == 7; }));
  User("windowsize " + window + " 90 70");
  // The new size must count as the user's doing and not as an echo of the library's own placing.
  EXPECT_TRUE(Soon([] { return LastEvent() == Words{OVRA_EVENT_PLACED, 3, 0, 0, 0, 90, 70}; }));
}

using ScreenAfterFork = ScreenThreads;  // where the thread sanitizer allows no new thread

TEST_F(ScreenAfterFork, AChildHasWindowsOfItsOwn) {
  // The parent has a window and a connection before the fork, which the child must not use.
  ASSERT_TRUE(ovraDisplayImage(image, 3, 0) && ovraGetSystemWindowHandle(3));
  const auto openWindow = [&] {
    // Ends a child that hangs, so the parent does not wait for it forever.
    alarm(60);
    // Leaves without running destructors, which belong to the parent's folder and server. Handles
    // without a screen are at most kWindowCount, so a greater one proves a window on the server.
    _exit(ovraDisplayImage(image, 4, 0) && ovraGetSystemWindowHandle(4) > kWindowCount ? 0 : 1);
  };
  EXPECT_EXIT(openWindow(), testing::ExitedWithCode(0), "");
}

TEST_F(ScreenThreads, AWindowOpensInFrontAlsoRightAfterItWasClosed) {
  // A plain image, easily told from the random one that the other window shows at the same place.
  const TestImage other(OVRA_IMAGE_U8, image->width, image->height);
  for (int i = 0; i < 8; ++i) {
    const int window = i % 2;
    // Windows 0 and 1 take turns. The one just opened has to cover the other, which is still open
    // from the round before.
    ASSERT_TRUE(ovraCloseWindow(window) && ovraDisplayImage(window ? other : image, window, 0));
    ASSERT_TRUE(SoonShows(MergedAt(window ? other : image, 1)));
  }
}

TEST_F(ScreenThreads, EveryToolDrawsWhatWasDraggedAndTheCallbackMayCallTheLibrary) {
  // Static, because a lambda that becomes a C function pointer cannot capture anything.
  static std::atomic<ROI_struct*> drawn;
  ovraSetEventCallback(
      [](int32_t type, int32_t window, uint32_t, Rect_struct, void*) {
        sigset_t blocked;
        // With a null set this merely asks for the signals blocked in the callback's thread.
        pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
        EXPECT_TRUE(sigismember(&blocked, SIGTERM)) << "the application may wait for it";
        // Calls back into the library, which would hang if a lock were held during the callback.
        if (type == OVRA_EVENT_CONTOUR_DRAWN && ovraGetSystemWindowHandle(window))
          drawn = ovraGetWindowROI(window);
      },
      nullptr);
  // The tool window is placed below the image, which is 60 rows high, so that neither covers the
  // other.
  ASSERT_TRUE(ovraMoveToolWindow({0, 100}) && ovraShowToolWindow(1) &&
              ovraDisplayImage(image, 0, 0));
  ASSERT_TRUE(ovraGetToolWindowHandle() && ovraGetSystemWindowHandle(0));

  // The mouse skips a pixel on its way, so freehand tools have to fill the gap from (11, 21) to
  // (13, 24).
  const std::string drag = "mousemove 10 20 mousedown 1 mousemove 11 21 mousemove 13 24 mouseup 1";
  // Tools with corners take a click for each, and the second click at the same place ends the
  // contour.
  const std::string clicks =
      "mousemove 10 20 click 1 mousemove 30 20 click 1 mousemove 13 24 click 1 click 1";
  const Words path{10, 20, 11, 21, 12, 22, 12, 23, 13, 24};
  const Words closedPath{10, 20, 11, 21, 12, 22, 12, 23, 13, 24, 10, 20};
  // What each button's tool must make of the input. Rectangles end one past the last pixel, closed
  // shapes repeat their first point, and the outer radius of 5 is the distance from (10, 20) to
  // (13, 24).
  const Words contours[] = {{13, 24},
                            {10, 20, 13, 24},
                            {10, 20, 14, 25},
                            {10, 20, 14, 25},
                            {10, 20, 30, 20, 13, 24, 10, 20},
                            closedPath,
                            {10, 20, 2, 5, 0, 360000},
                            {10, 20, 30, 20, 13, 24},
                            path,
                            {10, 20, 14, 25, 0}};
  // Buttons are 32 pixels wide and follow the default tools from index 0. The first is left out,
  // so the expected contours are found at button - 1.
  for (int button = 1; button <= 10; ++button) {
    const uint32_t tool = DefaultTools()[button];
    const bool hasCorners = tool == OVRA_CONTOUR_POLYGON || tool == OVRA_CONTOUR_POLYLINE;
    User("mousemove " + std::to_string(32 * button + 9) + " 110 mousedown 1 mouseup 1 " +
         (hasCorners ? clicks : drag));
    ASSERT_TRUE(Soon([] { return drawn.load(); })) << tool;
    // Taking the region out clears the variable for the next round and makes `roi` its owner.
    const Region roi(drawn.exchange(nullptr));
    EXPECT_EQ(std::pair(roi->first->kind, WordsOf(roi->first)),
              std::pair(tool, contours[button - 1]));
  }

  User("key ctrl+shift+a");
  uint8_t key = 0;
  uint32_t modifiers;
  Point_struct mouse;
  EXPECT_TRUE(Soon([&] { return ovraGetLastKey(&key, nullptr, &modifiers) && key == 'A'; }));
  ASSERT_TRUE(ovraGetMousePos(&mouse, nullptr));
  // Both modifiers are held, and the mouse is still where the last drag ended.
  EXPECT_EQ(std::tuple(modifiers, mouse.x, mouse.y), std::tuple(3u, 13, 24));
}

TEST_F(ScreenThreads, TheConstructorHoldsNoLockAndEndsByEnterOrEscape) {
  const AutoROI roi;
  // Escape comes first and must leave the region empty, so the single contour after Enter is from
  // the second round.
  for (const bool confirms : {false, true}) {
    // Another seed for each round, or the picture left from the first could pass for the second.
    const TestImage shown = RandomImage<PixelU8>(80, 60, 1 + confirms),
                    expected = MergedAt(shown, 1);
    int32_t confirmed = 9;
    // The call returns when the dialog ends, so it needs a thread of its own while the test plays
    // the user.
    auto call = std::async(std::launch::async, [&] {
      return ovraConstructROI(shown, roi, OVRA_CONTOUR_LINE, nullptr, nullptr, &confirmed);
    });
    EXPECT_TRUE(SoonShows(expected));
    // Works on the very image that the dialog shows, and has to return while the dialog is still
    // open.
    EXPECT_TRUE(ovraClearOverlay(shown, nullptr));
    EXPECT_FALSE(ovraCloseWindow(16));  // no caller's window, but the constructor's place
    User(std::string("mousemove 1 2 mousedown 1 mousemove 30 40 mouseup 1 key ") +
         (confirms ? "Return" : "Escape"));
    EXPECT_TRUE(ResultOf(call));
    // Confirming gives 1 and one contour, cancelling 0 and none.
    ASSERT_EQ(std::pair(confirmed, roi->contourCount),
              (std::pair<int32_t, uint32_t>(confirms, confirms)));
  }
  EXPECT_EQ(WordsOf(roi->first), (Words{1, 2, 30, 40}));
}

TEST_F(ScreenThreads, TheFileListGivesTheChosenPaths) {
  // The filter must drop b.txt and keep c.PNG in spite of its capitals. Empty files will do, since
  // just their names are listed.
  for (const char* name : {"a.png", "b.txt", "c.PNG"}) (folder / name).Write("");
  int32_t count = 0;
  auto call = std::async(std::launch::async, [&] {
    return ovraLoadImagePopup(folder / "", nullptr, "Pictures|*.png||", "Load", /*multiple=*/1, 0,
                              0, 0, 0, 0, nullptr, &count);
  });
  // The dialog is taken to be open once this point of the screen has turned bright.
  EXPECT_TRUE(Soon([&] { return Screenshot({300, 300, 1, 1}).at<PixelRGB32>(0, 0).red == 255; }));
  // Picks the first two rows of the list. The second is c.PNG only if b.txt was left out, and the
  // second click must not undo the first.
  User("mousemove 50 50 mousedown 1 mouseup 1 mousemove 50 70 mousedown 1 mouseup 1 key Return");
  const CallerResult<char*> paths(ResultOf(call));
  // `count` is written in the other thread, so it may be read only now that ResultOf has waited
  // for the call.
  EXPECT_EQ(std::vector<std::string>(paths.get(), paths.get() + count),
            (std::vector<std::string>{(folder / "a.png").path, (folder / "c.PNG").path}));
}

}  // namespace
