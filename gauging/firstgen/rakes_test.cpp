/*
 * Runs the rakes on generated images whose edges are known in advance: a bar, a disc and a half
 * plane. The cases cover how many paths are searched, which of them have edges, the direction of
 * the search, the arrays of the host and the order of the argument checks. Most calls go through
 * the ovra functions; one goes through GW_Rake.
 */
#include "geometry/solvers/directions.h"
#include "gw/rakes_v1.h"
#include "testing/checks.h"
#include "testing/edge_scenes.h"
#include "testing/point_checks.h"

namespace {

constexpr RakeOptions_v1 kUnbiased{40, 4, 2, 5, OVRA_LOCATE_DERIVATIVE_PEAK, 1};
constexpr PointDouble kCentre{50, 40};

// A bar from x = 20 to 60 that begins in row 8.
TestImage Bar() {
  // Its sides lie between two pixels, so the tests expect 19.5 and 59.5.
  return GeneratedImage<PixelU16>(
      80, 30, [](int x, int y) { return y >= 8 && x >= 20 && x < 60 ? 900 : 0; });
}
AutoROI Sector(int inner, int outer, int startDegrees, int endDegrees) {
  // The region stores angles in thousandths of a degree. The centre repeats kCentre, from which
  // the tests measure.
  return RegionOf(
      {{OVRA_CONTOUR_ANNULUS, {50, 40, inner, outer, 1000 * startDegrees, 1000 * endDegrees}}});
}

TEST(FirstRake, CountsOnlyTheLinesThatMeetTheImage) {
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, {-10, -5, 75, 15}}});
  const auto report =
      Owned(ovraRake(Bar(), roi, OVRA_RIGHT_TO_LEFT, OVRA_SELECT_ALL_EDGES, &kUnbiased));
  ASSERT_TRUE(report);
  ASSERT_EQ(report->lineCount, 4);
  EXPECT_THAT(report->lines[0], NearLine({75, 0}, {-9, 0}));
  ASSERT_EQ(report->pathsWithEdgesCount, 2);
  EXPECT_EQ(report->pathsWithEdges[1], 3);
  // The search runs from right to left and thus meets the right side of the bar first.
  EXPECT_THAT(report->firstEdges[1], NearPoint({59.5, 15}));
  EXPECT_THAT(report->lastEdges[1], NearPoint({19.5, 15}));
  ASSERT_EQ(report->allEdges[0].edgeCount, 2);
  EXPECT_THAT(report->allEdges[0].edges[1], NearPoint({19.5, 10}));

  const auto firsts =
      Owned(ovraRake(Bar(), roi, OVRA_LEFT_TO_RIGHT, OVRA_SELECT_FIRST_EDGE, nullptr));
  EXPECT_EQ(firsts->firstEdgeCount, 2);
  EXPECT_EQ(firsts->lastEdgeCount, 0);
  EXPECT_NE(firsts->lastEdges, nullptr);
}

TEST(FirstRake, FillsTheHostsNestedArrays) {
  HostRegion roi(RegionOf({{OVRA_CONTOUR_RECT, {5, 7, 75, 9}}}));
  const GW_EdgeParameters parameters{40, 4, 2};
  const GW_SubpixelSettings subpixel{3, 0};
  // The point in last is a marker: it must survive, as only first edges are asked for.
  const HostArray<PointFloat> first, last{{7, 7}};
  const HostArray<GWHandle> all;
  const HostArray<int32_t> indices;
  const HostArray<SearchLine> lines;
  HostError error;
  // Values below their range act as the nearest valid ones: selection -1 means first edges,
  // direction -1 left to right and spacing 0 means 1. That gives rows 7, 8 and 9, of which row 7
  // lies above the bar.
  GW_Rake(Bar().ref(), roi, &parameters, &subpixel, /*selection=*/-1, /*direction=*/-1,
          /*spacing=*/0, first, last, all, indices, lines, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(lines.elements().size(), 3u);
  EXPECT_EQ(indices.elements(), (std::vector{1, 2}));
  EXPECT_THAT(last.elements(), testing::ElementsAre(NearPoint({7, 7})));
  ASSERT_EQ(all.elements().size(), 2u);
  EXPECT_THAT(HostElements<PointFloat>(all.elements()[1])[0], NearPoint({19.5, 9}));
  // The outer array holds the inner ones as plain handles, so they are disposed of one by one.
  for (const GWHandle edges : all.elements()) DisposeHandle(edges);
}

TEST(FirstSpoke, StaysInItsSector) {
  const TestImage disc = EdgeScene(100, 80, DiscDepth(kCentre, 22));
  const SpokeOptions_v1 options{40, 4, 2, 7.5, OVRA_LOCATE_DERIVATIVE_PEAK, 1};
  const auto report = Owned(
      ovraSpoke(disc, Sector(8, 35, 330, 40), OVRA_INWARDS, OVRA_SELECT_FIRST_EDGE, &options));
  ASSERT_TRUE(report);
  // The sector spans 70 degrees; 70 / 7.5 is 9.33, so ten spokes fit, from -30 to 37.5 degrees.
  ASSERT_EQ(report->firstEdgeCount, 10);
  for (int i = 0; i < 10; ++i) {
    const PointDouble edge = ToDouble(report->firstEdges[i]) - kCentre;
    EXPECT_NEAR(PointLength(edge), 22, 0.4);
    // remainder maps 330 to -30, to match the expected angles across zero. The tolerance allows
    // for whole pixels: one pixel at radius 22 is about 2.6 degrees.
    EXPECT_NEAR(std::remainder(AngleOfVectorDegrees(edge), 360), -30 + 7.5 * i, 3.5);
    EXPECT_GT(PointLength(ToDouble(report->lines[i].start) - kCentre), 33);
  }
}

TEST(FirstSpoke, SearchesBothSidesOfASectorButNoSpokeOfARingTwice) {
  const TestImage disc = EdgeScene(100, 80, DiscDepth(kCentre, 22));
  const auto spokeCount = [&](int start, int end) {
    return Owned(ovraSpoke(disc, Sector(8, 35, start, end), OVRA_OUTWARDS, 0, nullptr))->lineCount;
  };
  // Many start angles are tried because rounding could add or lose a spoke at some of them. Those
  // from 273 on make the sector pass zero; equal angles mean a whole ring.
  for (int start = 0; start < 360; start += 7) {
    EXPECT_EQ(spokeCount(start, (start + 90) % 360), 19) << start;
    EXPECT_EQ(spokeCount(start, start), 72) << start;
  }
}

TEST(FirstConcentricRake, WalksItsSectorEitherWayAndSkipsArcsThatLeaveTheImage) {
  // Bright from 60 degrees to 240.
  const TestImage image = EdgeScene(100, 80, HalfPlaneDepth(kCentre, 150));
  const auto search = [&](const AutoROI& roi, uint32_t direction) {
    return Owned(ovraConcentricRake(image, roi, direction, OVRA_SELECT_ALL_EDGES, &kUnbiased));
  };
  for (const auto& [direction, degrees] :
       {std::pair{OVRA_COUNTER_CLOCKWISE, 60}, {OVRA_CLOCKWISE, 240}}) {
    // Radii 20, 25, 30 and 35 fit. At 40 the arc reaches row 80 below the centre, one past the
    // last row. Counter-clockwise from 20 degrees the first edge is at 60; clockwise from 290 it
    // is at 240.
    const auto report = search(Sector(20, 500000, 20, 290), direction);
    ASSERT_TRUE(report);
    ASSERT_EQ(report->arcCount, 4);
    EXPECT_THAT(report->arcs[0], testing::FieldsAre(testing::FieldsAre(20, 30, 40, 40), 20, 290));
    ASSERT_EQ(report->firstEdgeCount, 4);
    for (const PointFloat edge : std::span(report->firstEdges, 4))
      EXPECT_NEAR(AngleOfVectorDegrees(ToDouble(edge) - kCentre), degrees, 1);
  }
  // This sector lies wholly in the bright half and has no edge.
  EXPECT_EQ(search(Sector(20, 30, 90, 200), OVRA_CLOCKWISE)->firstEdgeCount, 0);
  EXPECT_EQ(search(Sector(0, 20, 0, 0), OVRA_CLOCKWISE)->arcCount, 4);
  // Ten degrees at radius 10 are less than two pixels long, too short for a search.
  EXPECT_EQ(Outcome(bool(search(Sector(10, 10, 0, 10), OVRA_CLOCKWISE))), kTooFewPoints);
}

TEST(FirstSpoke, ChecksItsArgumentsInOrder) {
  struct Case {
    uint32_t direction, selection;
    SpokeOptions_v1 options;
    Status status;
  };
  // Most rows hold further errors that are checked later, so a changed order of checks would show.
  // Interpolation 5 becomes 4, one above the highest kind, and the tiny spacing asks for too many
  // spokes.
  for (const auto& [direction, selection, options, status] : {
           Case{2, 3, {}, kBadSpokeDirection},
           Case{1, 3, {}, kBadEdgeSearchMode},
           Case{1, 2, {40, 0, -1, 0, 2, 1}, kBadEdgeSteepness},
           Case{1, 2, {40, 0, 0, NAN, 2, 1}, kBadSubsampling},
           Case{1, 2, {40, 0, 0, 5, 2, 1}, kBadFilterWidth},
           Case{1, 2, {40, 4, 0, 5, 5, 1}, kBadEdgeInterpolation},
           Case{1, 2, {40, 4, 0, 1e-300, 2, 1}, kCountTooLarge},
       }) {
    EXPECT_EQ(Outcome(ovraSpoke(Bar(), Sector(5, 20, 0, 90), direction, selection, &options)),
              status);
  }
  EXPECT_EQ(Outcome(ovraSpoke(Bar(), RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 9, 9}}}), 0, 0, nullptr)),
            kBadRegion);
}

}  // namespace
