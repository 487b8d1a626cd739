/*
 * Checks arcs and readings against dials drawn with the needle at a known angle. Arcs are made
 * from three points or from two lines and then passed to the reader; the last test collects scales
 * that are refused. Drawn angles grow counterclockwise, against the run of the arc.
 */
#include "gw/instruments.h"
#include "testing/checks.h"
#include "testing/instruments.h"
#include "testing/point_checks.h"

namespace {

constexpr PointFloat kBase{100, 100};

CallerResult<MeterArc> ArcOf(PointFloat base, PointFloat start, PointFloat end,
                             uint32_t needle = OVRA_DARK_NEEDLE) {
  return Owned(ovraGetMeterArc(needle, OVRA_METER_FROM_POINTS, nullptr, base, start, end));
}

TEST(Meter, ReadsAScaleOfThreeQuartersOfATurn) {
  const auto arc = ArcOf(kBase, {40, 160}, {160, 160});
  ASSERT_TRUE(arc);
  for (const double percent : {0., 12.3, 50., 71.7, 100.}) {
    // The scale runs clockwise from the lower left, 225 degrees, through 270 degrees to -45, which
    // makes 2.7 degrees a percent.
    const double degrees = 225 - 2.7 * percent;
    double reading;
    PointFloat tip;
    ASSERT_TRUE(
        ovraReadMeter(DialImage(200, ToDouble(kBase), 90, degrees), arc.get(), &reading, &tip));
    EXPECT_NEAR(reading, percent, 0.7);
    // 84.85 is the radius, 60 times the square root of 2.
    EXPECT_THAT(tip, NearPoint(ToDouble(kBase) + 84.85 * ScreenDirection(degrees), 2.5f));
  }
}

TEST(Meter, TheBaseMayLieBetweenPixels) {
  const PointDouble base{100.9, 100.9};
  const auto arc = ArcOf(ToFloat(base), {20, 100.9f}, {181.8f, 100.9f});
  for (const double degrees : {20, 32, 56, 80}) {
    double reading;
    PointFloat tip;
    ASSERT_TRUE(ovraReadMeter(DialImage(200, base, 80, degrees), arc.get(), &reading, &tip));
    EXPECT_THAT(tip, NearPoint(base + 80.9 * ScreenDirection(degrees), 1.2f)) << degrees;
  }
}

TEST(Meter, TwoLinesGiveTheBaseAndAClockwiseArc) {
  // The lines meet at (100, 100). The first tip alone gives the radius of 50; the second, 20 from
  // the base, only sets a direction, so the arc ends at (150, 100).
  const AutoROI lines =
      RegionOf({{OVRA_CONTOUR_LINE, {70, 60, 85, 80}}, {OVRA_CONTOUR_LINE, {120, 100, 110, 100}}});
  const auto arc =
      Owned(ovraGetMeterArc(OVRA_BRIGHT_NEEDLE, OVRA_METER_FROM_ROI, lines, {}, {}, {}));
  ASSERT_TRUE(arc);
  EXPECT_EQ(arc->needleBase, kBase);
  const std::span points(arc->arcCoordinates, arc->numOfArcCoordinates);
  EXPECT_THAT(points.front(), NearPoint({70, 60}));
  EXPECT_THAT(points.back(), NearPoint({150, 100}));
  for (const PointFloat p : points) {
    EXPECT_NEAR(PointLength(ToDouble(p) - ToDouble(kBase)), 50, 0.51);
    EXPECT_LE(p.y, 100);
  }

  const HostArray<PointFloat> hostArc, circle;
  PointFloat base, tip;
  double reading;
  HostError error;
  GW_GetMeter(HostArray<Point_struct>{{70, 60}, {85, 80}},
              HostArray<Point_struct>{{120, 100}, {110, 100}}, &base, hostArc, circle, &error);
  EXPECT_THAT(hostArc.elements(), testing::ElementsAreArray(points));
  // A quarter of n points makes a circle of 4n - 2.
  EXPECT_EQ(circle.elements().size() % 4, 2u);
  // Only row 100 is bright, so the last point of the arc, level with the base, matches best.
  const TestImage bright = GeneratedImage<PixelI16>(200, 200, [](int, int y) { return y == 100; });
  GW_ReadMeter(bright.ref(), &base, hostArc, OVRA_BRIGHT_NEEDLE, &tip, &reading, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(reading, 100);
}

TEST(Meter, RefusesScalesWithoutAnAngleOrASize) {
  struct Case {
    PointFloat base, start, end;
    Status status;
  };
  // In turn: start on the base; a radius of 0.3, below the least of a third; two sweeps that are
  // NaN; and two traces that never reach the centre column, one of infinite radius, one where
  // floats are 64 apart and a step of 1 is lost.
  for (const auto& [base, start, end, status] : {
           Case{kBase, kBase, {0, 0}, kTooFewPoints},
           Case{kBase, {100.3f, 100}, {0, 0}, kTooFewPoints},
           Case{{NAN, 0}, {9, 9}, {0, 9}, kTooFewPoints},
           Case{kBase, {9, 9}, {NAN, 0}, kTooFewPoints},
           Case{kBase, {INFINITY, 0}, {0, 0}, kCountTooLarge},
           Case{{1e9f, 0}, {1e9f, 500}, {0, 0}, kCountTooLarge},
       }) {
    EXPECT_EQ(Outcome(bool(ArcOf(base, start, end))), status);
  }
  const auto fromLines = [](const TestContour& second) {
    const AutoROI roi = RegionOf({{OVRA_CONTOUR_LINE, {0, 0, 5, 5}}, second});
    return Outcome(ovraGetMeterArc(0, OVRA_METER_FROM_ROI, roi, {}, {}, {}));
  };
  EXPECT_EQ(fromLines({OVRA_CONTOUR_LINE, {9, 0, 14, 5}}), kLinesDoNotIntersect);
  EXPECT_EQ(fromLines({OVRA_CONTOUR_RECT, {9, 0, 14, 7}}), kMeterBadRegion);

  const auto read = [](const CallerResult<MeterArc>& arc) {
    double reading;
    PointFloat tip;
    return Outcome(ovraReadMeter(TestImage(OVRA_IMAGE_U8, 200, 200), arc.get(), &reading, &tip));
  };
  // Start and end lie in the same direction, so the sweep is 0. Below, mode 2 passes into the arc
  // and is refused on reading.
  EXPECT_EQ(read(ArcOf(kBase, {150, 100}, {160, 100})), kDivisionByZero);
  EXPECT_EQ(read(ArcOf(kBase, {150, 100}, {0, 0}, /*needle=*/2)), kMeterBadMode);
}

}  // namespace
