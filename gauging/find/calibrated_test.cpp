// The tools under a calibration.
#include "gauging/straightedge/straight_edges.h"
#include "ovra/clamp.h"
#include "ovra/find.h"
#include "testing/attached_calibration.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/edge_scenes.h"
#include "testing/instruments.h"

namespace {

// A pixel is half a unit, and the y axis is mirrored. Rows are shifted along a parabola by `bend`.
struct BentCalibration final : StandInCalibration {
  // Without a bend the calibration reports itself as a simple one, so the same tests can run on a
  // linear and on a bent mapping.
  explicit BentCalibration(double by) : bend(by) {
    facts_.kind = bend == 0 ? CalibrationKind::kSimple : CalibrationKind::kMicroplane;
    facts_.mapping = {{-5, -105}, {0.5, 0.5}};
  }

  // The shift depends on the pixel row in both directions, which makes them exact inverses. With a
  // bend of 0.001, pixel (100, 200) is shifted by 10 and becomes (55, -100); on the way back the
  // row is 200 again, and 2 * 55 - 10 gives 100.
  bool Transform(PointDouble& p, Towards direction) const override {
    const double row = direction == Towards::kPixels ? -2 * p.y : p.y;
    const double shift = bend * (row - 100) * (row - 100);
    p = direction == Towards::kPixels ? PointDouble{2 * p.x - shift, row}
                                      : PointDouble{(p.x + shift) / 2, -row / 2};
    // The point is converted even where this is false. Rows from validAbove to validBelow, both
    // included, count as failed; at the default of infinity for both, each finite row holds.
    return row < validAbove || row > validBelow;
  }

  double bend, validAbove = INFINITY, validBelow = INFINITY;
};

class CalibratedTools : public testing::Test {
 protected:
  // `depth` takes and gives real-world units.
  TestImage SceneOf(const BentCalibration& calibration, auto depth) {
    TestImage image = EdgeScene(200, 200, [&](PointDouble p) {
      calibration.Transform(p, Towards::kRealWorld);
      // A pixel is half a unit, so a depth in units is doubled to become one in pixels.
      return 2 * depth(p);
    });
    Calibrate(image, calibration);
    return image;
  }

  const BentCalibration linear_{0}, bent_{0.001};
};

// The disc has its centre at pixel (100, 100) and a radius of 60 pixels. Row 100 is where the
// parabola has its vertex, so the bend leaves the centre in place.
TEST_F(CalibratedTools, EdgesLieInBothPlanes) {
  for (const BentCalibration* calibration : {&linear_, &bent_}) {
    const auto disc = DiscDepth({50, -50}, 30);
    const TestImage image = SceneOf(*calibration, disc);
    // The line begins and ends outside the image, the polyline has a corner inside the disc, and
    // the ring is centred on the disc's edge, which it therefore crosses.
    for (const TestContour& contour : {TestContour{OVRA_CONTOUR_LINE, {100, -20, 100, 220}},
                                       {OVRA_CONTOUR_POLYLINE, {10, 20, 100, 100, 190, 60}},
                                       {OVRA_CONTOUR_ANNULUS, {160, 100, 20, 30, 0, 0}}}) {
      const auto list = Owned(ovraEdgeTool3(image, RegionOf({contour}), OVRA_PROCESS_ALL, nullptr));
      ASSERT_GE(list->edgeCount, 2u);
      EXPECT_TRUE(list->conversionOk);
      for (const EdgeInfo& edge : std::span(list->edges, list->edgeCount)) {
        PointDouble real = ToDouble(edge.point);
        calibration->Transform(real, Towards::kRealWorld);
        // The two points of an edge must belong together: the pixel position, converted here, has
        // to give the real-world one.
        EXPECT_LT(PointLength(real - ToDouble(edge.realWorldPoint)), 0.001);
        EXPECT_NEAR(disc(real), 0, 0.1);
        // Without a bend each step along the path is half as long in the real world. The bend
        // slants steps across the rows, by up to 2 * 0.001 * 100 = 0.2 pixels a row at the top of
        // the image, so the ratio may stray further there.
        EXPECT_NEAR(edge.realWorldPosition / edge.position, 0.5, calibration->bend * 50 + 0.005);
      }
    }
    const auto hole = Owned(
        ovraFindCircularEdge2(image, RegionOf({{OVRA_CONTOUR_ANNULUS, {100, 100, 40, 80, 0, 0}}}),
                              nullptr, nullptr, nullptr, nullptr));
    EXPECT_LT(PointLength(ToDouble(hole->result.realCenter) - PointDouble{50, -50}), 0.03);
    EXPECT_NEAR(hole->result.realRadius, 30, 0.03);
    // The tolerance is twice that of the real centre, as a unit is two pixels.
    EXPECT_LT(PointLength(ToDouble(hole->result.center) - PointDouble{100, 100}), 0.06);
    EXPECT_NEAR(hole->result.radius, 60, 0.1);
  }
}

TEST_F(CalibratedTools, ABentEdgeIsStraightInTheRealWorld) {
  const auto depth = HalfPlaneDepth({50, -50}, 4);
  for (const BentCalibration* calibration : {&linear_, &bent_}) {
    const TestImage image = SceneOf(*calibration, depth);
    for (uint32_t mode = 0; mode <= 4; ++mode) {
      SCOPED_TRACE(testing::Message() << "bend " << calibration->bend << ", mode " << mode);
      StraightEdgeOptions options = kDefaultStraightEdgeOptions;
      options.mode = mode;
      const auto report =
          Owned(ovraFindEdge2(image, RegionOf({{OVRA_CONTOUR_RECT, {40, 30, 160, 170}}}), nullptr,
                              nullptr, nullptr, &options));
      ASSERT_EQ(report->numStraightEdges, 1u);
      const StraightEdge_QBX& line = report->straightEdges[0];
      // The modes from voting on are held to a whole unit only, the earlier ones to a few
      // hundredths.
      const double tolerance = mode < OVRA_VOTE ? 0.03 : 1;
      EXPECT_NEAR(depth(ToDouble(line.realStart)), 0, tolerance);
      EXPECT_NEAR(depth(ToDouble(line.realEnd)), 0, tolerance);
      if (mode <= OVRA_VOTE) {
        EXPECT_NEAR(depth(ToDouble(line.usedEdges->realWorldPoint)), 0, 0.1);
      }
      // The half plane is turned by 4 degrees in the real world, whose y axis is mirrored, so on
      // the screen the angle has the other sign.
      EXPECT_NEAR(line.angle, -4, 1.1);
      EXPECT_GT(line.score, 200);
    }
  }
}

TEST_F(CalibratedTools, AFailedConversionConcernsOnlyItsLine) {
  struct Case {
    double bend, validAbove, validBelow;
    int failing;
  };
  for (const Case& c : {Case{0, 55, 65, 1}, Case{0.001, 55, 65, 1}, Case{0.001, 65, INFINITY, 2}}) {
    BentCalibration partly(c.bend);
    partly.validAbove = c.validAbove, partly.validBelow = c.validBelow;
    const auto rake =
        Owned(ovraRake2(SceneOf(partly, HalfPlaneDepth({50, 0}, 0)),
                        RegionOf({{OVRA_CONTOUR_RECT, {40, 50, 160, 70}}}), 0, 0, 10, nullptr));
    for (int i = 0; i < 3; ++i)
      EXPECT_EQ(rake->lineResults[i].result.conversionOk, i != c.failing) << c.validBelow;
  }
}

// A target that is tilted and turned, so that the corrected image is not parallel to the image.
class LearntCalibration : public testing::TestWithParam<std::tuple<bool, uint32_t>> {
 protected:
  // The parameters choose between a lens model and plain perspective, and between the two
  // orientations of the axes. The dots are turned in both cases, and get barrel distortion only
  // with the lens.
  LearntCalibration() {
    const auto [lens, orientation] = GetParam();
    SceneView dots({.turn = 0.3, .barrel = lens ? 0.04 : 0, .rational = true});
    const DistortionOptions rational{1, 0, 0};
    const CoordinateSystem axes{{100, 90}, 20, orientation};
    EXPECT_TRUE(lens ? ovraLearnDistortionModel(target_, target_, dots.points(), &rational, 1)
                     : ovraLearnPerspectiveCalibration(target_, target_, dots.points()));
    EXPECT_TRUE(ovraCalibrationSetAxisInfo(target_, &axes));
    // Must follow the axis info, because the origin, angle and orientation set there decide the
    // real-world coordinates.
    middle_ = RealWorldOf(target_, kMiddle);
  }

  // `depth` takes and gives real-world units, which are about three pixels.
  TestImage SceneOf(auto depth) const {
    // The factor of 3 brings the depth from units to roughly pixels; it need not be exact, since
    // the edge stays where the depth is 0.
    TestImage image =
        EdgeScene(320, 240, [&](PointDouble p) { return 3 * depth(RealWorldOf(target_, p)); });
    EXPECT_TRUE(ovraCopyCalibrationInfo(image, target_));
    return image;
  }
  // Of the real-world line that runs through the middle at this angle on the screen.
  PointDouble NormalOf(double degrees) const {
    // An angle on the screen does not carry over to a tilted plane. So a step of one pixel at that
    // angle is converted at both ends, and its real-world direction is turned and brought to
    // length 1.
    const PointDouble along = RealWorldOf(target_, kMiddle + ScreenDirection(degrees)) - middle_;
    return QuarterTurnClockwise(along) / PointLength(along);
  }
  static auto Clamped(const TestImage& image, decltype(ovraClampMax3) clamp) {
    const AutoROI region =
        RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {90, 80, 230, 160, AngleWord(33)}}});
    return Owned(clamp(image, region, nullptr, nullptr, nullptr, nullptr, nullptr));
  }

  // Off the pixel grid in both coordinates, so that the shapes centred here do not line up with
  // whole pixels.
  static constexpr PointDouble kMiddle{160.3, 119.6};
  // Holds the calibration only; the scenes are drawn into images of their own, which get a copy of
  // it.
  TestImage target_{OVRA_IMAGE_U8, 320, 240};
  PointDouble middle_;
};

// A radius of 10 units is about 30 pixels, well between the ring's radii of 15 and 50. The clamp
// has to find the diameter of 20.
TEST_P(LearntCalibration, GaugesADisc) {
  const TestImage disc = SceneOf(DiscDepth(middle_, 10));
  const auto circle = Owned(
      ovraFindCircularEdge2(disc, RegionOf({{OVRA_CONTOUR_ANNULUS, {160, 120, 15, 50, 0, 0}}}),
                            nullptr, nullptr, nullptr, nullptr));
  EXPECT_LT(PointLength(ToDouble(circle->result.realCenter) - middle_), 0.02);
  EXPECT_NEAR(circle->result.realRadius, 10, 0.02);
  const auto clamp = Clamped(disc, ovraClampMax3);
  ASSERT_TRUE(clamp && clamp->calibrated);
  EXPECT_NEAR(clamp->measurement.realWorldDistance, 20, 0.25);
}

// The bar runs at 125 degrees on the screen, so its width is measured at 35. The clamp's region is
// turned by 33 and thus lies 2 degrees askew to the bar.
TEST_P(LearntCalibration, GaugesABar) {
  const auto depth = BarDepth(middle_, NormalOf(125), 20);
  const TestImage bar = SceneOf(depth);
  for (const auto clamp : {ovraClampMax2, ovraClampMax3}) {
    const auto report = Clamped(bar, clamp);
    ASSERT_TRUE(report && report->calibrated);
    EXPECT_NEAR(report->measurement.realWorldDistance, 20, clamp == ovraClampMax3 ? 0.1 : 0.3);
    EXPECT_NEAR(report->measurement.angle, 35, 1);
  }
  // Centred at (135, 140), close to one side of the bar. The other side is about 60 pixels away
  // and the region only 50 wide, so a single edge is expected.
  const AutoROI side = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {110, 90, 160, 190, AngleWord(33)}}});
  for (uint32_t mode = 0; mode <= OVRA_PROJECT_STRONGEST; ++mode) {
    StraightEdgeOptions options = kDefaultStraightEdgeOptions;
    options.mode = mode;
    const auto report = Owned(ovraFindEdge2(bar, side, nullptr, nullptr, nullptr, &options));
    ASSERT_EQ(report->numStraightEdges, 1u) << mode;
    for (const PointFloat end : {report->straightEdges->realStart, report->straightEdges->realEnd})
      EXPECT_NEAR(depth(ToDouble(end)), 0, mode < OVRA_VOTE ? 0.04 : 0.7) << mode;
  }
}

// Walks each contour corner by corner up to the second edge and compares the lengths with the
// positions that the tool reports. A joint between two pieces that was left out or counted twice
// would show in the sum.
TEST_P(LearntCalibration, PositionsRunOnFromPieceToPiece) {
  const TestImage image = SceneOf(HalfPlaneDepth(middle_, 35));
  std::vector<PointDouble> frame{{80, 60}, {240, 60}, {240, 180}, {80, 180}, {80, 60}}, ring;
  // The outer arc is followed forwards and the inner one backwards, with a straight joint of 50
  // pixels between them at 180 degrees. Chords of one degree are close enough to the arcs.
  for (int degrees = 0; degrees <= 180; ++degrees)
    ring.push_back(PointDouble{160, 120} + 90 * ScreenDirection(degrees));
  for (int degrees = 180; degrees >= 0; --degrees)
    ring.push_back(PointDouble{160, 120} + 40 * ScreenDirection(degrees));
  const std::pair<TestContour, std::vector<PointDouble>> paths[] = {
      {{OVRA_CONTOUR_RECT, {80, 60, 240, 180}}, frame},
      {{OVRA_CONTOUR_ANNULUS, {160, 120, 40, 90, 0, 180000}}, ring}};
  for (const auto& [contour, corners] : paths) {
    const auto list = Owned(ovraEdgeTool3(image, RegionOf({contour}), OVRA_PROCESS_ALL, nullptr));
    ASSERT_EQ(list->edgeCount, 2u);
    const PointDouble last = ToDouble(list->edges[1].point);
    double walked = 0, realWalked = 0;
    for (size_t i = 1;; ++i) {
      // Ends the walk with a failure, not past the last corner, if the edge lies on none of the
      // sides.
      ASSERT_LT(i, corners.size());
      const double toLast = PointLength(last - corners[i - 1]);
      const double side = PointLength(corners[i] - corners[i - 1]);
      // The edge is on this side if the ways to both its ends add up to its length, give or take
      // 0.05. A straight edge crosses a side once, so the second edge cannot be on the first side.
      const bool isReached = toLast + PointLength(corners[i] - last) < side + 0.05 && i > 1;
      const PointDouble end = isReached ? last : corners[i];
      walked += isReached ? toLast : side;
      // Only the ends are converted, so a side that the lens bends counts as its chord; the
      // tolerance of 0.4 units has to cover that.
      realWalked += PointLength(RealWorldOf(image, end) - RealWorldOf(image, corners[i - 1]));
      if (isReached) break;
    }
    EXPECT_NEAR(list->edges[1].position, walked, 1);
    EXPECT_NEAR(list->edges[1].realWorldPosition, realWalked, 0.4);
  }
}

INSTANTIATE_TEST_SUITE_P(LensAndOrientation, LearntCalibration,
                         testing::Combine(testing::Bool(), testing::Values(0u, 1u)));

}  // namespace
