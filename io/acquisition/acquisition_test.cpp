/*
 * Runs the ovra acquisition calls against a simulated driver and compares what arrives with pixels
 * computed from the formula of the simulated cameras. The fixture loads the simulator for each
 * test and takes it away afterwards. Open gets a session straight from the driver, and Shows
 * builds the expected picture for a frame number and an area of the window. Frames advance only
 * inside driver calls, so the expected numbers are exact but depend on the order of the calls: one
 * added or moved can shift those after it.
 */
#include "ovra/acquisition.h"

#include <dlfcn.h>

#include <filesystem>

#include "frame/calls/results.h"
#include "ovra/images.h"
#include "platform/host/driver_attributes.h"
#include "platform/host/driver_module.h"
#include "testing/checks.h"

namespace {

// The order is top, left, height, width: kPart is 20 rows of 24 pixels from row 5, column 9. kAll
// is larger than the window and relies on being cut to it.
constexpr Rect_struct kAll{0, 0, INT32_MAX, INT32_MAX}, kWindow{0, 0, 48, 64}, kPart{5, 9, 20, 24};

struct Camera {
  const char* name;
  // What BitDepthOf must report: 0 for sim-u8, but 12 for sim-i12, which has 12 bits in two bytes.
  uint32_t type, bitDepth;
};

class Acquisition : public testing::Test {
 protected:
  Acquisition() {
    // Starts from the path of the running program, so the working directory does not matter.
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    SetDriverModule(dlopen((folder / "simulator/libovra.so").c_str(), RTLD_NOW));
  }
  ~Acquisition() override { SetDriverModule(nullptr); }

  static uint32_t Open(const char* name) {
    uint32_t interface = 0, session = 0;
    ThrowIfError(CallDriver("imgInterfaceOpen", name, &interface));
    ThrowIfError(CallDriver("imgSessionOpen", interface, &session));
    return session;
  }

  static testing::AssertionResult Shows(const GRImage_struct* image, const Camera& camera,
                                        int frame, Rect_struct area) {
    if (!image || BitDepthOf(image) != camera.bitDepth)
      return testing::AssertionFailure() << camera.name;
    const TestImage expected(camera.type, area.width, area.height);
    const int channels = IsColour(camera.type) ? 4 : 1,
              bytes = BytesPerPixel(camera.type) / channels;
    for (int y = 0; y < area.height; ++y) {
      auto* row =
          static_cast<char*>(expected->pixels) + y * expected->pixelsPerLine * channels * bytes;
      for (int i = 0; i < area.width * channels; ++i) {
        // Counted in the window, not in the area: the first pixel of kPart in frame 2 is 9 + 3 * 5
        // + 7 * 2 = 38, and its second channel 69.
        const int value =
            area.left + i / channels + 3 * (area.top + y) + 7 * frame + 31 * (i % channels);
        // Takes the low bytes on a little-endian machine, which cuts the value to the channel: 260
        // becomes 4 in one byte.
        std::memcpy(row + i * bytes, &value, bytes);
      }
    }
    return SamePixels(image, expected) << " from " << camera.name;
  }
};

TEST_F(Acquisition, EveryCameraGivesItsPatternInEveryWay) {
  for (const Camera& camera : {Camera{"sim-u8", OVRA_IMAGE_U8, 0},
                               {"sim-i16", OVRA_IMAGE_I16, 0},
                               {"sim-i12", OVRA_IMAGE_I16, 12},
                               {"sim-rgb", OVRA_IMAGE_RGB32, 0},
                               {"sim-hsl", OVRA_IMAGE_HSL32, 0},
                               {"sim-plane", OVRA_IMAGE_U8, 0},
                               {"sim-rgb64", OVRA_IMAGE_RGBU64, 16},
                               {"sim-step8", OVRA_IMAGE_U8, 0}}) {
    EXPECT_TRUE(Shows(CallerResult<GRImage_struct>(ovraEasyAcquire(camera.name)).get(), camera, 0,
                      kWindow));
    const uint32_t session = Open(camera.name);
    // Starts as 3 x 3 floats with a border, so the first snap has to change type and size to
    // match.
    const TestImage image(OVRA_IMAGE_FLOAT, 3, 3, /*border=*/5), a, b, c;
    // From row 40 and column 56 the window has only 8 rows and 8 columns left.
    EXPECT_TRUE(Shows(ovraSnap(session, image, {40, 56, 99, 99}), camera, 0, {40, 56, 8, 8}));
    ASSERT_TRUE(ovraSetupGrab(session, kPart));
    EXPECT_TRUE(Shows(ovraSnap(session, image, kAll), camera, 1,
                      kWindow));  // although the region is smaller
    // The snaps took frames 0 and 1. Here 0 asks for a new frame, and the 1 below gives the same
    // one again.
    EXPECT_TRUE(Shows(ovraGrab(session, image, 0), camera, 2, kPart));
    EXPECT_TRUE(Shows(ovraGrab(session, image, 1), camera, 2, kPart));

    GRImage_struct* buffers[] = {a, b, c};
    ASSERT_TRUE(ovraSetupSequence(session, buffers, 3, /*skipCount=*/1, kAll) &&
                ovraStartAcquisition(session));
    // One frame is skipped before each buffer, so a, b and c get frames 1, 3 and 5.
    EXPECT_TRUE(Shows(c, camera, 5, kWindow));
    ASSERT_TRUE(ovraStopAcquisition(session) && ovraSetupRing(session, buffers, 3, 0, kPart) &&
                ovraStartAcquisition(session));
    int32_t number;
    // The rectangle is relative to the region: rows -2 to 2 are cut to 0 to 2 and the columns to
    // the last 4 of 24, which is row 5, column 29 of the window.
    EXPECT_TRUE(Shows(ovraCopyFromRing(session, image, 4, &number, {-2, 20, 5, 99}), camera, 4,
                      {5, 29, 3, 4}));
    // Three buffers keep frames 2 to 4, so a request for frame 1 gets the newest.
    EXPECT_TRUE(Shows(ovraCopyFromRing(session, image, 1, &number, kAll), camera, 4,
                      kPart));  // overwritten
    EXPECT_EQ(number, 4);
    EXPECT_TRUE(Shows(ovraCopyFromRing(session, image, -1, &number, kAll), camera, 4, kPart));
    // Frame 5 lies in buffer 5 % 3 = 2, which is c.
    EXPECT_EQ(ovraExtractFromRing(session, 5, &number), c.get());
    EXPECT_TRUE(Shows(c, camera, 5, kPart));
    // The simulator lets a session hold one buffer, so the next extraction needs this release.
    EXPECT_TRUE(ovraReleaseImage(session));
    EXPECT_EQ(ovraExtractFromRing(session, -1, &number), c.get());  // the driver knows what it is
    EXPECT_TRUE(ovraReleaseImage(session) && ovraStopAcquisition(session));
  }
}

TEST_F(Acquisition, ACameraWhoseRegionIsFixedGivesItsWholeWindow) {
  const Camera camera{"sim-fixed", OVRA_IMAGE_U8, 0};
  EXPECT_TRUE(
      Shows(CallerResult<GRImage_struct>(ovraEasyAcquire(camera.name)).get(), camera, 0, kWindow));
  const uint32_t session = Open(camera.name);
  const TestImage image;
  GRImage_struct* buffers[] = {image};
  // The simulator refuses to set a region for this camera, so the whole window has to work without
  // one and a part has to fail.
  EXPECT_TRUE(ovraSetupRing(session, buffers, 1, 0, kAll));
  EXPECT_TRUE(ovraSetupSequence(session, buffers, 1, 0, kAll));
  EXPECT_FALSE(ovraSetupGrab(session, kPart));
}

TEST_F(Acquisition, ARingOutlivesTheNumbersOfACaller) {
  const Camera camera{"sim-weeks", OVRA_IMAGE_U8, 0};
  const uint32_t session = Open(camera.name);
  const TestImage image, a, b;
  GRImage_struct* ring[] = {a, b};
  // The simulator numbers this camera's first frame INT32_MAX, and 2147483647 % 2 = 1 puts it in
  // b.
  ASSERT_TRUE(ovraSetupRing(session, ring, 2, 0, kAll) && ovraStartAcquisition(session));
  int32_t number = 0;
  EXPECT_TRUE(ovraCopyFromRing(session, image, INT32_MAX, &number, kAll));
  EXPECT_EQ(number, INT32_MAX);
  // Completes one more buffer, number 2147483648, which goes to a and reads as INT32_MIN in an
  // int32_t.
  ThrowIfError(CallDriver("imgSessionWaitSignal", session, kBufferCompleteSignal, 0u, 0u));
  for (const int32_t wanted : {-1, 5}) {
    EXPECT_TRUE(ovraCopyFromRing(session, image, wanted, &number, kAll));
    EXPECT_EQ(number, INT32_MIN);
    EXPECT_TRUE(SamePixels(image, a));
  }
}

TEST_F(Acquisition, Refusals) {
  const uint32_t session = Open("sim-step8");
  const TestImage image, a, b, bordered(OVRA_IMAGE_U8, 0, 0, /*border=*/40);
  GRImage_struct *ring[] = {a, b}, *unequal[] = {image, bordered};
  // 13 is rounded down to the camera's step of 8.
  EXPECT_EQ(ovraSnap(session, image, {0, 0, 5, 13})->width, 8);
  // Row 48 is the first one below the window, so cutting leaves nothing.
  EXPECT_EQ(Outcome(ovraSnap(session, image, {48, 0, 5, 8})), kBadRectangle);
  EXPECT_EQ(Outcome(ovraSetupGrab(session, {0, -1, 5, 8})), kBadRectangle);
  ASSERT_TRUE(ovraSetupRing(session, ring, 2, 0, kAll) && ovraStartAcquisition(session));
  // The ring already has a frame; what is lacking is a place for its number.
  EXPECT_EQ(Outcome(ovraCopyFromRing(session, image, -1, nullptr, kAll)), kNoSuchFrame);
  // The refused copy left the image as the first snap made it.
  EXPECT_EQ(image->width, 8);
  EXPECT_EQ(Outcome(ovraSetupRing(session, unequal, 2, 0, kAll)), kSizesDiffer);
  EXPECT_EQ(Outcome(ovraEasyAcquire("sim-odd")), kAcquisitionBadPixelFormat);
  EXPECT_EQ(Outcome(ovraEasyAcquire("sim-throw")), kAcquisitionDriverFailed);
  // The driver's own code for an unknown name comes through unchanged.
  EXPECT_EQ(uint32_t(Outcome(ovraEasyAcquire("none"))), 0xBFF60001);
  SetDriverModule(dlopen(nullptr, RTLD_LAZY));  // has none of the functions
  EXPECT_EQ(Outcome(ovraSnap(session, nullptr, kAll)), kAcquisitionDriverFailed);
}

}  // namespace
