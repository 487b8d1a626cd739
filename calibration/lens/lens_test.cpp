/*
 * These tests learn lenses and cameras from synthetic views of a flat target and compare the
 * result with the scene that produced them. Most go through `LearnViews`, which hands over five
 * tilted views and asks for the learning with the last. The results are then read from the image
 * through the C calls, the host calls or the model data itself. Later tests cover the poses kept
 * with the views, rotation vectors, and an error map that two threads request at once.
 */
#include <thread>

#include "calibration/lens/pose.h"
#include "calibration/queries.h"
#include "calibration/views.h"
#include "gw/calibration_learning.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/point_checks.h"

using namespace Calibration;

namespace {

// The barrel is a share at 200 pixels from the centre: 0.05 there means a coefficient of -0.05 /
// 200² = -1.25e-6 per square pixel.
constexpr TargetScene kLens = {.barrel = 0.05};

TestImage NewImage() { return TestImage(OVRA_IMAGE_U8, 320, 240); }

// Five views, the last of which is `scene`; one point of the second is five pixels off.
void LearnViews(GRImage_struct* image, const TargetScene& scene, auto learn, int form = 0) {
  // Form 0 is the polynomial lens and 1 the rational one. For the polynomial, the ones ask for
  // three radial terms and the tangential pair; zeros would leave k1 alone.
  const DistortionOptions options = {form, 1, 1};
  // In radians. From -0.4 to 0.5 about one axis is some 52 degrees, well over the 20 that views
  // must differ by before the optical centre is estimated.
  const PointDouble tilts[] = {
      {0.5, 0}, {-0.4, 0.3}, {0, -0.5}, {-0.3, -0.4}, {scene.tiltX, scene.tiltY}};
  for (int i = 0; i < 5; ++i) {
    TargetScene turned = scene;
    turned.tiltX = tilts[i].x;
    turned.tiltY = tilts[i].y;
    SceneView view(turned, 0.03, i);
    // Five pixels is beyond the inlier threshold of 3 used for the first mappings, so this point
    // should not pull the lens. The scene must give at least 21 points.
    view.pixels[20].x += i == 1 ? 5 : 0;
    // The last argument asks for the learning, so the first four calls just collect their views.
    const CallerResult<CameraParameters_struct> camera(
        learn(image, image, view.points(), &options, i == 4));
    // A failed ASSERT leaves this helper but not the test that called it, which goes on with an
    // image that has no finished model.
    ASSERT_EQ(Outcome(bool(camera)), kSuccess);
  }
}

TEST(LensLearning, FindsTheCameraInAnyUnit) {
  // The size of a step scales the target and its distance alike, so the focal length and centre,
  // being in pixels, must come out the same for all three.
  for (const double step : {25.0, 1.0, 0.025}) {
    TargetScene scene = kLens;
    scene.step = step;
    // From the middle of the image, (160, 120), this puts the optical centre at (174, 111).
    scene.offCentre = {14, -9};
    const TestImage image = NewImage();
    LearnViews(image, scene, ovraLearnCameraModel2);
    const CallerResult<CameraReport> report(ovraCalibrationGetCameraParameters(image));
    EXPECT_FALSE(report->camera.centreFixed);
    EXPECT_NEAR(report->camera.focalLengthX, 384, 1);
    EXPECT_NEAR(report->camera.opticalCentreX, 174, 1.5);
    EXPECT_NEAR(report->camera.opticalCentreY, 111, 1.5);
    // Here the radial term applies to offsets divided by the focal length, so the barrel is
    // rescaled from 200 pixels to 384: -0.05 * 3.6864 = -0.184.
    EXPECT_NEAR(report->radial[0], -0.05 * 384 * 384 / (200 * 200), 0.01);
    EXPECT_LT(scene.Miss(image), 0.03) << step;
  }
}

// Turned in its own plane, it shows the camera nothing new.
TEST(LensLearning, ATargetThatIsTurnedOnATableGivesNoCamera) {
  for (const double slant : {0.0, 0.35}) {
    for (uint32_t trial = 0; trial < 12; ++trial) {
      const TestImage image = NewImage();
      TargetScene scene = {.pitch = 20, .tiltX = slant, .tiltY = 0, .barrel = 0.05};
      CallerResult<CameraParameters_struct> camera;
      for (const uint32_t view : {0, 1, 2}) {
        // The turns reach 1.6 radians, about 92 degrees, which passes the limit of 20 on the
        // spread of angles. The planes stay parallel, though, so the limit of 8 degrees between
        // planes must keep the centre fixed.
        scene.turn = 0.8 * view;
        // Replaces the result of the view before, so that after the loop `camera` holds what the
        // learning call returned.
        camera.reset(ovraLearnCameraModel2(
            image, image, SceneView(scene, 0.05, 3 * trial + view).points(), nullptr, view == 2));
        ASSERT_EQ(Outcome(bool(camera)), kSuccess);
      }
      EXPECT_TRUE(camera->centreFixed);
      // `scene` still has the turn of the last view, and the mapping must fit that one even though
      // no camera was found.
      EXPECT_LT(scene.Miss(image), 0.1) << "slant " << slant << ", trial " << trial;
    }
  }
}

// Such a lens fits about any centre.
TEST(LensLearning, FindsTheCentreOfALensThatDistortsNothing) {
  const TestImage image = NewImage();
  // This call gives a lens in pixel units. As such a lens moves pixels by less than 4 % of their
  // distance from the centre, `ShowsItsCentre` is false and the centre is taken from the second
  // camera estimate, which rests on the tilts.
  LearnViews(image, {.offCentre = {14, -9}}, ovraLearnCameraModel);
  const CallerResult<CameraReport> report(ovraCalibrationGetCameraParameters(image));
  EXPECT_THAT(PointFloat(report->camera.opticalCentreX, report->camera.opticalCentreY),
              NearPoint({174, 111}, 1));
}

TEST(LensLearning, EachFormFromOneViewOrMany) {
  for (const int form : {0, 1}) {
    const TargetScene scene = {.barrel = 0.05, .rational = form == 1};
    const DistortionOptions options = {form, 1, 1};
    for (const auto learn : {ovraLearnDistortionModel, ovraLearnDistortionModel2}) {
      const TestImage image = NewImage();
      ASSERT_TRUE(learn(image, image, SceneView(scene, 0.03).points(), &options, 1));
      EXPECT_LT(scene.Miss(image), 0.03) << form;
      if (form == 1) {
        // The rational lens is in pixel units as well, so k times 200² gives back the barrel.
        EXPECT_NEAR(GetModelCalibrationData(image)->mapping.lens.k * 200 * 200, -0.05, 0.001);
      }
    }
    // A new image, so that the five views are not added to those learnt above.
    const TestImage image = NewImage();
    LearnViews(image, scene, ovraLearnCameraModel, form);
    EXPECT_LT(scene.Miss(image), 0.05) << form;
    EXPECT_TRUE(GetDistortionParameters(*GetModelCalibrationData(image)).pixelUnits);
  }
}

TEST(LensLearning, ATargetThatFacesTheCameraWillDo) {
  // Seen head on, the mapping has h[6] = h[7] = 0, and the right angles of the target say nothing
  // about the focal length. The test therefore checks where pixels land, not the camera.
  const TargetScene scene = {.tiltX = 0, .tiltY = 0, .turn = 0, .barrel = 0.05};
  for (const auto learn : {ovraLearnDistortionModel, ovraLearnDistortionModel2}) {
    const TestImage image = NewImage();
    ASSERT_TRUE(learn(image, image, SceneView(scene).points(), nullptr, 1));
    EXPECT_LT(scene.Miss(image), 0.01);
  }
}

TEST(LensLearning, CollectsUncalibratedAndLosesNothingByAFailure) {
  const TestImage image = NewImage();
  // One row of points lies on a line and spans no plane; a width of 319 does not match the image's
  // 320.
  SceneView view(kLens), line({.rows = 1}), small({.width = 319});
  ASSERT_TRUE(ovraLearnMicroPlaneCalibration(image, image, view.points()));
  // Collecting without learning leaves the image uncalibrated, although it had a calibration from
  // the line before.
  ASSERT_TRUE(ovraLearnDistortionModel2(image, image, view.points(), nullptr, 0));
  EXPECT_FALSE(ImageCalibrationView(image).IsCalibrated());
  const auto learn = [&](SceneView& points, DistortionOptions options = {0, 1, 1}) {
    return Outcome(ovraLearnDistortionModel2(image, image, points.points(), &options, 1));
  };
  EXPECT_EQ(learn(line), kCalibrationTooFewPoints);
  EXPECT_EQ(learn(small), kSizesDiffer);
  EXPECT_EQ(learn(view, {2, 1, 1}), kCalibrationBadDistortionModel);
  ASSERT_EQ(learn(view), kSuccess);
  // The three calls that succeeded added a view apiece; the three refused ones added none.
  EXPECT_EQ(GetModelCalibrationData(image)->views.size(), 3u);
  EXPECT_LT(kLens.Miss(image), 0.01);

  // The barrel must be that of `kLens`, because the perspective learnt next keeps the lens and
  // replaces the plane.
  const TargetScene moved = {.tiltX = -0.2, .barrel = 0.05};
  ASSERT_TRUE(ovraLearnPerspectiveCalibration(image, image, SceneView(moved).points()));
  EXPECT_LT(moved.Miss(image), 0.02) << "a new plane through the same lens";
}

TEST(LensLearning, OverASimpleModelTheStepsStay) {
  const TestImage image = NewImage();
  const CalibrationGrid steps = {0.5, 0.5, 2};
  const CoordinateSystem system = {{20, 20}, 0, 1};
  ASSERT_TRUE(ovraSetSimpleCalibration2(image, &steps));
  ASSERT_TRUE(ovraCalibrationSetAxisInfo(image, &system));
  LearnViews(image, kLens, ovraLearnCameraModel2);
  EXPECT_THAT(ToFloat(RealWorldOf(image, {20, 20})), NearPoint({0, 0}));
  // 20 pixels at 0.5 units each make 10. The two pixels lie 10 from the centre, where the barrel
  // is a mere 0.05 * (10 / 200)² = 0.0125 %.
  EXPECT_THAT(ToFloat(RealWorldOf(image, {170, 120}) - RealWorldOf(image, {150, 120})),
              NearPoint({10, 0}, 0.02f));
  EXPECT_EQ(image->unit, 2u);
  EXPECT_GT(GetCalibrationInfoImpl(image, true).statistics.mean, 0);
}

TEST(LensLearning, InTheEnvironment) {
  const TestImage image = NewImage();
  const SceneView view(kLens);
  const HostArray<PointDouble> pixels(view.pixels), real(view.real);
  const GW_CalibrationPoints points = {pixels, real, 3, 320, 240};
  const DistortionOptions options = {0, 0, 0};
  CameraParameters_struct learnt = {}, kept = {};
  HostError error;
  GW_LearnCameraModel(image.ref(), image.ref(), &points, &options, 1, &learnt, &error);
  HostArray<float> radial;
  HostArray2D<double> matrix;
  // Starts with values that this fit does not give, so `p1 == 0` below shows that the field was
  // written.
  GW_LensCoefficients lens = {-1, radial, 1, 1, 1};
  GW_CalibrationGetCameraParamters(image.ref(), matrix, &lens, &kept, &error);
  HostArray2D<float> errorMap;
  GW_ExtendedCoordinateSystem system = {};
  ModelLearnInfo info = {};
  GW_CalibrationGetCalibrationInfo3(image.ref(), 1, nullptr, nullptr, &system, &info, nullptr,
                                    errorMap, nullptr, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  // One view cannot tell the optical centre, as the closed form needs three.
  EXPECT_TRUE(learnt.centreFixed && kept.opticalCentreX == learnt.opticalCentreX);
  // With options of zero the array holds k1 alone, in pixel units: -0.05 / 200².
  EXPECT_THAT(radial.elements(), testing::ElementsAre(testing::FloatNear(-1.25e-6f, 1e-8f)));
  EXPECT_TRUE(matrix.rows() == 3 && errorMap.rows() == 240 && errorMap.columns() == 320);
  EXPECT_TRUE(info.kind == OVRA_CALIBRATION_PERSPECTIVE && info.distortionForm == 0 &&
              lens.p1 == 0);
  EXPECT_THAT(system.origin, NearPoint(view.pixels[0], 0.01f));
  EXPECT_NEAR(RealWorldOf(image, ToDouble(system.onXAxis)).y, 0, 1e-3);
}

TEST(ModelViews, AreReadBackWithTheirPoses) {
  const TestImage image = NewImage(), thumbnail(OVRA_IMAGE_FLOAT);
  LearnViews(image, kLens, ovraLearnCameraModel2);
  HostArray<PointDouble> pixels, real, projected, modelled;
  GW_CalibrationPoints points = {pixels, real, 0, 0, 0};
  // Five views have the indices 0 to 4, so 5 is the first one out of range.
  const int32_t first = 0, beyond = 5;
  double angles[3] = {};
  HostError error;
  GW_PrivCalibrationGetImageSampleInfoUsingRT(image.ref(), &first, HostArray<int32_t>{1, 1, 1},
                                              &points, projected, modelled, angles, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_THAT(ToFloat(modelled.elements()[0]), NearPoint(pixels.elements()[0], 0.15f));
  // The first view is tilted by 0.5 radians, which is 28.65 degrees.
  EXPECT_NEAR(angles[0], 28.6, 0.3);
  GW_PrivCalibrationGetImageSampleInfo(image.ref(), &first, HostArray<int32_t>{1, 1, 0}, &points,
                                       projected, modelled, angles, &error);
  EXPECT_THAT(ToFloat(modelled.elements()[0]), NearPoint(projected.elements()[0], 0.15f));
  GW_PrivCalibrationGetImageSampleInfo(image.ref(), &beyond, HostArray<int32_t>{1, 1, 0}, &points,
                                       projected, modelled, angles, &error);
  EXPECT_EQ(error.Take(), kIndexOutOfRange);

  ASSERT_TRUE(ovraCalibrationGetThumbnailImage(image, thumbnail, 0, 4));
  // The thumbnail is a fifth of 320 by 240, and its float destination has become U8.
  EXPECT_TRUE(SamePixels(thumbnail, TestImage(OVRA_IMAGE_U8, 64, 48)));
  EXPECT_EQ(Outcome(ovraCalibrationGetThumbnailImage(image, thumbnail, 0, 5)),
            kCalibrationNoThumbnail);
  EXPECT_EQ(Outcome(ovraCalibrationGetThumbnailImage(image, thumbnail, 2, 0)),
            kCalibrationTypeNotAvailable);
}

TEST(ModelViews, AreCentredOnlyOnAnOriginThatTheCallerChose) {
  const TestImage image = NewImage();
  LearnViews(image, {.turn = 0.4, .barrel = 0.05}, ovraLearnCameraModel2);
  const ImageCalibration learnt = GetModelCalibrationData(image);
  EXPECT_EQ(GetImageSamplePoseCentred(*learnt, 0).translation, learnt->views[0].pose.translation);

  ASSERT_TRUE(ovraLearnPerspectiveCalibration(image, image, SceneView({.pitch = 15}).points()));
  // Turns the axes by 90 degrees but leaves the origin on the target's own, which does not count
  // as choosing one: the pose must stay.
  const CoordinateSystem onlyTurned = {ToFloat(PixelOf(image, {0, 0})), 90, 1};
  ASSERT_TRUE(ovraCalibrationSetAxisInfo(image, &onlyTurned));
  EXPECT_EQ(GetImageSamplePoseCentred(*GetModelCalibrationData(image), 0).translation,
            learnt->views[0].pose.translation);

  const CoordinateSystem system = {ToFloat(learnt->views[0].pairs->pixels[19]), 0, 1};
  ASSERT_TRUE(ovraCalibrationSetAxisInfo(image, &system));
  const ImageCalibration moved = GetModelCalibrationData(image);
  // Point 19 lies at (10, 20) on the target. With the origin moved there, the first point goes
  // from (0, 0) to (-10, -20), and the centred pose must see (0, 0) where the old one saw (10,
  // 20).
  EXPECT_THAT(ToFloat(GetImageSamplePointsCentred(*moved, 0).pairs.real[0]), NearPoint({-10, -20}));
  EXPECT_THAT(ToFloat(SeenFromCamera(GetImageSamplePoseCentred(*moved, 0), {0, 0})),
              NearPoint(SeenFromCamera(learnt->views[0].pose, {10, 20})));
}

TEST(ModelViews, OneAddedAfterTheCameraHasAPose) {
  const TestImage image = NewImage();
  LearnViews(image, kLens, ovraLearnCameraModel2);
  ASSERT_TRUE(ovraLearnDistortionModel2(image, image, SceneView(kLens).points(), nullptr, 0));
  const ImageCalibration data = GetModelCalibrationData(image);
  // The sixth view came without a new learning, yet needs a pose. An offset from the centre over
  // the focal length is a direction at distance one; 0.02 of that is about 7.7 pixels.
  EXPECT_THAT(ToFloat(SeenFromCamera(GetImageSamplePose(*data, 5), {0, 0})),
              NearPoint((kLens.ToPixel({0, 0}) - kLens.centre()) / kLens.focalLength(), 0.02f));
}

TEST(Rotations, SurviveTheWayThroughAMatrix) {
  const double pi = std::numbers::pi;
  // The zero vector has no axis, and the last two are half turns: (0.6π)² + (0.8π)² = π².
  for (const Vector3& turn :
       {Vector3{0, 0, 0}, {0.3, -1, 2}, {0, 0.6 * pi, -0.8 * pi}, {pi, 0, 0}}) {
    const auto matrix = RotationVectorToMatrix(turn);
    // Matrices are compared, not vectors, since a half turn about an axis and about its opposite
    // are the same rotation.
    EXPECT_THAT(RotationVectorToMatrix(RotationMatrixToVector(matrix)),
                testing::Pointwise(testing::DoubleNear(1e-7), matrix));
  }
}

TEST(ErrorMapThreads, IsWorkedOutOnceForAllWhoShareTheModel) {
  const TestImage image = NewImage();
  ASSERT_TRUE(ovraLearnMicroPlaneCalibration(image, image, SceneView({.pitch = 20}, 0.1).points()));
  const TestImage copy = image;
  std::optional<CalibrationInfo> theirs;
  std::thread other([&] { theirs = GetCalibrationInfoImpl(copy, true); });
  const CalibrationInfo ours = GetCalibrationInfoImpl(image, true);
  // The other thread fills `theirs`, so it must be joined before that is read.
  other.join();
  EXPECT_EQ(ours.errorMap, theirs->errorMap);
  EXPECT_EQ(ours.errorMap->front(), -1);
  EXPECT_THAT(ours.statistics.mean,
              testing::AllOf(testing::Gt(0.01), testing::Lt(ours.statistics.maximum)));
}

}  // namespace
