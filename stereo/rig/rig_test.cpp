/*
 * Checks rectification, resampling, depth and setup help against results that can be worked out by
 * hand. The image tests use a rig that only shifts pixels, and run with and without tables because
 * both ways must give the same pixels. The geometry test instead projects a known point through
 * two simulated cameras and expects to get it back. The setup test goes through the exported
 * functions, so it also covers how failures turn into status codes.
 */
#include "gw/stereo.h"
#include "stereo/rig/depth.h"
#include "stereo/rig/rectification.h"
#include "stereo/rig/resample.h"
#include "testing/checks.h"
#include "testing/stereo_scene.h"

using namespace Stereo;

namespace {

// Pixel (x, y) of the rectified image lies at (x, y) + shift in the picture.
StereoCalibrationData ShiftedRig(ImageSize size, PointDouble shift, bool tables) {
  StereoCalibrationData rig;
  rig.cameras[0].matrix = CameraMatrix({1, 1}, shift);
  rig.size = rig.rectifiedSize = size;
  rig.usesTables = tables;
  rig.unrectifiedGeometry = true;
  // Comes last, since the tables depend on the matrix, the sizes and the flags set above.
  rig.BuildTables();
  return rig;
}

TEST(Rectification, LaysPointsOnOneLineAndReprojectsThem) {
  // Two baselines run sideways, in opposite directions, and one runs up and down, so both layouts
  // of the rectified pair are covered.
  for (const Vector3 shift : {Vector3{-80, 5, 3}, {80, -9, 0}, {6, -70, 4}}) {
    const StereoScene scene = {.right = {{0.03, -0.05, 0.02}, shift}};
    StereoCalibrationData rig;
    for (const int i : {0, 1}) {
      rig.cameras[i].matrix = CameraMatrix({300, 300}, scene.centre(i));
      rig.cameras[i].lens.polynomial = {
          0, 0, 0, 0, 0, 0, 0, scene.lens.k1, 0, 0, 0, 0, scene.lens.p1, scene.lens.p2};
    }
    rig.R = scene.right.rotation, rig.T = shift, rig.size = {320, 240};
    ComputeStereoRectification(rig);

    const Vector3 point = {90, -60, 700};
    PointDouble seen[] = {scene.See(0, point), scene.See(1, point)};
    for (const int i : {0, 1})
      CameraMapping(rig.cameras[i], CameraMapping::kToRectified).Map({seen + i, 1});
    // Once rectified, the two views of a point may differ along the baseline only. The other
    // component is about 0, so apart.x + apart.y below is the disparity in either layout.
    const PointDouble apart = seen[0] - seen[1];
    const bool sideBySide = std::abs(shift[0]) > std::abs(shift[1]);
    EXPECT_NEAR(sideBySide ? apart.y : apart.x, 0, 1e-4);
    std::array<double, 4> h;
    MatrixVectorProduct({rig.Q.data(), 4, 4},
                        std::array{seen[0].x, seen[0].y, apart.x + apart.y, 1.0}, h);
    // Q gives homogeneous coordinates, hence the division by h[3]. The result lies in the
    // rectified left camera, so the point has to be turned by that camera's rotation before
    // comparing.
    EXPECT_LT(SquaredDistance(Vector3{h[0] / h[3], h[1] / h[3], h[2] / h[3]},
                              rig.left().rotation * point),
              1e-4);
    EXPECT_GE(rig.left().validRegion.width, 318);
    EXPECT_GE(rig.left().validRegion.height, 238);
  }
}

TEST(RectifiedImage, TruncatesAtEveryStep) {
  const TestImage grey = ImageOf<PixelU8>({{10, 20}, {30, 41}}), result;
  const TestImage colour =
      ImageOf<PixelRGB32>({{{10, 20, 31, 9}, {0, 0, 2, 0}}, {{9, 9, 9, 0}, {3, 3, 3, 0}}});
  const TestImage hsl = ImageOf<PixelHSL32>({{{7, 1, 2, 3}}});
  for (const bool tables : {false, true}) {
    const auto first = [&](const TestImage& source, uint32_t interpolation) {
      GetRectifiedImage(ShiftedRig({2, 2}, {0.5, 0.5}, tables), source, result, 0, interpolation);
      return result.at<PixelU8>(0, 0);
    };
    // The rows blend to 15 and 35.5, cut to 35, and these to 25. Rounding up at the first step
    // would have given 26.
    EXPECT_EQ(first(grey, 1), 25);
    // Lies at x = 1.5 and would need a third column.
    EXPECT_EQ(result.at<PixelU8>(1, 0), 0);
    // The three colours of pixel (0, 0) average 61 / 3, cut to 20; the fourth value, 9, does not
    // count.
    EXPECT_EQ(first(colour, 0), 20);
    // As greys the four pixels are 20, 0, 9 and 3; the rows blend to 10 and 6, and these to 8.
    EXPECT_EQ(first(colour, 1), 8);
    EXPECT_EQ(first(hsl, 0), 7) << "smaller than the table";
    // One pixel has no neighbours to blend with, so the result is 0.
    EXPECT_EQ(first(hsl, 1), 0);
  }
}

TEST(RectifiedImage, IsZeroWhereAQuotientLensSeesNothing) {
  // The low bit chooses tables, the other one the interpolation.
  for (const uint32_t way : {0, 1, 2, 3}) {
    StereoCalibrationData rig = ShiftedRig({20, 20}, {0.5, 0.5}, way & 1);
    rig.cameras[0].lens = {.kind = 1, .quotient = 0.01};
    // ShiftedRig built its tables before the lens was replaced, so they have to be built again.
    rig.BuildTables();
    const TestImage image = GeneratedImage<PixelU8>(20, 20, [](int, int) { return 64; });
    GetRectifiedImage(rig, image, image, 0, way / 2);
    EXPECT_EQ(image.at<PixelU8>(0, 0), 64);
    // Without the lens this pixel would lie at (6.5, 6.5), well inside the picture, so the zero
    // comes from the lens and not from the border.
    EXPECT_EQ(image.at<PixelU8>(6, 6), 0);
  }
}

TEST(InverseRectification, NeverBlendsAHole) {
  for (const bool tables : {false, true}) {
    const TestImage image = ImageOf<PixelI16>({{10, 20, -2}, {30, 41, 50}});
    InverseRectifyImage(ShiftedRig({3, 2}, {-0.5, -0.5}, tables), image, /*bilinear=*/true, -1.5);
    // Only the first pixel has four good neighbours: 15 and 35 blend to 25. The second would blend
    // 20, -2, 41 and 50 to 27, but -2 is a hole. The others reach over the border. The invalid
    // value -1.5 is stored as -1 in whole numbers.
    EXPECT_TRUE(SamePixels(image, ImageOf<PixelI16>({{25, -1, -1}, {-1, -1, -1}})));
  }
}

TEST(Depth, FollowsQWithinTheRange) {
  StereoCalibrationData rig;
  // Stored disparities count sixteenths of a pixel, so with this Q the depth is 100 / (0.125 * d /
  // 16). 48 gives 800 / 3, while 8 and 320 give exactly 1600 and 40, which shows that both ends of
  // the range belong to it.
  rig.Q = {1, 0, 0, -1, 0, 1, 0, -2, 0, 0, 0, 100, 0, 0, 0.125, 0};
  const TestImage disparity = ImageOf<PixelI16>({{-1, -2, 48, 8, 320, 321}});
  const DisparityInput input = {disparity, -1.5, {40, 1600}};
  const TestImage x(OVRA_IMAGE_FLOAT), y(OVRA_IMAGE_FLOAT), z(OVRA_IMAGE_FLOAT);
  const TestImage depths = ImageOf<PixelFloat32>({{NAN, NAN, 800 / 3.f, 1600, 40, NAN}});
  GetDepthImage(rig, input, z, x);
  EXPECT_TRUE(SamePixels(z, depths));
  // At disparity 3 the error equals half the gap between the depths for 2 and 4: (400 - 200) / 2 =
  // 100.
  EXPECT_TRUE(NearPixels(x, ImageOf<PixelFloat32>({{NAN, NAN, 100, 640, 2.005, NAN}}), 1e-3));
  GetDepthPlanes(rig, input, {x, y, z});
  EXPECT_TRUE(SamePixels(z, depths));
  EXPECT_TRUE(SamePixels(x, ImageOf<PixelFloat32>({{NAN, NAN, 8 / 3.f, 32, 1.2, NAN}})));

  StereoPoint point;  // (1.4, -0.8, 40) at first
  // The turn takes (x, y, z) to (-y, z, -x), here (0.8, 40, -1.4), and the translation is added
  // after it.
  EXPECT_TRUE(PointConverter(input, {0, 0, 50}, {90, 0, 90}).Convert(rig, {4.5, 0}, point));
  EXPECT_LT(SquaredDistance(Vector3{point.x, point.y, point.z}, Vector3{0.8, 40, 48.6}), 1e-12);
  EXPECT_TRUE(PointConverter(input, {}, {0, 90, 0}).Convert(rig, {4.5, 0}, point));
  EXPECT_TRUE(std::isnan(point.x)) << "too near after the turn";
  EXPECT_FALSE(PointConverter(input, {}, {}).Convert(rig, {1, 0}, point));
  // The rig is made for 3 x 2 pixels, the disparity image has 6 x 1.
  EXPECT_EQ(StatusOf([&] {
              GetDepthPlanes(ShiftedRig({3, 2}, {}, true), input, {x, y, z});
            }),
            kSizesDiffer);
}

TEST(StereoSetup, DisparitiesAndTiltsForADepth) {
  const std::vector<double> q = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 500, 0, 0, -0.5, 7};
  struct Case {
    double minDepth;
    int32_t width, count;
    Status status = kSuccess;
  };
  HostError error;
  // One pixel of disparity means a depth of 500 / 0.5 = 1000, so a least depth of 10 needs 100
  // disparities, rounded up to 112. A width of 200 caps them at 84, rounded up to 96.
  for (const Case& c : {Case{10, -1, 112}, Case{10, 200, 96}, Case{10, 20, 0, kNoPixels},
                        Case{10, 0, 0, kSizesDiffer}, Case{NAN, -1, 0, kStereoBadMinDepth},
                        Case{1e-9, -1, 0, kStereoBadMinDepth}}) {
    int32_t count = 0;
    double depth = INFINITY;
    GW_GetMaxDisparityFromMinDepth(HostArray2D<double>(4, 4, q), c.minDepth, c.width, &count,
                                   &depth, &error);
    EXPECT_EQ(error.Take(), c.status);
    EXPECT_EQ(count, c.count);
    // Comparing reciprocals lets the failing cases expect the untouched INFINITY as 0.
    EXPECT_EQ(1 / depth, c.count ? 1 / (1000.0 / c.count) : 0);
  }
  double left, right;
  // The range of 64 disparities starts at 1000 * 100 / 64 = 1562.5, beyond the wanted 500, so both
  // cameras must turn.
  GW_GetTiltAngleForSettingFromMinDepth(640, 800, 1000, 64, 100, 500, &left, &right, &error);
  EXPECT_NEAR(left, 4.3039, 1e-4);
  EXPECT_NEAR(right, 3.4503, 1e-4);
  // Here it starts at 1250, already nearer than 2000.
  GW_GetTiltAngleForSettingFromMinDepth(640, 800, 800, 64, 100, 2000, &left, &right, &error);
  EXPECT_EQ(left, 0);

  uint32_t passed = 0, stage = 0;
  SelfTest_StereoUtils(&passed, &stage, &error);
  EXPECT_EQ(std::pair(passed, stage), std::pair(1u, 3u));
}

}  // namespace
