/*
 * Checks the setters through the exported functions, on calibrations that are simple, learnt in
 * perspective or learnt through a lens. Most checks convert a pixel to the real world or back and
 * compare the result with one worked out by hand or taken from the source image. Others read back
 * the header or the report, or make sure that a refused call has changed nothing. The copying
 * tests cover cut-out parts, whose points must convert as they did in the whole image, and defect
 * maps.
 */
#include "frame/calls/results.h"
#include "gw/calibration.h"
#include "operators/geometric/scaling.h"
#include "private/calibration.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/point_checks.h"
#include "testing/regions.h"
#include "threshold/defectmap/map_calibration.h"

namespace {

// The steps differ so that a mix-up of x and y shows in the results.
constexpr CalibrationGrid kSteps = {2, 3, 5};

PointFloat RealAt(const GRImage_struct* image, PointDouble pixel) {
  return ToFloat(RealWorldOf(image, pixel));
}

CallerResult<CalibrationReport> InfoOf(const GRImage_struct* image) {
  return CallerResult<CalibrationReport>(ovraGetCalibrationInfo3(image, 0));
}

TestImage Perspective(bool mirrored = false) {
  TestImage image(OVRA_IMAGE_U8, 320, 240);
  SceneView view({});
  // Negating y turns the target's y axis round, so the direction that is learnt changes from 1 to
  // 0.
  for (PointDouble& p : view.real) p.y *= mirrored ? -1 : 1;
  EXPECT_TRUE(ovraLearnPerspectiveCalibration(image, image, view.points()));
  return image;
}

// Through a lens, and with steps behind it.
TestImage InMillimetres(bool mirrored) {
  TestImage image(OVRA_IMAGE_U8, 320, 240);
  SceneView view({.barrel = 0.05});
  for (PointDouble& p : view.real) p.y *= mirrored ? -1 : 1;
  // Each unit of the target counts as 25.4, so the target's point (40, 30) comes out as (1016,
  // 762).
  const CalibrationGrid steps = {25.4f, 25.4f, 3};
  EXPECT_TRUE(ovraLearnDistortionModel(image, image, view.points(), nullptr, 1));
  EXPECT_TRUE(ovraSetSimpleCalibration2(image, &steps));
  return image;
}

TEST(SimpleCalibration, BothGenerationsFollowTheirCoordinateSystem) {
  struct Case {
    CoordinateSystem system;
    PointDouble first, model;  // of the pixel (3, 4)
  };
  // Pixel (3, 4) lies (2, 3) from the origin (1, 1), which steps 2 and 3 make (4, 9). The turn
  // comes before the steps: 90 degrees make (2, 3) into (-3, 2), hence (-6, 6). With direction 0
  // the first generation only negates y, giving (-6, -6), while a model also turns the other way,
  // giving (6, 6).
  for (const Case& c :
       {Case{{{1, 1}, 0, 1}, {4, 9}, {4, 9}}, Case{{{1, 1}, 0, 0}, {4, -9}, {4, -9}},
        Case{{{1, 1}, 90, 1}, {-6, 6}, {-6, 6}}, Case{{{1, 1}, 90, 0}, {-6, -6}, {6, 6}}}) {
    const TestImage image(OVRA_IMAGE_U8, 20, 10);
    ASSERT_TRUE(ovraSetSimpleCalibration(image, 0, 0, &kSteps, nullptr));
    ASSERT_TRUE(ovraSetCoordinateSystem(image, &c.system));
    EXPECT_THAT(RealAt(image, {3, 4}), NearPoint(c.first));
    EXPECT_THAT(ToFloat(PixelOf(image, c.first)), NearPoint({3, 4}));
    // Turned axes have no plain steps, so the header falls back to 1.
    EXPECT_EQ(image->yStep, c.system.angle == 0 ? 3 : 1);

    ASSERT_TRUE(ovraSetSimpleCalibration2(image, &kSteps));
    // The image now has a model, which the first generation's setter does not accept.
    EXPECT_EQ(Outcome(ovraSetCoordinateSystem(image, nullptr)), kNotCalibrated);
    ASSERT_TRUE(ovraCalibrationSetAxisInfo(image, &c.system));
    EXPECT_THAT(RealAt(image, {3, 4}), NearPoint(c.model));
    // Setting the steps again must not lose the axes placed in between.
    ASSERT_TRUE(ovraSetSimpleCalibration2(image, &kSteps));
    EXPECT_THAT(RealAt(image, {3, 4}), NearPoint(c.model)) << "the order of the calls";
    EXPECT_EQ(InfoOf(image)->system.angle, c.system.angle);
    EXPECT_EQ(image->unit, 5u);
  }
}

TEST(SimpleCalibration, StepsBehindALensMultiplyTheTargetsUnits) {
  const TargetScene scene = {.barrel = 0.05};
  for (const bool mirrored : {false, true}) {
    const TestImage image = InMillimetres(mirrored);
    EXPECT_THAT(RealAt(image, scene.ToPixel({40, 30})),
                NearPoint({1016, mirrored ? -762.0 : 762}, 0.5f));
    // The steps multiply the target's units here, so they must not appear in the header as the
    // size of a pixel.
    EXPECT_EQ(image->xStep, 1) << "which the steps are not those of a pixel";
    const auto meanError = [&] {
      return CallerResult<ModelCalibrationReport>(ovraCalibrationGetCalibrationInfo(image, 1))
          ->statistics.mean;
    };
    // Taken before the steps change, because the lambda reads whatever calibration the image has
    // at the time.
    const double inMillimetres = meanError();
    const CalibrationGrid inches = {1, 1, 0};
    ASSERT_TRUE(ovraSetSimpleCalibration2(image, &inches));
    EXPECT_NEAR(inMillimetres / meanError(), 25.4, 0.001);
  }
}

TEST(SimpleCalibration, ARefusedCallChangesNothing) {
  const TestImage image(OVRA_IMAGE_U8, 20, 10);
  EXPECT_EQ(Outcome(ovraCalibrationCompactInformation(image)), kNotCalibrated);
  ASSERT_TRUE(ovraSetSimpleCalibration(image, 0, 0, &kSteps, nullptr));
  const auto set = [&](uint32_t scaling, CalibrationGrid grid, CoordinateSystem system = {}) {
    return Outcome(ovraSetSimpleCalibration(image, scaling, 0, &grid, &system));
  };
  // Scaling method and unit are both wrong, and the scaling method is checked first; the next line
  // leaves the unit as the only fault.
  EXPECT_EQ(set(2, {1, 1, 13}), kCalibrationBadScalingMethod);
  EXPECT_EQ(set(0, {1, 1, 13}), kCalibrationBadUnit);
  EXPECT_EQ(set(0, {1, 1, 0}, {{0, 0}, 0, 2}), kBadAxisDirection);
  EXPECT_EQ(set(0, {1, 1, 0}, {{NAN, 0}, 0, 1}), kCalibrationCoordinateNotFinite);
  // The bad step is the y step, beside a good x step of 1. 9.9e-11 lies just below the limit of
  // 1e-10.
  for (const float step : {9.9e-11f, NAN, INFINITY})
    EXPECT_EQ(set(0, {1, step, 0}), kCalibrationBadGridStep);
  // Pixel (1, 1) still gives the steps 2 and 3 of the one accepted call, after all the refusals.
  EXPECT_THAT(RealAt(image, {1, 1}), NearPoint({2, 3}));
  // As a float, 1e-10 is slightly above the double 1e-10, so it passes the limit.
  EXPECT_EQ(set(0, {1e-10f, 1e-10f, 0}), kSuccess);
  // The first generation accepts an image without pixels, which ovraSetSimpleCalibration2 would
  // refuse.
  for (const int side : {0, 1})
    EXPECT_TRUE(
        ovraSetSimpleCalibration(TestImage(OVRA_IMAGE_U8, side, side), 1, 1, &kSteps, nullptr));
}

TEST(CalibrationAxes, ThreeWaysToPlaceThemAgree) {
  const PointDouble pixels[] = {{100, 80}, {200, 60}, {120, 170}};
  const TestImage oblong(OVRA_IMAGE_U8, 320, 240);
  ASSERT_TRUE(ovraSetSimpleCalibration2(oblong, &kSteps));
  // The report's direction is 1 for the target as it is and 0 for the mirrored one.
  for (const bool mirrored : {false, true})
    EXPECT_EQ(InfoOf(Perspective(mirrored))->system.axisOrientation, !mirrored);
  for (const TestImage& calibrated :
       {Perspective(), Perspective(true), oblong, InMillimetres(false), InMillimetres(true)}) {
    for (const uint32_t direction : {0, 1}) {
      // Three copies, so that each way of placing the axes starts from the same calibration.
      const TestImage image = calibrated, byPoints = calibrated, byAngle = calibrated;
      HostError error;
      const GW_AxisByPixels axis = {ToFloat(pixels[0]), ToFloat(pixels[1]), direction};
      GW_CalibrationSetAxisInfoByPixelPoint(image.ref(), &axis, &error);
      ASSERT_EQ(error.Take(), kSuccess);
      PointDouble real[3];
      // Measured after the axes were placed by pixels; these points then serve as references for
      // the second way, and its reported system as input for the third.
      for (int i = 0; i < 3; ++i) real[i] = RealWorldOf(image, pixels[i]);
      EXPECT_THAT(ToFloat(real[0]), NearPoint({0, 0}));
      // The second point has to lie on the positive x axis, so its x equals its distance from the
      // origin.
      EXPECT_THAT(ToFloat(real[1]), NearPoint({PointLength(real[1]), 0}));
      // The third pixel, (120, 170), lies below the line through the first two, on the side where
      // y is positive for direction 1.
      EXPECT_EQ(real[2].y > 0, direction == 1);

      ASSERT_TRUE(ovraCalibrationSetAxisInfoByReferencePoints(byPoints, pixels, 3, real, 3));
      // The system is inside a temporary report that lives until the end of the full expression,
      // so the pointer holds for the length of the call.
      ASSERT_TRUE(ovraCalibrationSetAxisInfo(byAngle, &InfoOf(byPoints)->system));
      for (const TestImage* other : {&byPoints, &byAngle})
        EXPECT_THAT(RealAt(*other, pixels[2]), NearPoint(real[2], 1e-4f));
    }
  }
  // Real-world points on one line cannot tell the direction of the y axis. In the second set two
  // points coincide, which leaves only two distinct ones.
  const PointDouble onLines[][3] = {{{100, 80}, {50, 80}, {200, 80}}, {{9, 8}, {9, 8}, {50, 90}}};
  for (const auto& real : onLines) {
    EXPECT_EQ(
        Outcome(ovraCalibrationSetAxisInfoByReferencePoints(Perspective(), pixels, 3, real, 3)),
        kCalibrationTooFewPoints);
  }
}

TEST(CopiedCalibration, APartConvertsAsItsSourceAndKeepsItsPlace) {
  const TestImage image = Perspective(), part, inner;
  ASSERT_EQ(ExtractImageWithOverlays2(image, part, {50, 40, 250, 200}, 1, 1, true), kSuccess);
  // The rectangle starts at -5 but the part starts at column 0, so `inner` begins at (50, 50) of
  // the first image, and its pixel (10, 20) is (60, 70) there.
  ASSERT_EQ(ExtractImageWithOverlays2(part, inner, {-5, 10, 100, 100}, 1, 1, true), kSuccess);
  const PointDouble real = RealWorldOf(image, {60, 70});
  EXPECT_EQ(RealWorldOf(inner, {10, 20}).x, real.x);
  EXPECT_THAT(ToFloat(PixelOf(inner, real)), NearPoint({10, 20}));
  const TestImage next(OVRA_IMAGE_U8, inner->width, inner->height);
  // (-1, -1) keeps the offset of `inner`, which is allowed because `next` was made with the same
  // size.
  ASSERT_TRUE(ovraCopyCalibrationInfo2(next, inner, {-1, -1}));
  EXPECT_EQ(RealWorldOf(next, {10, 20}).x, real.x) << "the same part of the next picture";

  const CorrectionLearnSetup setup = {0, OVRA_REGION_USER, 0};
  ASSERT_TRUE(ovraCalibrationCorrectionLearnSetup(inner, &setup,
                                                  RegionOf({{OVRA_CONTOUR_RECT, {5, 5, 40, 40}}})));
  ASSERT_TRUE(ovraCalibrationCompactInformation(inner));
  EXPECT_EQ(RealWorldOf(inner, {10, 20}).x, real.x);
  // The region was given in the pixels of `inner` and must be read in them too. Its left edge at 5
  // belongs to it, its right edge at 40 does not.
  EXPECT_TRUE(ImageCalibrationView(inner).IsPointInCalibratedRegion({5, 5}));
  EXPECT_FALSE(ImageCalibrationView(inner).IsPointInCalibratedRegion({40, 5}));
  const CoordinateSystem system = {{10, 20}, 0, 1};
  ASSERT_TRUE(ovraCalibrationSetAxisInfo(inner, &system));
  EXPECT_THAT(RealAt(inner, {10, 20}), NearPoint({0, 0}));
  // Reported in the pixels of `inner`, although the data counts the origin as (60, 70).
  EXPECT_THAT(InfoOf(inner)->system.origin, NearPoint({10, 20}));
  EXPECT_EQ(InfoOf(inner)->userRegion->bounds.left, 5);
  EXPECT_EQ(RealWorldOf(image, {60, 70}).x, real.x) << "those who shared it keep theirs";
  // The model was compacted above, so it can take new axes but no new steps.
  EXPECT_EQ(Outcome(ovraSetSimpleCalibration2(inner, &kSteps)), kCalibrationNoLearningData);
}

TEST(CopiedCalibration, ReplacesEitherGeneration) {
  const TestImage model = Perspective(), other(OVRA_IMAGE_U8, 8, 8);
  HostError error;
  int32_t version = -1;
  const Point_struct offset = {7, 0};
  // The destination comes first: this copies from `other`, which has no calibration yet, and must
  // leave the model alone, as later lines use it.
  EXPECT_EQ(Outcome(ovraCopyCalibrationInfo(model, other)), kNotCalibrated);
  ASSERT_TRUE(ovraSetSimpleCalibration(other, 0, 0, &kSteps, nullptr));
  // (-1, -1) demands equal sizes, and these are 320 by 240 and 8 by 8.
  EXPECT_EQ(Outcome(ovraCopyCalibrationInfo2(other, model, {-1, -1})), kSizesDiffer);
  // This call knows only the first generation and finds none in a source that has a model; the
  // call ending in 3 then copies it.
  GW_SetCalibrationInfo2(model.ref(), other.ref(), &offset, &error);
  EXPECT_EQ(error.Take(), kNotCalibrated);
  GW_SetCalibrationInfo3(model.ref(), other.ref(), &offset, &error);
  Priv_GetCalibrationVersion(other.ref(), &version, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(version, 1);
  // With offset (7, 0), the first pixel of `other` stands for pixel (7, 0) of the model's image.
  EXPECT_EQ(RealWorldOf(other, {0, 0}).y, RealWorldOf(model, {7, 0}).y);
}

TEST(CopiedCalibration, ADefectMapLiesWhereItsMatchDoes) {
  const TestImage simple(OVRA_IMAGE_U8, 100, 100), corrected, map(OVRA_IMAGE_FLOAT, 11, 6);
  const TestImage oblong(OVRA_IMAGE_U8, 100, 100), oblongModel(OVRA_IMAGE_U8, 100, 100);
  const CalibrationGrid steps = {0.5, 0.5, 0}, unequalSteps = {0.5, 0.6, 0};
  const CoordinateSystem system = {{20, 30}, 25, 0};
  ASSERT_TRUE(ovraSetSimpleCalibration(simple, 0, 0, &steps, &system));
  ASSERT_TRUE(ovraCorrectCalibratedImage(corrected, simple, {0}, 0, nullptr));
  ASSERT_TRUE(ovraSetSimpleCalibration(oblong, 0, 0, &unequalSteps, &system));
  ASSERT_TRUE(ovraSetSimpleCalibration2(oblongModel, &unequalSteps));
  // The match is a turned rectangle of the map's own size: (8, 6) is 10 long, (-3, 4) is 5 long,
  // and they are perpendicular. The corners are pixels of the 11 by 6 map, counted from 0.
  const PointTriple match = {{{50, 50}, {58, 56}, {55, 60}}},
                    corners = {{{0, 0}, {10, 0}, {10, 5}}};
  for (const TestImage* image : {&simple, &corrected, &oblong, &oblongModel}) {
    ASSERT_EQ(CalibrateDefectMap(*image, match, map, corners), kSuccess);
    EXPECT_THAT(RealAt(map, corners[2]), NearPoint(RealWorldOf(*image, match[2])));
  }

  const TestImage tilted = Perspective();
  // Unturned and of the map's size, so the map lies in the image like a part cut out at (250,
  // 180).
  const PointTriple unturned = {{{250, 180}, {260, 180}, {260, 185}}};
  ASSERT_EQ(CalibrateDefectMap(tilted, unturned, map, corners), kSuccess);
  EXPECT_THAT(RealAt(map, corners[2]), NearPoint(RealWorldOf(tilted, unturned[2])));
}

TEST(PointConversion, FlagsWhatLiesOutsideOrIsNoNumber) {
  const TestImage image = Perspective();
  // The image is 320 wide: 319.5 is still inside, while 320 and -0.001 are outside.
  std::vector<PointFloat> pixels = {{319.5, 0}, {320, 0}, {-0.001f, 5}, {NAN, 7}};
  // Fills up from index 4 with an ordinary point, so the fifth flag and the last of the 1200
  // results can be checked too.
  pixels.resize(1200, {100, 100});
  const CallerResult<PointConversionReport> real(
      ovraTransformPixelToRealWorld(image, pixels.data(), 1200));
  ASSERT_TRUE(real);
  EXPECT_THAT(std::vector(real->valid, real->valid + 5), testing::ElementsAre(1, 0, 0, 0, 1));
  EXPECT_EQ(real->points[3].y, 7);
  EXPECT_EQ(real->points[1199], RealAt(image, {100, 100}));

  HostError error;
  // The second point comes from pixel (320, 0), which was flagged; it was converted all the same
  // and must lead back to its pixel.
  HostArray<PointFloat> none, list({real->points[4], real->points[1]}), results;
  HostArray<int32_t> flags;
  PointFloat one = {};
  int32_t valid = 0;
  GW_ConvertRealWorldToPixel(image.ref(), nullptr, list, &one, results, &valid, flags, &error);
  EXPECT_THAT(results.elements(),
              testing::ElementsAre(NearPoint({100, 100}, 1e-3f), NearPoint({320, 0}, 1e-3f)));
  // The other way of calling: one point and an empty list, which must give one result and no
  // flags.
  GW_ConvertPixelToRealWorld(image.ref(), &pixels[4], none, &one, results, &valid, flags, &error);
  EXPECT_TRUE(one == real->points[4] && valid && flags.elements().empty());
  PointDouble point = {100, 100}, corrected;
  Priv_PixelPointToCorrectedPixel(image.ref(), &point, &corrected, &error);
  Priv_CorrectedPixelToPixelPoint(image.ref(), &corrected, &point, &error);
  EXPECT_THAT(ToFloat(point), NearPoint({100, 100}));
  EXPECT_EQ(error.Take(), kSuccess);
  // A missing calibration is reported even when there are no points to convert.
  EXPECT_EQ(Outcome(ovraTransformPixelToRealWorld(TestImage(), pixels.data(), 0)), kNotCalibrated);
}

}  // namespace
