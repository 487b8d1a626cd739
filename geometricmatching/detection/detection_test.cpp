/*
 * Tests the detectors through their C and host interfaces on images drawn with known shapes. Most
 * tests draw one shape or a random scene, detect with fixed limits and compare position, size and
 * angle with what was drawn. Others pin down which angles and scales are admitted, how occlusion
 * and regions act, and which error a bad argument gives. One calls the rectangle refinement
 * directly.
 */
#include "geometricmatching/detection/rectangle_refinement.h"
#include "gw/shape_detection.h"
#include "testing/checks.h"
#include "testing/regions.h"
#include "testing/shape_scenes.h"

namespace {

constexpr CircleSizeRange_struct kRadii{10, 80};
constexpr EllipseSizeRange_struct kAxes{30, 80, 15, 70};
constexpr LineLengthRange_struct kLengths{30, 200};
// Full sides again: a box drawn with half sides 70 and 45 is 140 by 90 and lies within these
// limits.
constexpr RectangleSizeRange_struct kSides{60, 170, 30, 140};
// Off the pixel grid in both directions, so that a result rounded to whole pixels would show.
constexpr PointDouble kMiddle{128.3, 119.6};

TestImage OneShape(DrawnShape::Kind kind, double major, double minor, double degrees = 0) {
  return PartImage(256, 240, DrawnShape{kind, kMiddle, major, minor, degrees});
}

// No angle ranges, scales from 90 to 110 and a minimum score of 700. The scales matter only when
// mode has the scale bit.
ShapeSearchOptions_struct InMode(uint32_t mode) { return {mode, nullptr, 0, 90, 110, 700}; }

TEST(ShapeDetection, MeasuresDiscsBestFirst) {
  const auto scene = ShapeScene::Random(DrawnShape::kDisc, 3, 2);
  const auto circles = Detected(ovraDetectCircles, scene.image, kRadii);
  // The scene has 3 by 2 places with a disc in each.
  ASSERT_EQ(circles.size(), 6u);
  EXPECT_TRUE(std::ranges::is_sorted(circles, std::greater{}, &DetectedCircleShape_struct::score));
  for (const auto& circle : circles) {
    const DrawnShape& disc = scene.Nearest(ToDouble(circle.centre));
    EXPECT_LT(PointLength(ToDouble(circle.centre) - disc.centre), 0.15);
    EXPECT_NEAR(circle.radius, disc.major, 0.15);
  }
}

TEST(ShapeDetection, MeasuresTurnedEllipses) {
  const auto scene = ShapeScene::Random(DrawnShape::kEllipse, 3, 2);
  const auto ellipses = Detected(ovraDetectEllipses, scene.image, kAxes);
  ASSERT_EQ(ellipses.size(), 6u);
  for (const auto& ellipse : ellipses) {
    const DrawnShape& drawn = scene.Nearest(ToDouble(ellipse.centre));
    EXPECT_LT(PointLength(ToDouble(ellipse.centre) - drawn.centre), 0.15);
    EXPECT_NEAR(ellipse.majorRadius, drawn.major, 0.15);
    EXPECT_NEAR(ellipse.minorRadius, drawn.minor, 0.15);
    // Angles above 90 are reported in the last half period of the turn: an ellipse drawn at 120 is
    // expected at 300, which is the same as -60.
    EXPECT_NEAR(ellipse.angle, drawn.degrees + (drawn.degrees > 90 ? 180 : 0), 0.2);
  }
}

TEST(ShapeDetection, FindsTurnedBoxesAndEachSideOnceButNoCircle) {
  const auto scene = ShapeScene::Random(DrawnShape::kBox, 3, 2);
  EXPECT_TRUE(Detected(ovraDetectCircles, scene.image, kRadii).empty());
  const auto lines = Detected(ovraDetectLines, scene.image, kLengths);
  // Six boxes with four sides each, where a side found twice would raise the count.
  EXPECT_EQ(lines.size(), 24u);
  const auto boxes = Detected(ovraDetectRectangles, scene.image, kSides);
  ASSERT_EQ(boxes.size(), 6u);
  for (const auto& box : boxes) {
    const DrawnShape& drawn = scene.Nearest(CentreOf(box));
    EXPECT_LT(PointLength(CentreOf(box) - drawn.centre), 0.3);
    EXPECT_NEAR(box.width, 2 * drawn.major, 0.5);
    EXPECT_NEAR(box.height, 2 * drawn.minor, 0.5);
    EXPECT_LT(AngleApart(box.angle, drawn.degrees, 90), 0.3);
    // A box repeats after a quarter turn, so its angle is folded to 0 to 45 or 315 to 360; a box
    // at 60 is reported at 330.
    EXPECT_LE(AngleApart(box.angle, 0, 360), 45);
    for (int k = 0; k < 4; ++k) EXPECT_EQ(LinesOnSide(lines, drawn, k), 1);
  }
}

// The notch is a small box centred on the end of the major axis. Its size grows with the ellipse,
// so the same share of the outline is missing for each radius.
TEST(ShapeDetection, ANotchDoesNotHideARoundShapeButCornersDo) {
  for (const double radius : {30, 45, 60, 80}) {
    for (const double ratio : {1.0, 0.6}) {
      const DrawnShape whole{DrawnShape::kEllipse, kMiddle, radius, ratio * radius, 25};
      const DrawnShape notch{DrawnShape::kBox, kMiddle + radius * whole.along, 0.2 * radius,
                             0.12 * ratio * radius, 25};
      // The greater of the two values cuts the notch out of the round shape.
      const TestImage notched =
          PartImage(256, 240, [&](PointDouble p) { return std::max(whole(p), -notch(p)); });
      const auto ellipses = Detected(ovraDetectEllipses, notched, {10, 100, 10, 100});
      ASSERT_EQ(ellipses.size(), 1u) << radius << " * " << ratio;
      EXPECT_NEAR(ellipses[0].majorRadius, radius, 1);
      EXPECT_NEAR(ellipses[0].minorRadius, ratio * radius, 1);
    }
  }
  // A hexagon comes close to a circle of radius 42, well within kRadii, and must be turned down
  // for its corners.
  const TestImage hexagon = PartImage(256, 240, HexagonOutline{kMiddle, 42});
  EXPECT_TRUE(Detected(ovraDetectCircles, hexagon, kRadii).empty());
}

// The minor axis shrinks from 60 to 51.5 while the circle detector still has to accept the shape
// with nearly full score.
TEST(ShapeDetection, ScoresOvalsAsHighlyAsDiscs) {
  for (double shorter = 0; shorter < 9; shorter += 0.5) {
    const auto circles =
        Detected(ovraDetectCircles, OneShape(DrawnShape::kEllipse, 60, 60 - shorter, 25), kRadii);
    ASSERT_EQ(circles.size(), 1u) << shorter;
    EXPECT_GT(circles[0].score, 980) << shorter;
  }
}

TEST(ShapeDetection, FindsRectanglesWhereverTheyLie) {
  CurveOptions pixelCurves = kSubpixelCurves;  // these cut corners by some pixels
  pixelCurves.subpixel = false;
  // Slides the plate down by one pixel in steps of 0.05, since where the edge falls between pixels
  // decides how whole-pixel curves cut the corners.
  for (double y = 119.6; y < 120.6; y += 0.05) {
    const DrawnShape plate{DrawnShape::kBox, {127.4, y}, 59.7, 33, 159};
    const auto boxes = Detected(ovraDetectRectangles, PartImage(256, 240, plate, /*noise=*/0),
                                kSides, kAtAnyAngle, pixelCurves);
    EXPECT_EQ(boxes.size(), 1u) << y;
  }
  // The bar is 190 by 24. Its short sides are so short that a small error turns them by degrees,
  // which the detector has to bear until they are fitted.
  for (int degrees = 5; degrees < 180; degrees += 10) {
    const TestImage bar = OneShape(DrawnShape::kBox, 95, 12, degrees);
    EXPECT_EQ(Detected(ovraDetectRectangles, bar, {170, 210, 20, 28}).size(), 1u) << degrees;
  }
}

TEST(ShapeDetection, FindsBowedPlates) {
  for (const double bow : {2.5, -2.5}) {
    for (int degrees = 5; degrees < 180; degrees += 10) {
      const DrawnShape plate{DrawnShape::kBox, kMiddle, 75, 50, double(degrees)};
      const TestImage image = PartImage(256, 240, [&](PointDouble p) {
        const double x = Dot(plate.along, p - kMiddle) / plate.major;
        const double y = Cross(plate.along, p - kMiddle) / plate.minor;
        // Along a side the smaller square runs from 0 in the middle to 1 at the corners and
        // averages 1/3. A bow of 2.5 thus adds 0.83 in the middle and takes away 1.67 at the
        // corners, but nothing on average, so the fitted sides stay 150 by 100.
        return plate(p) + bow * (1 / 3.0 - std::min(x * x, y * y));
      });
      const auto boxes = Detected(ovraDetectRectangles, image, kSides);
      ASSERT_EQ(boxes.size(), 1u) << bow << " at " << degrees;
      EXPECT_NEAR(boxes[0].width, 150, 0.5) << bow << " at " << degrees;
      EXPECT_NEAR(boxes[0].height, 100, 0.5) << bow << " at " << degrees;
    }
  }
}

TEST(ShapeDetection, FindsSmallRectanglesWithinNarrowLimits) {
  constexpr double kWidth = 26, kHeight = 18;
  for (int degrees = 5; degrees < 180; degrees += 10) {
    const auto boxes =
        Detected(ovraDetectRectangles, OneShape(DrawnShape::kBox, kWidth / 2, kHeight / 2, degrees),
                 {0.95 * kWidth, 1.05 * kWidth, 0.95 * kHeight, 1.05 * kHeight});
    EXPECT_EQ(boxes.size(), 1u) << degrees;
  }
}

TEST(ShapeDetection, AdmitsAnyEquivalentAngle) {
  struct Case {
    double degrees;
    std::optional<AngleRange_struct> range;
    size_t lines, ellipses, rectangles;
  };
  // A box at 120 has sides at 120 and 30. The range -70 to -50 holds -60, the same line as 120; 20
  // to 40 holds the other pair, which satisfies lines and rectangles but not the ellipse. Without
  // a range 5 degrees either way are admitted: 2 passes, 92 passes for boxes as 2, and 8 fails.
  for (const Case& c : {Case{120, {{110, 140}}, 2, 1, 1}, Case{120, {{-70, -50}}, 2, 1, 1},
                        Case{120, {{20, 40}}, 2, 0, 1}, Case{120, {{50, 70}}, 0, 0, 0},
                        Case{15, {{10, 20}}, 2, 1, 1}, Case{2, {}, 2, 1, 1}, Case{92, {}, 2, 0, 1},
                        Case{8, {}, 0, 0, 0}}) {
    SCOPED_TRACE(testing::Message() << c.degrees << " from " << (c.range ? c.range->lower : 0));
    auto options = InMode(c.range ? OVRA_GEOMETRIC_ROTATION : 0);
    // The options only point at the range, which lives in the case for the whole turn of the loop.
    if (c.range) options.angleRanges = &*c.range, options.angleRangeCount = 1;
    const TestImage box = OneShape(DrawnShape::kBox, 70, 45, c.degrees);
    const TestImage ellipse = OneShape(DrawnShape::kEllipse, 70, 45, c.degrees);
    EXPECT_EQ(Detected(ovraDetectLines, box, kLengths, options).size(), c.lines);
    EXPECT_EQ(Detected(ovraDetectEllipses, ellipse, kAxes, options).size(), c.ellipses);
    EXPECT_EQ(Detected(ovraDetectRectangles, box, kSides, options).size(), c.rectangles);
  }
}

// Each shape misses its limits slightly and fits once they are stretched: radius 42 against 40 *
// 1.1 = 44, or against 45 * 0.9 = 40.5, and side 104 against 108 * 0.9 = 97.2 or 100 * 1.1 = 110.
TEST(ShapeDetection, ScaleWidensTheLimits) {
  const TestImage disc = OneShape(DrawnShape::kDisc, 42, 42),
                  box = OneShape(DrawnShape::kBox, 52, 30);
  for (const bool scaled : {false, true}) {
    const auto options = InMode(scaled ? OVRA_GEOMETRIC_SCALE : 0);
    EXPECT_EQ(Detected(ovraDetectCircles, disc, {20, 40}, options).size(), scaled);
    EXPECT_EQ(Detected(ovraDetectEllipses, disc, {45, 60, 45, 60}, options).size(), scaled);
    // Only the two long sides count, as 60 is too short even with scaling.
    EXPECT_EQ(Detected(ovraDetectLines, box, {108, 150}, options).size(), 2u * scaled);
    EXPECT_EQ(Detected(ovraDetectRectangles, box, {80, 100, 40, 70}, options).size(), scaled);
  }
}

TEST(ShapeDetection, OcclusionFindsACircleByItsArc) {
  // The image is 170 wide but the disc reaches to 188.3, so its right part is cut off and an open
  // arc remains.
  const TestImage cut = PartImage(170, 240, DiscOutline{kMiddle, 60});
  EXPECT_TRUE(Detected(ovraDetectCircles, cut, kRadii).empty());
  const auto circles = Detected(ovraDetectCircles, cut, kRadii, InMode(OVRA_GEOMETRIC_OCCLUSION));
  ASSERT_EQ(circles.size(), 1u);
  EXPECT_NEAR(circles[0].radius, 60, 0.15);
}

TEST(ShapeDetection, SidesThatDoNotMeetAreNoRectangle) {
  const uint8_t pixel = 0;
  // Without edge points the sides stay as given. The first two both lie on the line y = 0, so they
  // have no single point in common and no corner can be formed.
  EXPECT_FALSE(GeometricMatching::RefineRectangleCandidate({&pixel, 1, 1, 1}, {{}, 1},
                                                           {{{0, 0}, {1, 0}, {2, 0}, {1, 1}}}));
}

TEST(ShapeDetection, KeepsToTheRegion) {
  const auto scene = ShapeScene::Random(DrawnShape::kDisc, 2, 1);
  // The region covers the right half, which holds one of the two discs.
  const AutoROI right = RegionOf({{OVRA_CONTOUR_RECT, {256, 0, 512, 240}}});
  const auto circles =
      Detected(ovraDetectCircles, scene.image, kRadii, kAtAnyAngle, kSubpixelCurves, right);
  ASSERT_EQ(circles.size(), 1u);
  EXPECT_GT(circles[0].centre.x, 256);
}

TEST(ShapeDetection, RefusesBadArguments) {
  const TestImage image = OneShape(DrawnShape::kDisc, 40, 40);
  const auto outcome = [&](CircleSizeRange_struct limits, double score = 800,
                           const ROI_struct* roi = nullptr) {
    // The range list is null although its count is 3, and the first call below still expects
    // success.
    const ShapeSearchOptions_struct options{0, nullptr, 3, 100, 100, score};
    return Outcome(bool(Owned(ovraDetectCircles(image, &limits, nullptr, &options, roi, nullptr))));
  };
  const TestContour box{OVRA_CONTOUR_RECT, {0, 0, 99, 99}}, oval{OVRA_CONTOUR_OVAL, {0, 0, 99, 99}};
  // Three pixels is the smallest size allowed, and an infinite maximum is accepted. A NaN is
  // refused.
  EXPECT_EQ(outcome({3, HUGE_VAL}), kSuccess);
  EXPECT_EQ(outcome({2.9, 50}), kBadShapeSizeLimits);
  EXPECT_EQ(outcome({50, 10}), kBadShapeSizeLimits);
  EXPECT_EQ(outcome({10, NAN}), kBadShapeSizeLimits);
  EXPECT_EQ(outcome(kRadii, 1000.5), kBadMinMatchScore);
  EXPECT_EQ(outcome(kRadii, 800, RegionOf({oval})), kBadSearchRegionContour);
  EXPECT_EQ(outcome(kRadii, 800, RegionOf({box, box})), kTooManyContours);
  // The first has a minimum height above the minimum width, the second a maximum height above the
  // maximum width, the third a NaN.
  for (const RectangleSizeRange_struct limits :
       {RectangleSizeRange_struct{10, 20, 12, 15}, {10, 20, 5, 25}, {10, 20, NAN, 15}}) {
    EXPECT_EQ(Outcome(ovraDetectRectangles(image, &limits, nullptr, nullptr, nullptr, nullptr)),
              kBadShapeSizeLimits);
  }
  // Starts at 7 to show that a refused call resets the count.
  int32_t count = 7;
  EXPECT_EQ(Outcome(ovraDetectLines(image, nullptr, nullptr, nullptr, nullptr, &count)),
            kNullPointer);
  EXPECT_EQ(count, 0);
  // The disc holds no rectangle: the result is null, yet no failure is recorded.
  EXPECT_EQ(ovraDetectRectangles(image, &kSides, nullptr, nullptr, nullptr, nullptr), nullptr);
  EXPECT_EQ(FailedFunction(), "");
}

TEST(ShapeDetection, HostRectanglesRepeatTheirFirstCorner) {
  TestImage image = OneShape(DrawnShape::kBox, 70, 45, 30);
  const HostArray<MatchRangeEntry> ranges{{OVRA_RANGE_ANGLE, 20, 40}};
  const GW_ShapeDetectionOptions options{1, 0, 0, ranges};
  const HostArray<GW_DetectedRectangle> boxes;
  const HostArray<DetectedLine_struct> lines;
  HostError error;
  uint64_t count = 0;
  // The count may be null, as here; the number of lines is read from the array instead.
  GW_DetectLineShapes(image.ref(), &kLengths, &options, 800, nullptr, &kSubpixelCurves, nullptr,
                      lines, &error);
  GW_DetectRectangleShapes(image.ref(), &kSides, &options, 800, nullptr, &kSubpixelCurves, &count,
                           boxes, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(lines.elements().size(), 2u);
  ASSERT_EQ(count, 1u);
  const GW_DetectedRectangle box = boxes.elements()[0];
  const auto corners = HostElements<PointFloat>(box.corners);
  EXPECT_TRUE(corners.size() == 5 && corners[0] == corners[4]);
  EXPECT_NEAR(box.angle, 30, 0.3);
  // The corners are an array of their own behind a handle in the element, released here
  // separately.
  DisposeHandle(box.corners);
}

}  // namespace
