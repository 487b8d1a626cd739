/*
 * Measures synthetic images whose true width, angle and position are known, and checks that the
 * clamp calls report them within a tolerance. A scene is a depth function, and the helpers build
 * the usual bar, region and call, so a test spells out just what it varies: angle, taper, noise,
 * polarity, calibration or drawing. Much of the geometry rests on the region being 120 by 60,
 * because its top and bottom cut the part 30 pixels from the middle and so decide where the jaws
 * touch. Expected values are derived from that geometry.
 */
#include "gw/clamp.h"

#include <gmock/gmock.h>

#include "ovra/calibration.h"
#include "platform/services/attachments/overlays.h"
#include "testing/attached_calibration.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/instruments.h"

namespace {

// Off the pixel grid on both axes, so that a result rounded to whole pixels shows up as an error.
constexpr PointDouble kCentre{80.3, 79.6};

// 120 wide and 60 high before the turn.
AutoROI Region(double degrees = 0) {
  return RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {20, 50, 140, 110, AngleWord(degrees)}}});
}

// The width is measured along `degrees`, so the sides of the bar run perpendicular to that
// direction.
auto Bar(double width, double degrees) {
  return BarDepth(kCentre, ScreenDirection(degrees), width);
}

// By default the jaws may turn 5 degrees to either side of the region's direction, and either jaw
// takes an edge of any polarity.
CallerResult<ClampMaxReport> Clamped(const TestImage& image, const ROI_struct* roi,
                                     const MaxClampSettings& settings = {5, 0, 0},
                                     decltype(ovraClampMax3) clamp = ovraClampMax3) {
  return Owned(clamp(image, roi, nullptr, nullptr, nullptr, &settings, nullptr));
}

TEST(Clamp, MeasuresATurnedBarFromAnyDirection) {
  // The bar is turned 3 degrees beyond the region. At 358 it stands at 361, which is why the
  // angles below are compared through a remainder of 360.
  for (const double degrees : {0., 37., 90., 181., 268., 358.}) {
    const TestImage bar = EdgeScene(160, 160, Bar(50.4, degrees + 3));
    for (const auto clamp : {ovraClampMax2, ovraClampMax3}) {
      const auto report = Clamped(bar, Region(degrees), {5, 0, 0}, clamp);
      ASSERT_TRUE(report) << degrees;
      // Without the lines, the angle comes from whole pixels and the points lie far apart.
      EXPECT_NEAR(report->measurement.distance, 50.4, clamp == ovraClampMax3 ? 0.5 : 1.3)
          << degrees;
      EXPECT_NEAR(std::remainder(report->measurement.angle - degrees, 360), 3, 1.5) << degrees;
      EXPECT_NEAR(report->measurement.relativeAngle, -3, 1.5) << degrees;
      // The first jaw lies at the low end of the direction, half of 50.4 before the centre;
      // swapped jaws would give +25.2.
      EXPECT_NEAR(Dot(ScreenDirection(degrees + 3), report->segment.first - kCentre), -25.2, 0.3);
      // Without a calibration the real world is the image itself, so the two distances must match
      // exactly.
      EXPECT_EQ(report->measurement.realWorldDistance, report->measurement.distance);
      EXPECT_FALSE(report->calibrated);
    }
  }
}

TEST(Clamp, MeasuresADiscInARegionThatFollowsThePart) {
  const TestImage disc = EdgeScene(200, 160, DiscDepth({120.4, 70.2}, 24.3));
  // The region moves with the part: its middle goes from (80, 80) to (120, 70), close to the
  // disc's centre, and it turns by 40 degrees. A disc has the same width at every angle, hence the
  // wide tolerance for the angle.
  const CoordinateSystem reference{{80, 80}, 0, 0}, measurement{{120, 70}, 40, 0};
  const auto report =
      Owned(ovraClampMax3(disc, Region(), &reference, &measurement, nullptr, nullptr, nullptr));
  ASSERT_TRUE(report);
  EXPECT_NEAR(report->measurement.distance, 48.6, 0.75);
  EXPECT_NEAR(report->measurement.angle, 40, 5.1);
}

TEST(Clamp, MeasuresATaperAtItsWideEnd) {
  for (const auto& [left, right] : {std::pair{0., 4.}, {0., -4.}, {-3., 3.}, {3., -3.}}) {
    // Each side gets its own normal. The sides are 50 apart at the centre, and the bar widens
    // towards the top or the bottom, depending on the signs.
    const auto depth = [&](PointDouble p) {
      return 25 + std::min(Dot(ScreenDirection(left), p - kCentre),
                           -Dot(ScreenDirection(right), p - kCentre));
    };
    const auto report = Clamped(EdgeScene(160, 160, depth), Region());
    ASSERT_TRUE(report) << left << right;
    // The region ends 30 pixels from the middle, where the sides have moved apart by 30 times the
    // sine of the angle between them: 50 + 30 * sin(4) = 52.1, or 53.1 for 6 degrees.
    const double widest = 50 + 30 * std::abs(ScreenDirection(left - right).y);
    EXPECT_NEAR(report->measurement.distance, widest, 1) << left << right;
  }
}

TEST(Clamp, MeasuresWhatTheRegionCutsAtAnyAngleAndMirrored) {
  struct Case {
    double width, left, right;  // the sides are turned against the region
    double distance, tolerance;
  };
  // The corners of the turned bar are whole pixels, and one that is chipped narrows it.
  for (const Case& c :
       {Case{50, 3, -3, 53.1, 1}, Case{50, 20, 20, 75, 5}, Case{20, 4, -4, 24.2, 1}}) {
    // A full turn in steps of 7.5 degrees, with the sides mirrored at every other step.
    for (int i = 0; i < 48; ++i) {
      const double degrees = 7.5 * i, mirror = i % 2 ? 1 : -1;
      const auto depth = [&](PointDouble p) {
        return c.width / 2 +
               std::min(Dot(ScreenDirection(degrees + mirror * c.left), p - kCentre),
                        -Dot(ScreenDirection(degrees + mirror * c.right), p - kCentre));
      };
      const auto report = Clamped(EdgeScene(160, 160, depth), Region(degrees));
      ASSERT_TRUE(report) << degrees << ' ' << c.left;
      EXPECT_NEAR(report->measurement.distance, c.distance, c.tolerance)
          << degrees << ' ' << c.left;
    }
  }
}

TEST(Clamp, MeasuresCapsThatTheRegionCutsWithEitherKindOfCurves) {
  constexpr MaxClampSettings kBright{12, 1, 2};
  struct Case {
    uint32_t seed;
    double degrees, shift;
    int top, height;
  };
  // The cap is 52 long and 30 high, but no region is higher than 28, so each one cuts it. The
  // turns of up to 7 degrees stay within the range of 12.
  for (const Case& c : {Case{209, 7, 6 / 7.0, 24, 20}, Case{225, -7, 1 / 7.0, 8, 28},
                        Case{266, 4, 0, 12, 24}, Case{300, -7, 6 / 7.0, 10, 20}}) {
    const PointDouble along = ScreenDirection(c.degrees), centre{50 + c.shift, 30 + c.shift};
    const auto depth = [&](PointDouble p) {
      return std::min(26 - std::abs(Dot(along, p - centre)),
                      15 - std::abs(Cross(along, p - centre)));
    };
    const TestImage cap = EdgeScene(100, 60, depth, c.seed, /*noise=*/3);
    const AutoROI roi =
        RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {4, c.top, 95, c.top + c.height, 0}}});
    for (const int32_t subPixel : {0, 1}) {
      const CurveOptions curves{0, 60, 1, 12, 5, 5, 10, 0, subPixel};
      const auto report =
          Owned(ovraClampMax3(cap, roi, nullptr, nullptr, &curves, &kBright, nullptr));
      ASSERT_TRUE(report) << c.seed << ' ' << subPixel;
      EXPECT_NEAR(report->measurement.distance, 52, 3) << c.seed << ' ' << subPixel;
    }
  }
}

TEST(Clamp, PolaritiesChooseAmongTheEdges) {
  // Two bright bars with a gap of 30 between them.
  const TestImage bars =
      EdgeScene(160, 160, [](PointDouble p) { return std::min(Bar(80, 0)(p), -Bar(30, 0)(p)); });
  struct Case {
    uint32_t first, second;
    double distance;
  };
  // Along the region the edges lie at about 40, 65, 95 and 120, brightening at the first and
  // third. So 1 and 2 span 120 - 40 = 80, 2 and 1 just the gap of 95 - 65 = 30, and 1 and 1 give
  // 95 - 40 = 55.
  for (const auto [first, second, distance] :
       {Case{0, 0, 80}, Case{1, 2, 80}, Case{2, 1, 30}, Case{1, 1, 55}, Case{2, 0, 55}}) {
    const auto report = Clamped(bars, Region(), {5, first, second});
    ASSERT_TRUE(report) << first << second;
    EXPECT_NEAR(report->measurement.distance, distance, 0.5) << first << second;
  }
}

TEST(Clamp, MeasuresInTheRealWorld) {
  const TestImage bar = EdgeScene(160, 160, Bar(50, 45));
  // A failed or uncalibrated measurement becomes 0, which no expected width below can match.
  const auto realWidth = [&] {
    const auto report = Clamped(bar, Region(45));
    return report && report->calibrated ? report->measurement.realWorldDistance : 0;
  };
  const CalibrationGrid square{0.5, 0.5, 0}, oblong{0.5, 1, 0};
  // Turning or flipping the axes must not change a length: 50 pixels at 0.5 each stay 25.
  for (const uint32_t orientation : {0, 1}) {
    const CoordinateSystem turned{{0, 0}, 20, orientation};
    ASSERT_TRUE(ovraSetSimpleCalibration(bar, 0, 0, &square, &turned));
    EXPECT_NEAR(realWidth(), 25, 0.25) << orientation;
    ASSERT_TRUE(ovraSetSimpleCalibration2(bar, &square) &&
                ovraCalibrationSetAxisInfo(bar, &turned));
    EXPECT_NEAR(realWidth(), 25, 0.25) << orientation << ", model";
  }
  // In so low a region, the angle of the hull is 4 degrees off.
  const TestImage turned = EdgeScene(160, 160, Bar(100, 14));
  ASSERT_TRUE(ovraSetSimpleCalibration(turned, 0, 0, &square, nullptr));
  const AutoROI low = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {20, 72, 140, 88, AngleWord(0)}}});
  const auto onEdges = Clamped(turned, low, {25, 0, 0});
  ASSERT_TRUE(onEdges);
  // The tolerance is a tenth of a pixel, which the angle of the hull alone could not meet.
  EXPECT_NEAR(onEdges->measurement.realWorldDistance, 50, 0.05);

  const TestImage plain(OVRA_IMAGE_U8, 160, 160);
  // The copied calibration replaces the one on the bar. With y scaled twice as much as x, the
  // normal at 45 degrees has length sqrt(0.5 / 0.25 + 0.5) = sqrt(2.5) in real units, which
  // divides the 50 pixels.
  ASSERT_TRUE(ovraSetSimpleCalibration2(plain, &oblong) && ovraCopyCalibrationInfo(bar, plain));
  EXPECT_NEAR(realWidth(), 50 / std::sqrt(2.5), 0.1);

  ShiftedCalibration notLinear({300, -20});
  Calibrate(bar, notLinear);
  // The valid case must run first, since the limit is not lifted again. Once it applies, the clamp
  // still succeeds but reports plain pixels, so the shift of 300 drops to 0.
  for (const bool holds : {true, false}) {
    if (!holds) notLinear.validBelowX = 380;
    const auto report = Clamped(bar, Region(45), {5, 0, 0}, ovraClampMax2);
    ASSERT_TRUE(report);
    EXPECT_EQ(report->calibrated, holds);
    EXPECT_NEAR(report->measurement.distance, 50, 0.5);
    EXPECT_NEAR(report->segment.realWorldFirst.x - report->segment.first.x, holds ? 300 : 0, 1e-9);
  }
}

TEST(Clamp, MeasuresAnAlignedBarUnderAPerspective) {
  // Rows and columns are then not perpendicular in the corrected image.
  SceneView target({.pitch = 15, .width = 160, .height = 160, .tiltX = 0.2, .tiltY = 0.2});
  for (const double degrees : {0., 90., 180., 270.}) {
    const TestImage bar = EdgeScene(160, 160, Bar(50, degrees));
    ASSERT_TRUE(ovraLearnPerspectiveCalibration(bar, bar, target.points()));
    const auto report = Clamped(bar, Region(degrees));
    ASSERT_TRUE(report) << degrees;
    EXPECT_TRUE(report->calibrated);
    EXPECT_NEAR(report->measurement.distance, 50, 0.2) << degrees;
  }
}

TEST(Clamp, MeasuresWithoutAnAngleRangeOnEitherSideOfZero) {
  // A region's angle is kept in [0, 360), so these two lie at opposite ends of that range although
  // they are 0.04 degrees apart.
  for (const double degrees : {-0.02, 0.02}) {
    const auto report = Clamped(EdgeScene(160, 160, Bar(50, 0)), Region(degrees), {0, 0, 0});
    ASSERT_TRUE(report) << degrees;
    EXPECT_NEAR(report->measurement.distance, 50, 0.3) << degrees;
  }
}

TEST(Clamp, TellsWhyItCannotMeasure) {
  const auto outcome = [](auto depth, const ROI_struct* roi, double range = 5) {
    return Outcome(bool(Clamped(EdgeScene(160, 160, depth), roi, {range, 0, 0})));
  };
  EXPECT_EQ(outcome(Bar(50, 0), RegionOf({{OVRA_CONTOUR_RECT, {20, 50, 140, 110}}})), kBadRegion);
  EXPECT_EQ(outcome(Bar(500, 0), Region()), kNoCurveFound);
  // A single straight edge yields a curve, but its points spread in one direction only, which
  // leaves no hull to clamp.
  EXPECT_EQ(outcome(HalfPlaneDepth(kCentre, 0), Region()), kClampNoEdges);
  // The bar is turned far beyond the range, yet the region cuts corners into it that the jaws can
  // touch.
  EXPECT_EQ(outcome(Bar(50, 20), Region()), kSuccess);
  EXPECT_EQ(outcome(Bar(50, 20), Region(), INFINITY), kSuccess);
  // No angle lies within a range that is not a number or is negative, so the hull is found but
  // every angle is refused.
  EXPECT_EQ(outcome(Bar(50, 0), Region(), NAN), kClampNoEdgesWithinAngle);
  EXPECT_EQ(outcome(Bar(50, 0), Region(), -1e300), kClampNoEdgesWithinAngle);
}

TEST(Clamp, DrawsWhatIsAskedForIntoItsGroup) {
  const TestImage bar = EdgeScene(160, 160, Bar(50, 0));
  const CoordinateSystem system{};
  const CurveOptions curves{0, 75, 0, 10, 10, 10, 5, 0, 0};
  const MaxClampSettings settings{5, 0, 0};
  const HostArray<char> name = HostText("jaws");
  // The four colours differ in blue, so each drawn item can be traced to its setting. The fourth
  // switch is off, and its 4 must not appear.
  const GW_ClampOverlaySettings overlay{
      true, true, true, false, {1, 0, 0, 0}, {2, 0, 0, 0}, {3, 0, 0, 0}, {4, 0, 0, 0}, name};
  ClampMeasurement values;
  ClampSegment segment;
  uint32_t calibrated;
  HostError error;
  GW_ClampMax_v2(bar.ref(), HostRegion(Region()), &system, &system, &curves, &settings, &overlay,
                 &values, &segment, &calibrated, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_NEAR(values.distance, 50, 0.1);
  // Called for its drawing: without overlay settings the items go into a second group, in colours
  // whose blue is 0.
  ASSERT_TRUE(Clamped(bar, Region()));

  const Overlay drawn = OverlayOf(bar);
  ASSERT_EQ(drawn.groups.size(), 2u);
  for (const OverlayGroup& group : drawn.groups) {
    std::vector<int> blues;
    for (const OverlayItem& item : group.items) blues.push_back(item.colour.blue);
    if (group.name == "jaws") {
      // The order counts as well, since it is the order in which the items are drawn.
      EXPECT_THAT(blues, testing::ElementsAre(2, 2, 1, 3, 3));
    } else {
      EXPECT_THAT(blues, testing::AllOf(testing::SizeIs(testing::Ge(4u)), testing::Each(0)));
    }
  }
}

}  // namespace
