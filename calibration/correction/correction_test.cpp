/*
 * Tests the correction on drawn, random and plain images with calibrations learnt from known
 * scenes. Several tests take a pixel to real-world units through the source's calibration and on
 * to a corrected pixel through the result's, and then look whether the picture agrees. Others
 * rebuild the resampling rule pixel by pixel, blend colours with known numbers, or check regions
 * and refusals.
 */
#include "gw/calibration.h"
#include "private/calibration.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/point_checks.h"
#include "testing/regions.h"

namespace {

constexpr TargetScene kLens = {.barrel = 0.05};

TestImage Corrected(const GRImage_struct* source, uint32_t interpolation = 1,
                    const ROI_struct* roi = nullptr, float fill = 220) {
  TestImage corrected(source->type);
  EXPECT_EQ(Outcome(ovraCorrectCalibratedImage(corrected, source, {fill}, interpolation, roi)),
            kSuccess);
  return corrected;
}

// The points come from the scene and not from the pixels, so even an image of random noise gets
// this lens.
TestImage WithLens(TestImage image) {
  EXPECT_TRUE(ovraLearnDistortionModel2(image, image, SceneView(kLens).points(), nullptr, 1));
  return image;
}

// The middle of the ink around a pixel.
PointDouble DotAt(const TestImage& image, PointDouble near) {
  // A mean of pixel centres weighted by darkness over 23 by 23 pixels. A value of 15 weighs 200,
  // while 215 and above, the fill of 220 included, weigh nothing. Some ink must lie in the window,
  // or the division is by zero.
  PointDouble sum = {0, 0};
  double weight = 0;
  for (int y = int(near.y) - 11; y <= near.y + 11; ++y) {
    for (int x = int(near.x) - 11; x <= near.x + 11; ++x) {
      const double ink = std::max(0, 215 - image.at<PixelU8>(x, y));
      sum = sum + ink * PixelCentre({x, y});
      weight += ink;
    }
  }
  return sum / weight;
}

TEST(Correction, PutsTheDotsWhereItsCalibrationHasThem) {
  const TestImage image = WithLens(kLens.Picture());
  const CoordinateSystem system = {{150, 100}, 20, 0};
  ASSERT_TRUE(ovraCalibrationSetAxisInfo(image, &system));
  struct Case {
    int32_t alongAxes;
    float steps;  // behind the lens; 0 while they have not been set
  };
  // Cases with steps come last because the steps stay on the image once set.
  for (const auto& [alongAxes, steps] : {Case{1, 0}, Case{0, 0}, Case{1, 5}, Case{0, 5}}) {
    const CalibrationGrid grid = {steps, steps, 3};
    ASSERT_TRUE(steps == 0 || ovraSetSimpleCalibration2(image, &grid));
    for (const int8_t table : {0, 1}) {
      const CorrectionLearnSetup setup = {OVRA_SCALE_PRESERVE_AREA, OVRA_REGION_IMAGE, table};
      ASSERT_TRUE(ovraCalibrationCorrectionLearnSetup2(image, &setup, nullptr, alongAxes));
      const TestImage corrected = Corrected(image);
      EXPECT_EQ(ImageCalibrationView(corrected).GetKind(),
                alongAxes ? CalibrationKind::kCorrected : CalibrationKind::kSimple);
      // With steps of 5 this asks for an xStep near 1.67, without steps for one near 0.33.
      EXPECT_NEAR(corrected->xStep / std::max(steps, 1.f), 10.0 / 30, 0.02);
      const CallerResult<CalibrationReport> info(ovraGetCalibrationInfo3(corrected, 0));
      EXPECT_THAT(ToFloat(RealWorldOf(corrected, ToDouble(info->system.origin))),
                  NearPoint({0, 0}, 1e-3f));
      // The expected place comes from the calibrations alone and DotAt looks at pixels alone, so
      // the two check each other.
      for (const PointDouble& dot : kLens.RealDots()) {
        const PointDouble pixel = kLens.ToPixel(dot);
        const PointDouble expected = PixelOf(corrected, RealWorldOf(image, pixel));
        ASSERT_THAT(ToFloat(DotAt(corrected, expected)), NearPoint(expected, 0.08f));

        // The two private functions must reach the same place without using the corrected image,
        // and come back. One error object serves both calls, so it is read after the second.
        HostError error;
        PointDouble there, back;
        Priv_PixelPointToCorrectedPixel(image.ref(), &pixel, &there, &error);
        Priv_CorrectedPixelToPixelPoint(image.ref(), &there, &back, &error);
        ASSERT_EQ(error.Take(), kSuccess);
        ASSERT_THAT(ToFloat(there), NearPoint(expected, 0.01f));
        ASSERT_THAT(ToFloat(back), NearPoint(pixel, 0.01f));
      }
    }
  }
}

TEST(Correction, FollowsTheOffsetOfItsSource) {
  const TestImage whole = WithLens(kLens.Picture());
  // Pixel (12, 11) here shows pixel (0, 0) of `whole`, which is what the offset of (-12, -11)
  // below says.
  const TestImage moved = GeneratedImage<PixelU8>(320, 240, [&](int x, int y) {
    return x >= 12 && y >= 11 ? whole.at<PixelU8>(x - 12, y - 11) : 220;
  });
  const AutoROI user = RegionOf({{OVRA_CONTOUR_RECT, {60, 50, 250, 190}}});
  // In pixels of `moved`. Taking off (12, 11) gives 108 to 250 by 89 to 149, just inside the user
  // region, as CheckedRegion demands.
  const AutoROI part = RegionOf({{OVRA_CONTOUR_RECT, {120, 100, 262, 160}}});
  for (const uint32_t region : {OVRA_REGION_IMAGE, OVRA_REGION_USER}) {
    const CorrectionLearnSetup setup = {0, region, 1};
    ASSERT_TRUE(ovraCalibrationCorrectionLearnSetup(whole, &setup, user));
    ASSERT_TRUE(ovraCopyCalibrationInfo2(moved, whole, {-12, -11}));
    for (const TestImage& corrected : {Corrected(moved), Corrected(moved, 1, part)}) {
      for (const PointDouble dot : {PointDouble{30, 30}, {60, 30}})
        EXPECT_THAT(ToFloat(RealWorldOf(corrected, DotAt(corrected, PixelOf(corrected, dot)))),
                    NearPoint(dot, 0.03f));
    }
  }
}

TEST(Correction, AgreesWithThePlainRule) {
  ForEachGreyType([]<class P>(P) {
    const TestImage image = WithLens(RandomImage<P>(320, 240));
    const ImageCalibrationView view(image);
    for (const uint32_t interpolation : {0, 1}) {
      const auto expected =
          GeneratedImage<P>(view.GetImageWidth(), view.GetImageHeight(), [&](int u, int v) {
            PointDouble p = PixelCentre({u, v});
            TransformPointByCalibration(p, view, Towards::kPixels, WorldUnits::kCorrectedPixels);
            // Written as a negation so that a source that is not a number gets the fill too. The
            // fill of 300 does not fit a byte and wraps to 300 - 256 = 44.
            if (!(p.x > -0.001 && p.y > -0.001 && p.x <= 319.001 && p.y <= 239.001))
              return ValueOf<P>(std::is_same_v<P, PixelU8> ? 44 : 300);
            // The last column is read as 318.999, which keeps i + 1 at 319 for blending and still
            // rounds to 319 for the nearest pixel.
            const double x = p.x >= 319 ? 318.999 : std::max(0.0, p.x);
            const double y = p.y >= 239 ? 238.999 : std::max(0.0, p.y);
            const auto pixels = PixelsOf<P>(image);
            if (interpolation == 0) return pixels(int(x + 0.5), int(y + 0.5));
            const auto blend = [](double a, double b, double f) {
              return ValueOf<P>(b * f + a * (1 - f));
            };
            const int i = int(x), j = int(y);
            return blend(blend(pixels(i, j), pixels(i + 1, j), x - i),
                         blend(pixels(i, j + 1), pixels(i + 1, j + 1), x - i), y - j);
          });
      EXPECT_TRUE(SamePixels(Corrected(image, interpolation, nullptr, 300), expected));
    }
  });
}

TEST(Correction, BlendsColoursByChannelAndHuesRoundTheCircle) {
  const CalibrationGrid steps = {4, 1, 0};  // so that each corrected pixel is half a column on
  for (const uint32_t type : {OVRA_IMAGE_RGB32, OVRA_IMAGE_HSL32}) {
    const TestImage image(type, 3, 5);
    // The rows are alike, so only the blend along x counts. The third column can stay unset
    // because the checked pixel needs columns 0 and 1 only.
    for (int y = 0; y < 5; ++y) {
      image.at<PixelRGB32>(0, y) = {1, 100, 250, 0};
      image.at<PixelRGB32>(1, y) = {2, 200, 4, 255};
    }
    ASSERT_TRUE(ovraSetSimpleCalibration(image, 0, 0, &steps, nullptr));
    HostError error;
    GW_GRImage_struct inPlace = {};
    GW_CorrectCalibratedImage(image.ref(), &inPlace, nullptr, 0, 0, 1, &error);
    ASSERT_EQ(error.Take(), kSuccess);
    // Halfway between the columns, 1.5 falls to 1, 100 and 200 give 150, 250 and 4 give 127, and
    // 127.5 falls to 127. As a hue, 250 to 4 is 10 steps up through 256, so halfway is 255.
    EXPECT_THAT(image.at<PixelRGB32>(1, 0),
                testing::FieldsAre(1, 150, type == OVRA_IMAGE_HSL32 ? 255 : 127, 127));
    EXPECT_EQ(image->xStep, 2);
  }
}

TEST(Correction, RegionsLimitTheResult) {
  const TestImage image = GeneratedImage<PixelU8>(320, 240, [](int, int) { return 9; });
  ASSERT_TRUE(ovraLearnMicroPlaneCalibration(image, image, SceneView({.pitch = 15}).points()));
  const AutoROI user = RegionOf({{OVRA_CONTOUR_OVAL, {150, 10, 310, 230}}});
  const PointDouble inCalibration = {120, 120}, inBoth = {180, 120}, inUser = {280, 120},
                    inNone = {100, 30};
  // The bounds are tested before the pixel is read; a place that lies inside the result but was
  // filled fails as well, since it holds 220 and not 9.
  const auto shows = [&](const TestImage& corrected, PointDouble pixel) {
    const auto [x, y] = PixelOf(corrected, RealWorldOf(image, pixel));
    return x >= 0 && y >= 0 && x < corrected->width && y < corrected->height &&
           corrected.at<PixelU8>(int(x), int(y)) == 9;
  };
  // One row for each mode, with the four places in the order of their declaration. Row 3 wants a
  // place in both regions, row 4 in at least one.
  const std::array<bool, 4> expected[] = {
      {1, 1, 1, 1}, {1, 1, 0, 0}, {0, 1, 1, 0}, {0, 1, 0, 0}, {1, 1, 1, 0}};
  for (uint32_t mode = 0; mode < 5; ++mode) {
    // Modes 3 and 4 ask for a table and the others do not, so both ways of finding sources are
    // run.
    const CorrectionLearnSetup setup = {mode % 2, mode, int8_t(mode > 2)};
    ASSERT_TRUE(ovraCalibrationCorrectionLearnSetup(image, &setup, user));
    const TestImage c = Corrected(image, 0);
    EXPECT_EQ(
        (std::array{shows(c, inCalibration), shows(c, inBoth), shows(c, inUser), shows(c, inNone)}),
        expected[mode])
        << mode;
  }
  const TestImage part = Corrected(image, 0, RegionOf({{OVRA_CONTOUR_RECT, {170, 100, 200, 140}}}));
  EXPECT_TRUE(shows(part, inBoth) && part->width < 40);

  const CorrectionLearnSetup both = {0, OVRA_REGION_BOTH, 0};
  const AutoROI apart = RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 20, 20}}});
  EXPECT_EQ(Outcome(ovraCalibrationCorrectionLearnSetup(image, &both, apart)),
            kCalibrationBadRegion);
  EXPECT_EQ(Outcome(ovraCorrectCalibratedImage(part, image, {0}, 0, apart)), kCalibrationBadRegion);
}

TEST(Correction, ShowsTheCurvedSidesOfARegion) {
  for (const double barrel : {0.07, -0.07}) {
    const TargetScene scene = {.tiltX = 0, .tiltY = 0, .turn = 0, .barrel = barrel};
    const TestImage image(OVRA_IMAGE_U8, 320, 240);
    ASSERT_TRUE(ovraLearnDistortionModel(image, image, SceneView(scene).points(), nullptr, 1));
    const TestImage strip = Corrected(image, 1, RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 310, 40}}}));
    // Middles of the top and bottom sides; row 39 is the last one above the edge at 40. A window
    // taken from the corners alone would cut off a side that bows outward, which is why both signs
    // of barrel are tried.
    for (const PointDouble side : {PointDouble{160, 10}, {160, 39}}) {
      const double y = PixelOf(strip, RealWorldOf(image, side)).y;
      EXPECT_TRUE(y > -1 && y < strip->height) << barrel << ": " << y << " of " << strip->height;
    }
  }
}

TEST(Correction, RefusesWhatItCannotCorrect) {
  // `complex` has the size of the grid so that it passes the size check at the end and fails on
  // its type.
  const TestImage image = WithLens(kLens.Picture()), to, complex(OVRA_IMAGE_COMPLEX, 320, 240);
  const auto correct = [](GRImage_struct* destination, const GRImage_struct* source,
                          uint32_t interpolation = 0) {
    return Outcome(ovraCorrectCalibratedImage(destination, source, {0}, interpolation, nullptr));
  };
  EXPECT_EQ(correct(complex, image), kTypesDiffer);
  // Works only before `to` gets a calibration below; the refusals in between must leave it without
  // one.
  EXPECT_EQ(correct(to, to), kNotCalibrated);
  EXPECT_EQ(correct(to, image, 2), kBadInterpolation);
  EXPECT_EQ(correct(to, Corrected(image)), kImageAlreadyCorrected);
  ASSERT_TRUE(ovraCopyCalibrationInfo(to, image) && ovraCopyCalibrationInfo(complex, image));
  EXPECT_EQ(correct(to, to), kSizesDiffer);
  EXPECT_EQ(correct(complex, complex), kTypeNotSupported);
}

TEST(Correction, FillsWhereARationalLensSeesNothing) {
  const TargetScene scene = {
      .pitch = 20, .tiltX = 0.5, .turn = 0.7, .barrel = -0.2, .rational = true};
  const TestImage image(OVRA_IMAGE_U8, 320, 240);
  const DistortionOptions options = {1, 0, 0};
  ASSERT_TRUE(ovraLearnDistortionModel(image, image, SceneView(scene).points(), &options, 1));
  const CorrectionLearnSetup setup = {0, 0, 1};
  ASSERT_TRUE(ovraCalibrationCorrectionLearnSetup(image, &setup, nullptr));
  // Makes sure the scene has such a spot: the place of the first corrected pixel in the source is
  // not a number, so Locate does not take it and the fill must show.
  ASSERT_TRUE(
      std::isnan(PixelOf(image, ImageCalibrationView(image).GetCorrectionMapping().origin).x));
  EXPECT_EQ(Corrected(image).at<PixelU8>(0, 0), 220);
}

}  // namespace
