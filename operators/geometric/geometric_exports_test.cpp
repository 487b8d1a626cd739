/*
 * Runs the exported geometric functions on small images, from the call down to the pixels. One
 * test follows overlays and calibration through the operators, in place and into a second image.
 * Another makes the same request through both interfaces and compares the pictures. The rest
 * compare small results with drawn ones and check the status of refused arguments. HostError
 * collects the status of a GW call and has to be read by Take after it.
 */
#include <functional>

#include "gw/transforms.h"
#include "ovra/transforms.h"
#include "platform/services/attachments/overlays.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/regions.h"

namespace {

// Overlays must move with the pixels, or be dropped where keepsOverlay is false. The calibration
// must be missing from each result.
TEST(GeometricExports, OverlaysFollowOrGoAndTheCalibrationGoes) {
  const ScopedClasses<TestCalibration> classes;
  using Image = GRImage_struct*;
  const struct {
    const char* name;
    std::function<int(Image, Image)> call;
    bool keepsOverlay = true;
  } cases[] = {
      {"rotate", [](Image to, Image from) { return ovraRotate(to, from, 40, {}, 0); }},
      {"enlarge", [](Image to, Image from) { return ovraRotate2(to, from, 200, {}, 0, 0); }},
      {"quarter", [](Image to, Image from) { return ovraRotate2(to, from, 90, {}, 0, 0); }},
      {"shift", [](Image to, Image from) { return ovraShift(to, from, 3, -2, {}); }},
      {"flip", [](Image to, Image from) { return ovraFlip(to, from, OVRA_FLIP_CENTRE); }},
      {"transpose", ovraTranspose, false},
      {"view", [](Image to, Image from) { return ovraView3D(to, from, nullptr); }, false}};
  for (const auto& [name, call, keepsOverlay] : cases) {
    for (const bool inPlace : {false, true}) {
      SCOPED_TRACE(testing::Message() << name << (inPlace ? " in place" : ""));
      // The blot is 3 by 3 pixels around (20, 8), where the overlay line starts. The margin of one
      // pixel absorbs the rounding of a rotated position.
      const auto blot = [](int x, int y) { return std::abs(x - 20) < 2 && std::abs(y - 8) < 2; };
      const TestImage source = GeneratedImage<PixelU8>(31, 24, blot), other;
      UnderLock(source, Access::kWrite, [&] {
        TestCalibration::Attach(source, 1);
        return OverlayLine(source, {20, 8}, {0, 0}, {});
      });
      const TestImage& result = inPlace ? source : other;
      ASSERT_EQ(Outcome(call(result, source)), kSuccess);
      EXPECT_FALSE(KindsOf(result) & kInfoCalibration);
      // In place, the source is also the result and loses its calibration; otherwise it must keep
      // it.
      EXPECT_EQ(bool(KindsOf(source) & kInfoCalibration), !inPlace);
      const Overlay overlay = OverlayOf(result);
      ASSERT_EQ(overlay.HasItems(), keepsOverlay);
      if (!keepsOverlay) continue;
      const OverlayItem& line = overlay.groups[0].items[0];
      // The overlay's matrix takes the line's start to its place in the result. Finding a blot
      // pixel there shows that overlay and picture moved alike.
      const PointDouble start = line.matrix(line.points[0]);
      EXPECT_EQ(result.at<PixelU8>(int(start.x + 0.5), int(start.y + 0.5)), 1);
    }
  }
}

TEST(GeometricExports, BothFamiliesPassTheSameArguments) {
  const TestImage source = RandomImage<PixelRGB32>(30, 20), c(source->type), host(source->type);
  const PixelValue fill{.rgb = {1, 2, 3, 4}};
  HostError error;
  // The GW call must come before this one, since the error is taken here. The expected width
  // catches the case where both interfaces are wrong in the same way.
  const auto agree = [&](int succeeded, int width) {
    EXPECT_EQ(Outcome(succeeded), kSuccess);
    EXPECT_EQ(error.Take(), kSuccess);
    EXPECT_EQ(c->width, width);
    return SamePixels(host, c);
  };
  // The two interfaces number the methods differently: 2 here must give the same picture as 1 in
  // the next call.
  GW_Rotate(source.ref(), host.ref(), 20, 0, &fill, 2, &error);
  EXPECT_TRUE(agree(ovraRotate(c, source, 20, fill, 1), 30));
  GW_Rotate_v2(source.ref(), host.ref(), 90, 0, &fill, 0, 0, &error);
  EXPECT_TRUE(agree(ovraRotate2(c, source, 90, fill, 0, 0), 20));
  GW_Symmetry(source.ref(), host.ref(), 1, &error);
  EXPECT_TRUE(agree(ovraFlip(c, source, 1), 30));
  GW_Shift(source.ref(), host.ref(), 2, -1, 0, &fill, &error);
  EXPECT_TRUE(agree(ovraShift(c, source, 2, -1, fill), 30));
  // The shift by 2 uncovers column 0. Finding 4 there shows that the fourth byte of the fill
  // arrives too.
  EXPECT_EQ(c.at<PixelRGB32>(0, 0).alpha, 4);

  const Annulus ring{{15, 10}, 3, 8, 10, 190};
  const GW_Annulus hostRing{{15, 10}, 3, 8, 10, 190};
  GW_UnwrapImage(source.ref(), host.ref(), &hostRing, 1, 0, &error);
  // Half a turn at the mean radius of 5.5 is 17.28 pixels long, which agrees with a width of 17.
  EXPECT_TRUE(agree(ovraUnwrapImage(c, source, &ring, 1, 0), 17));

  const ExtractTetragonOptions options{1, 7, 5, 0};
  const std::vector<PointFloat> corners{{2, 1}, {20, 3}, {18, 15}, {1, 12}};
  GW_ExtractTetragonPointArray(source.ref(), host.ref(), HostArray<PointFloat>(corners), &options,
                               &error);
  EXPECT_TRUE(agree(ovraExtractTetragon(source, c, nullptr, corners.data(), &options), 7));
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {4, 4, 12, 9}}});
  GW_ExtractTetragonRoi(source.ref(), host.ref(), HostRegion(box), &options, &error);
  // The ovra function gets both a region and corners, the GW function just the region. Equal
  // pictures show that the region wins.
  EXPECT_TRUE(agree(ovraExtractTetragon(source, c, box, corners.data(), &options), 7));
}

TEST(GeometricExports, RingsAndTetragonsComeOutUpright) {
  const TestImage source = Drawn({"12345", "67891", "23456", "78912", "34567"}), result;
  const Annulus upperHalf{{2, 2}, 1, 2, 0, 180};  // four columns, 45 degrees apart
  ASSERT_EQ(Outcome(ovraUnwrapImage(result, source, &upperHalf, 1, 0)), kSuccess);
  // The first row is the inner circle: 5 at (3, 2), 9 at (3, 1), 8 at (2, 1) and 7 at (1, 1). The
  // angle thus grows anticlockwise from the right.
  EXPECT_TRUE(SamePixels(result, Drawn({"5987", "6937"})));

  // The first corner becomes the top left of the result. Row 1 is read from column 3 back to 1,
  // giving 987, and row 0 follows as 432.
  const PointFloat upsideDown[] = {{3, 1}, {1, 1}, {1, 0}, {3, 0}};
  ASSERT_EQ(Outcome(ovraExtractTetragon(source, result, nullptr, upsideDown, nullptr)), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({"987", "432"})));

  // The rectangle covers columns 3 to 5 and rows 2 to 3. Column 5 lies outside the source and
  // shows the fill of 8. With width and height 0 the result takes the rectangle's size, 3 by 2.
  const AutoROI overTheEdge = RegionOf({{OVRA_CONTOUR_RECT, {3, 2, 6, 4}}});
  const ExtractTetragonOptions options{.interpolation = 4, .width = 0, .height = 0, .fill = 8};
  // An empty destination record asks for the result in the source.
  GW_GRImage_struct inPlace{};
  HostError error;
  GW_ExtractTetragonRoi(source.ref(), &inPlace, HostRegion(overTheEdge), &options, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(source, Drawn({"568", "128"})));
}

TEST(GeometricExports, TheViewTakesItsRecordOrSingleArguments) {
  const TestImage image = RandomImage<PixelU8>(40, 32), view;
  const View3DSetup_struct setup{3, 50, 1, 20, 40, 5, 200, 0};
  // This call has to come first, because the GW call below replaces the image that both start
  // from.
  ASSERT_EQ(Outcome(ovraView3D(view, image, &setup)), kSuccess);
  const View3DAppearance appearance{20, 40, 5, 200, 0};
  GW_GRImage_struct inPlace{};
  HostError error;
  GW_3DView(image.ref(), &inPlace, 3, 50, 1, &appearance, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(image, view));
}

TEST(GeometricExports, OwnChecks) {
  const TestImage image = Drawn({"12", "34"});
  EXPECT_EQ(Outcome(ovraRotate(image, image, 5, {}, 2)), kBadRotationInterpolation);
  EXPECT_EQ(Outcome(ovraFlip(image, image, 5)), kBadSymmetryAxis);
  EXPECT_EQ(Outcome(ovraExtractTetragon(image, image, nullptr, nullptr, nullptr)), kTooFewCorners);
  // Plane and direction are both wrong at first, so the status also fixes which is tested first;
  // with the plane mended, the direction is reported.
  View3DSetup_struct setup{2, 64, 7, 30, 30, 20, 85, 7};
  EXPECT_EQ(Outcome(ovraView3D(image, image, &setup)), kView3dBadPlane);
  setup.plane = 0;
  EXPECT_EQ(Outcome(ovraView3D(image, image, &setup)), kView3dBadDirection);
  HostError error;
  const ExtractTetragonOptions options{};
  GW_ExtractTetragonRoi(image.ref(), image.ref(), nullptr, &options, &error);
  EXPECT_EQ(error.Take(), kBadRegion);
  GW_ExtractTetragonPointArray(image.ref(), image.ref(),
                               HostArray<PointFloat>{{0, 0}, {1, 0}, {1, 1}}, &options, &error);
  EXPECT_EQ(error.Take(), kTooFewCorners);
}

}  // namespace
