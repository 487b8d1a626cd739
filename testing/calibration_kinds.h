// Small images with every kind of calibration.
#pragma once

#include "platform/services/attachments/extra_info.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/regions.h"

// The dots span about 4 x 12 = 48 by 3 x 12 = 36 pixels, which leaves a margin in the 80 x 60
// picture even when the target is tilted.
inline constexpr TargetScene kSmallTarget = {
    .columns = 5, .rows = 4, .pitch = 12, .width = 80, .height = 60, .barrel = 0.04};

// Learns a lens from three views of the target, one after the other. Each call reads and writes
// the same image, so the model in it builds on the views before. `learn` is either of the two
// camera model functions.
TestImage SmallTargetWithLens(int form, auto learn) {
  TestImage image = kSmallTarget.Picture();
  const DistortionOptions options = {form, /*radial=*/1, /*tangential=*/1};
  for (const double tilt : {-0.5, 0.1, 0.5}) {
    TargetScene scene = kSmallTarget;
    scene.tiltX = tilt;
    // Gives tiltY -0.35, 0.37 and -0.35, so the three views differ in direction; parallel views
    // would add nothing about the camera.
    scene.tiltY = 0.4 - 3 * tilt * tilt;
    // The temporary SceneView owns the points and lives until the call has returned.
    const CallerResult<CameraParameters_struct> camera(
        learn(image, image, SceneView(scene).points(), &options, 1));
    // The optical centre is expected to stay fixed for the first two views and to be estimated
    // from the third on.
    EXPECT_EQ(camera->centreFixed, tilt != 0.5);
  }
  return image;
}

// Every kind of both generations.
inline std::vector<TestImage> AllCalibrationKinds() {
  const CalibrationGrid grid = {10, 10, 3};
  const CoordinateSystem system = {{30, 20}, 15, 0};
  const AutoROI roi =
      RegionOf({{OVRA_CONTOUR_RECT, {1, 1, 79, 59}}, {OVRA_CONTOUR_OVAL, {1, 1, 5, 5}, true}});
  // Images 0 to 5 get their calibrations in place below. The positions matter, as the last loop
  // picks its sources by index.
  std::vector<TestImage> images(6, kSmallTarget.Picture());
  const CalibrationLearnOptions perspective = {.mode = 0,
                                               .scalingMethod = OVRA_SCALE_PRESERVE_AREA,
                                               .correctionRegion = OVRA_REGION_USER,
                                               .learnErrorMap = 1,
                                               .learnTable = 1},
                                microplanes = {.mode = 1,
                                               .scalingMethod = OVRA_SCALE_TO_FIT,
                                               .correctionRegion = OVRA_REGION_BOTH,
                                               .learnErrorMap = 0,
                                               .learnTable = 0};
  const CorrectionLearnSetup setup = {OVRA_SCALE_PRESERVE_AREA, OVRA_REGION_EITHER,
                                      /*learnTable=*/1};
  // Must outlive the calls below, which get pointers into it.
  SceneView view(kSmallTarget);
  EXPECT_TRUE(
      ovraLearnCalibrationGrid(images[0], roi, &perspective, &grid, &system, nullptr, nullptr));
  EXPECT_TRUE(
      ovraLearnCalibrationGrid(images[1], roi, &microplanes, &grid, &system, nullptr, nullptr));
  EXPECT_TRUE(ovraSetSimpleCalibration(images[2], 0, 0, &grid, &system));
  EXPECT_TRUE(ovraSetSimpleCalibration2(images[3], &grid));
  EXPECT_TRUE(ovraLearnPerspectiveCalibration(images[4], images[4], view.points()));
  // Adds to the calibration that image 4 has just learnt, so it has to come second.
  EXPECT_TRUE(ovraCalibrationCorrectionLearnSetup(images[4], &setup, roi));
  EXPECT_TRUE(ovraLearnMicroPlaneCalibration(images[5], images[5], view.points()));
  // Adds images 6 to 13: for each form and function the learnt image, then a copy without the
  // camera intrinsics, with an axis system and compacted.
  for (const int form : {0, 1}) {
    for (const auto learn : {ovraLearnCameraModel, ovraLearnCameraModel2}) {
      images.push_back(SmallTargetWithLens(form, learn));
      images.push_back(images.back());
      EXPECT_EQ(RemoveLumenoInfo2(images.back(), kInfoCameraIntrinsics), kSuccess);
      EXPECT_TRUE(ovraCalibrationSetAxisInfo(images.back(), &system));
      EXPECT_TRUE(ovraCalibrationCompactInformation(images.back()));
    }
  }
  // From a perspective grid (0) and a lens model (6), adds a corrected image and a 9 x 9 image
  // with a copied calibration, which makes 18 images in all.
  for (const int source : {0, 6}) {
    EXPECT_TRUE(ovraCorrectCalibratedImage(images.emplace_back(), images[source], {0}, 0, nullptr));
    EXPECT_TRUE(
        ovraCopyCalibrationInfo2(images.emplace_back(OVRA_IMAGE_U8, 9, 9), images[source], {5, 7}));
  }
  return images;
}
