/*
 * Checks the relief view through single pixels, through whole views that must be equal, and
 * through status codes. ViewOf draws with one fixed appearance, so two sources can be compared by
 * their views alone. The grey value 85 is the background throughout.
 */
#include "operators/geometric/view3d.h"

#include <cmath>

#include "frequency/spectrum_filters.h"
#include "operators/geometric/rotation.h"
#include "testing/checks.h"

namespace {

TestImage ViewOf(const TestImage& source, uint32_t direction = 0, uint32_t plane = 2) {
  const View3DAppearance appearance{30, 30, 20, 85, plane};
  TestImage view;
  EXPECT_EQ(View3DImpl(source, view, 1, 64, direction, &appearance), kSuccess);
  return view;
}

// Sampling every second pixel keeps (0, 254) as the last of its column, number 127. Bar pixel k
// has the grey value 4 * k, from 0 in row 148 to 252 in row 85, with background directly beyond
// both ends.
TEST(View3D, ABarRisesFromBlackToItsPixel) {
  const TestImage image(OVRA_IMAGE_U8, 256, 256);
  image.at<PixelU8>(0, 254) = 255;
  ASSERT_EQ(View3DImpl(image, image, 2, 64, 0, nullptr), kSuccess);
  ASSERT_EQ(std::pair(image->width, image->height), std::pair(262, 232));
  for (int k = -1; k <= 64; ++k)
    EXPECT_EQ(image.at<PixelU8>(20, 148 - k), k < 0 || k == 64 ? 85 : 4 * k) << k;
}

TEST(View3D, EachDirectionIsAQuarterTurn) {
  const TestImage source = RandomImage<PixelU8>(24, 17), turned;
  for (uint32_t direction = 1; direction < 4; ++direction) {
    ASSERT_EQ(RotateImpl(source, turned, -90.f * float(direction), 0, 0, 0, false), kSuccess);
    EXPECT_TRUE(SamePixels(ViewOf(source, direction), ViewOf(turned))) << direction;
  }
  const auto background = AllPixels<PixelU8>(ViewOf(source, 7));
  EXPECT_EQ(std::ranges::count(background, 85), std::ssize(background));
}

TEST(View3D, ASpectrumIsCentredAndScaled) {
  const TestImage grey = RandomImage<PixelU8>(41, 32);
  const TestImage spectrum = GeneratedImage<PixelComplex>(41, 32, [&](int x, int y) {
    return Complex_struct{0, -8.f * grey.at<PixelU8>(x, y)};
  });
  // The view centres the spectrum itself, so the halves are swapped first for the pixels to end up
  // where those of the grey image are.
  ASSERT_EQ(ComplexFlipFrequencyImpl(spectrum, spectrum), kSuccess);
  EXPECT_TRUE(SamePixels(ViewOf(spectrum), ViewOf(grey)));
}

TEST(View3D, SignedPlanesHangBelowTheGrid) {
  const TestImage pixel = ImageOf<PixelComplex>({{{-1e30f, 80}}});
  for (const auto& [plane, height] : {std::pair{0, -63}, {1, 10}, {3, 0}}) {
    const TestImage view = ViewOf(pixel, 0, plane);
    // Height -63 gives 252 in row 147 and background in row 148; height 10 gives 40 in row 74 and
    // background in row 73.
    ASSERT_EQ(view->height, 66 + 40 + 64);
    EXPECT_EQ(view.at<PixelU8>(20, 84 - height), 4 * std::abs(height)) << plane;
    EXPECT_EQ(view.at<PixelU8>(20, 84 - height + (height < 0 ? 1 : -1)), 85) << plane;
  }
}

TEST(View3D, WithoutAMarginNothingIsWrittenOutsideTheView) {
  for (int side = 0; side < 24; ++side) {
    const View3DAppearance appearance{NAN, 15, 0, 85, 0};
    const TestImage view(OVRA_IMAGE_U8, 0, 0, /*border=*/2);
    const TestImage source = RandomImage<PixelU8>(side, 8);
    ASSERT_EQ(View3DImpl(source, view, 1, 200, 0, &appearance), kSuccess);  // sets the size
    // The second call keeps the size, so the marks in the border stay unless drawing overwrites
    // them.
    const uint8_t mark = 7;
    ASSERT_EQ(FillBorder(view, &mark), kSuccess);
    ASSERT_EQ(View3DImpl(source, view, 1, 200, 0, &appearance), kSuccess);
    for (int x = 0; x < view->width; ++x)
      EXPECT_EQ(view.at<PixelU8>(x, view->height), mark) << side;
  }
}

TEST(View3D, RefusesOtherTypes) {
  const TestImage spectrum(OVRA_IMAGE_COMPLEX, 8, 8);
  EXPECT_EQ(View3DImpl(spectrum, spectrum, 2, 64, 0, nullptr), kTypesDiffer);
  EXPECT_EQ(View3DImpl(TestImage(OVRA_IMAGE_I16), TestImage(), 2, 64, 0, nullptr),
            kTypeNotSupported);
  EXPECT_EQ(View3DImpl(Drawn({"1"}), spectrum, 2, 64, 0, nullptr), kTypeNotSupported);
}

}  // namespace
