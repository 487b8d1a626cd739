/*
 * Takes sessions from learning to measured distances through both sets of exported functions, on
 * images of a synthetic scene whose geometry is known. LearntSession makes a session from two
 * images that carry camera models, and the results are held against the scene's own figures or
 * against a second way to the same value. Further tests cover the file, damaged data, failed
 * learning and disposal. The pointer functions report through Outcome, the numbered ones through a
 * HostError that collects errors until Take is called.
 */
#include "ovra.h"
#include "stereo/session/handles.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/files.h"
#include "testing/regions.h"
#include "testing/stereo_scene.h"

using namespace Stereo;

namespace {

// Its middle is pixel (120, 90), which the tests probe.
const StereoScene kScene = {.width = 240, .height = 180};

TestImage Rectified(const StereoSession& session, const TestImage& picture) {
  TestImage result;
  // Rectifies as camera 1, the right one, and bilinearly, whatever picture is given.
  EXPECT_TRUE(ovraLumeno3DBincocularStereoGetRectifiedImage(picture, result, session.get(), 1, 1));
  return result;
}

// Runs eight sessions: two kinds of lens, rectified or unrectified geometry, with and without
// tables.
TEST(StereoSession, MeasuresAWallInEveryGeometry) {
  const TestImage disparity(OVRA_IMAGE_I16, 0, 0, 1), confidence(OVRA_IMAGE_I16);
  const StereoOptions o(32, -1.5);
  for (const auto learn : {ovraLearnCameraModel2, ovraLearnCameraModel}) {
    StereoScene scene = kScene;
    // A lens in pixels first takes tangential terms for a shift of its centre, and takes that back
    // only towards the middle of the image. With centres elsewhere T is millimetres off.
    if (learn == ovraLearnCameraModel) scene.offCentre = {-8, 5};
    const TestImage walls[] = {scene.Wall(0, 800), scene.Wall(1, 800)};
    const TestImage left = scene.Learnt(0, learn), right = scene.Learnt(1, learn);
    for (const uint32_t unrectified : {0, 1}) {
      // Indexed by the tables setting, so that both shares can be compared after the inner loop.
      double covered[2];
      for (const uint32_t tables : {0, 1}) {
        StereoCalibrationQuality quality;
        const StereoSession session =
            LearntSession(left, right, {tables, unrectified, 1}, &quality);
        // The baseline is about 80 mm long, so half a millimetre is some 0.6 percent of it.
        EXPECT_LT(std::sqrt(SquaredDistance(session->rig().T, scene.right.translation)), 0.5);
        EXPECT_GT(std::min(quality.reprojectionScore, quality.epipolarScore), 0.9);
        ASSERT_TRUE(ovraLumeno3DBinocularStereoCorrespondenceUsingBM2(
            walls[0], walls[1], disparity, confidence, session.get(), 0, &o.prefilter, &o.blocks,
            &o.filter, 0));
        const WallFigures wall(session.get(), scene, disparity, -1.5, 800);
        // Stores the share for the comparison below as well as checking it.
        EXPECT_GT(covered[tables] = wall.covered, 0.65);
        // The error is relative: 0.005 of 800 mm is 4 mm.
        EXPECT_LT(wall.medianError, 0.005);
        EXPECT_GT(confidence.at<PixelI16>(120, 90), 100);
      }
      // Tables are only a faster way to the same positions, so they may change the covered share
      // by no more than 0.3 percentage points.
      EXPECT_NEAR(covered[0], covered[1], 0.003);
    }
  }
}

TEST(StereoSession, MeasuresAWallSemiGlobally) {
  const StereoSession session = LearntSession(kScene.Learnt(0), kScene.Learnt(1), {1, 1, 1});
  // Already has the size of the scene, so the matcher can write into the pixels that are there.
  const TestImage disparity(OVRA_IMAGE_FLOAT, kScene.width, kScene.height, 1);
  const void* const pixels = disparity->pixels;
  const StereoOptions o(32);
  ASSERT_TRUE(ovraLumeno3DBinocularStereoCorrespondenceUsingSGBM2(
      kScene.Wall(0, 800), kScene.Wall(1, 800), disparity, nullptr, session.get(), 0, 31,
      &o.semiGlobal, &o.filter, 0));
  EXPECT_EQ(disparity->pixels, pixels) << "a caller may have kept their address";
  const WallFigures wall(session.get(), kScene, disparity, -16, 800);
  EXPECT_GT(wall.covered, 0.7);
  // Depth is inversely proportional to disparity, so 2 percent of 22 pixels allows an error of
  // about 0.44 pixel.
  EXPECT_LT(wall.medianError, 0.02);  // the penalties pull towards whole pixels, of which it has 22
}

TEST(StereoSession, LearnsFromPartsOfCalibratedImages) {
  const TestImage wholes[] = {kScene.Learnt(0), kScene.Learnt(1)};
  // Each part lies inside its 240 by 180 whole: the left one spans columns 50 to 209 and rows 20
  // to 139, the right one columns 10 to 169 and rows 30 to 149.
  const TestImage left(OVRA_IMAGE_U8, 160, 120), right(OVRA_IMAGE_U8, 160, 120);
  ASSERT_TRUE(ovraCopyCalibrationInfo2(left, wholes[0], {50, 20}));
  ASSERT_TRUE(ovraCopyCalibrationInfo2(right, wholes[1], {10, 30}));
  StereoCalibrationQuality quality;
  const StereoSession session = LearntSession(left, right, {}, &quality);
  EXPECT_GT(std::min(quality.reprojectionScore, quality.epipolarScore), 0.9);
  const Vector3 point = {30, -20, 700};
  // See gives positions in the whole images. The rig was learnt from the parts, so the corner of
  // each part is subtracted.
  PointDouble seen[] = {kScene.See(0, point) - PointDouble{50, 20},
                        kScene.See(1, point) - PointDouble{10, 30}};
  for (const int i : {0, 1})
    CameraMapping(session->rig().cameras[i], CameraMapping::kToRectified).Map({seen + i, 1});
  // After rectification a point has the same row in both images. The corners differ by 10 rows, so
  // a calibration copied without its offset would miss this limit clearly.
  EXPECT_NEAR(seen[0].y, seen[1].y, 0.1);
}

TEST(StereoSession, RectifiesAlikeAfterItsFile) {
  const TestFolder folder;
  const TestImage picture = RandomImage<PixelU8>(kScene.width, kScene.height);
  for (const auto& [learn, form] : {std::pair(&ovraLearnCameraModel2, 0),
                                    {ovraLearnCameraModel, 0},
                                    {ovraLearnCameraModel, 1}}) {
    const StereoSession session =
        LearntSession(kScene.Learnt(0, learn, form), kScene.Learnt(1, learn, form), {1, 1, 0});
    // The text is accepted and dropped, which is why the reading below must turn "old" into an
    // empty string.
    ASSERT_TRUE(ovra3DLumenoWriteBincocularStereoFile(session.get(), folder / "rig", 0, "lost"));
    char description[] = "old";
    const StereoSession read(
        ovra3DLumenoReadBincocularStereoFile(nullptr, folder / "rig", description));
    ASSERT_TRUE(read);
    EXPECT_STREQ(description, "");
    EXPECT_TRUE(SamePixels(Rectified(read, picture), Rectified(session, picture)));
    // Loading builds no tables. That there are 240 * 180 = 43200 entries shows that the
    // rectification just above brought them about, so this check has to follow it.
    EXPECT_EQ(read->rig().inverseTable.size(), size_t(kScene.width) * kScene.height);
    // Only a polynomial in pixels needs the newer record with its two flags.
    const bool flagged = learn == ovraLearnCameraModel && form == 0;
    // The 13 bytes are three 32-bit numbers, namely version, camera count and record count, and
    // one byte for calibrated_. With the single record that makes 1180 bytes, or 1182 with the
    // flags. The tables exist by now and still add nothing.
    EXPECT_EQ(Lumeno::StoredSize(*read->session.get()), 13u + 1167 + 2 * flagged);
  }
}

TEST(StereoSession, RefusesDamagedFiles) {
  const TestFolder folder;
  const StereoSession good = LearntSession(kScene.Learnt(0), kScene.Learnt(1), {1, 0, 0});
  const auto read = [&] {
    char description[1];
    // Reads into the good session's own handle, so each refusal also tests that the handle keeps
    // what it had.
    return Outcome(ovra3DLumenoReadBincocularStereoFile(good.get(), folder / "rig", description));
  };
  // Nothing has been written to the folder yet. This code reaches the caller as it is, whereas the
  // damaged files below all give kBadFileFormat.
  EXPECT_EQ(read(), kCannotReadFile);
  using Damage = void (*)(StereoCalibrationData&);
  for (const Damage damage : std::initializer_list<Damage>{
           [](auto& rig) { rig.Q[3] = NAN; }, [](auto& rig) { rig.cameras[1].matrix[0] = 0; },
           [](auto& rig) {
             // Both sizes are changed alike, so they still agree and only their magnitude can be
             // objected to: 3.6 billion pixels.
             rig.size = rig.rectifiedSize = {60000, 60000};
           },
           [](auto& rig) { rig.rectifiedSize.height = 0; }}) {
    StereoCalibrationData rig = good->rig();
    damage(rig);
    const auto session = NewComObject<BinocularStereoSession>();
    // SetRig does not check the rig, so the damage gets into the file and it is the load that has
    // to find it.
    session->SetRig(rig);
    session->WriteToFile(folder / "rig");
    EXPECT_EQ(read(), kBadFileFormat);
  }
  // Writes the head of a session by hand, calibrated but with no record behind the count.
  const auto load = [](uint32_t version, uint32_t records) {
    uint32_t cameras = 2;
    bool calibrated = true;
    return StatusOf([&] {
      Lumeno::LoadFromBytes(Lumeno::SaveToBytes(version, cameras, records, calibrated),
                            *NewComObject<BinocularStereoSession>().get());
    });
  };
  EXPECT_EQ(load(kStereoVersion, 0), kBadFileFormat);
  // The count promises records that do not follow. The load must run out of data and not first
  // reserve memory for all of them.
  EXPECT_EQ(load(kStereoVersion, UINT32_MAX), kDataEndEarly);
  // Zero records would give kBadFileFormat, so this code shows that the version is looked at
  // first.
  EXPECT_EQ(load(kStereoVersion + 1, 0), kStereoDataTooNew);
  EXPECT_TRUE(good->rig().calibrated);
}

TEST(StereoSession, IsUncalibratedAfterAFailedLearning) {
  const TestImage left = kScene.Learnt(0), right = kScene.Learnt(1);
  const TestImage plain(OVRA_IMAGE_U8, kScene.width, kScene.height);
  struct Case {
    const GRImage_struct* right;
    uint32_t scaling;
    Status learning, afterwards;
  };
  // The plain image has no camera model and is refused before the old calibration is dropped. The
  // same image twice has no baseline, and a scaling of 2 is out of range; both come to light
  // during the learning, when the old calibration is gone.
  for (const Case& c : {Case{plain, 0, kNotCalibrated, kSuccess},
                        Case{left, 0, kStereoNoBaseline, kStereoNotCalibrated},
                        Case{right, 2, kStereoBadScaling, kStereoNotCalibrated}}) {
    // Learnt anew for each case, so that every failure meets a calibrated session.
    const StereoSession session = LearntSession(left, right, {});
    const StereoLearnOptions_struct options = {0, 0, c.scaling};
    StereoCalibrationQuality quality;
    EXPECT_EQ(Outcome(ovraLumeno3DLearnBincocularStereoCalibration(left, c.right, session.get(),
                                                                   &quality, &options)),
              c.learning);
    const CallerResult<StereoCalibrationInfo_struct> info(
        ovraLumeno3DBincocularGetCalibrationInfo(session.get(), AutoROI(), AutoROI()));
    EXPECT_EQ(Outcome(bool(info)), c.afterwards);
    if (info) {
      EXPECT_NEAR(info->T[0], -80, 0.5);
    }
  }
}

TEST(StereoSession, LeavesItsSourcesWhatTheyLearnt) {
  const ScopedClasses<TestTemplate> classes;
  const TestImage left = kScene.Learnt(0);
  TestTemplate::Attach(left, std::make_shared<std::string>("learnt"));
  // The image is both a source of the learning and the picture rectified, so neither use may
  // remove what is attached to it.
  Rectified(LearntSession(left, kScene.Learnt(1), {}), left);
  EXPECT_TRUE(TestTemplate::PayloadOf(left));
}

TEST(StereoSession, ConvertsListsOfPositions) {
  const StereoSession session = LearntSession(kScene.Learnt(0), kScene.Learnt(1), {0, 1, 0});
  const TestImage disparity = ImageOf<PixelFloat32>({{-16, 320}}), depth(OVRA_IMAGE_FLOAT),
                  error(OVRA_IMAGE_FLOAT);
  const StereoPoint zero = {};
  // Only the first position lies on the pixel with 320. The second is halfway to the pixel with
  // -16, the third just past the last column, and the last is not a number.
  const PointFloat positions[] = {{1, 0}, {0.5, 0}, {1.001, 0}, {NAN, 0}};
  const auto convert = [&](int count, double maxDepth) {
    return CallerResult<StereoPointReport_struct>(ovraLumeno3DBincocularConvertPixelTo3DCoordinates(
        session.get(), disparity, 0, &zero, &zero, positions, positions, count, -16, -1, maxDepth));
  };
  const StereoDepthRange all = {-1, -1};
  ASSERT_TRUE(ovraLumeno3DBincocularStereoGetDepthImage(disparity, depth, error, session.get(), 0,
                                                        -16, &all));
  // A count of 0 leaves the list empty, but the single position, here the first of the array, is
  // still converted.
  const auto list = convert(4, -1), single = convert(0, -1);
  EXPECT_EQ(std::vector(list->statuses, list->statuses + list->statusCount),
            (std::vector{1, 0, 0, 0}));
  // The list holds doubles and the depth image floats, so the value is narrowed before the exact
  // comparison.
  EXPECT_EQ(float(list->points[0].z), depth.at<PixelFloat32>(1, 0));
  EXPECT_EQ(list->points[2].z, 1);
  EXPECT_EQ(single->point.x, list->points[0].x);
  EXPECT_EQ(single->pointCount, 0);
  // A limit of -1 was accepted above; -2 is refused.
  EXPECT_EQ(Outcome(bool(convert(4, -2))), kStereoBadDepthRange);
}

TEST(StereoSession, ServesTheEnvironmentByNumber) {
  const TestFolder folder;
  const auto path = HostText((folder / "rig").path.string());
  const TestImage picture = kScene.Wall(0, 800), disparity(OVRA_IMAGE_FLOAT, 0, 0, 1);
  const StereoOptions o(32);
  HostError error;
  uint32_t first = 0, session = 0;
  GW_3DLumenoCreateBinocularStereoSession(&first, &error);
  GW_3DLumenoWriteBincocularStereoFile(&first, path, 0, nullptr, &error);
  EXPECT_EQ(error.Take(), kNotAStereoSession) << "not learnt";
  double worst, score;
  GW_Lumeno3DLearnBincocularStereoCalibration(&first, kScene.Learnt(0).ref(),
                                              kScene.Learnt(1).ref(), 1, 0, 0.5, &worst, &score,
                                              nullptr, nullptr, &error);
  // The distance should be small and the score close to 1, so exchanged outputs would fail here.
  EXPECT_LT(worst, score);
  // One character more than the 255 that are allowed.
  GW_3DLumenoWriteBincocularStereoFile(&first, path, 0, HostText(std::string(256, 'x')), &error);
  EXPECT_EQ(error.Take(), kDescriptionTooLong);
  GW_3DLumenoWriteBincocularStereoFile(&first, path, 0, nullptr, &error);
  // session is still 0, so the reading creates a second session with a number of its own.
  GW_3DLumenoReadBincocularStereoFile(&session, path, nullptr, &error);

  const HostArray2D<double> q;
  const HostArray<double> t;
  HostRegion region(AutoROI{});
  GW_Lumeno3DBincocularGetCalibrationInfo(&session, nullptr, t, nullptr, nullptr, q, region, region,
                                          &error);
  GW_Lumeno3DBinocularStereoCorrespondenceUsingSGBM(
      &session, picture.ref(), kScene.Wall(1, 800).ref(), disparity.ref(), nullptr, 0, 31,
      &o.semiGlobal, &o.filter, &error);
  const StereoPoint zero = {};
  const HostArray<StereoPoint> points;
  GW_Lumeno3DBincocularConvertPixelTo3DCoordinates(
      &session, disparity.ref(), 0, &zero, &zero, nullptr, HostArray<PointFloat>{{120, 90}}, -16,
      nullptr, points, nullptr, nullptr, -1, -1, &error);
  // With an empty depth image the depths replace the disparities. The conversion to points needs
  // the disparities, so it has to run first.
  GW_GRImage_struct inPlace = {};
  GW_Lumeno3DBincocularStereoGetDepthImage(&session, disparity.ref(), &inPlace, nullptr, 0, -16, -1,
                                           -1, &error);
  // One check for all the calls since the last Take.
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(std::pair(q.cells().size(), t.elements().size()), std::pair(16ul, 3ul));
  EXPECT_NEAR(points.elements().at(0).z, 800, 16);
  // The same pixel now holds a depth, and both ways must give the same float.
  EXPECT_EQ(float(points.elements().at(0).z), disparity.at<PixelFloat32>(120, 90));

  GW_3DLumenoDisposeBincocularStereoSession(&first, &error);
  // The first disposal has set the number to 0, so this one fails. Its error is left in place to
  // show that the next disposal runs all the same.
  GW_3DLumenoDisposeBincocularStereoSession(&first, &error);
  GW_3DLumenoDisposeBincocularStereoSession(&session, &error);
  EXPECT_EQ(error.Take(), kNotAStereoSession);
  EXPECT_EQ(session, 0u) << "disposed although an error came in";
}

}  // namespace
