/*
 * Checks edge searches along the parallel lines, spokes and arcs laid over a region, through the
 * ovra calls that return a report, the GW calls that fill host arrays, and ParallelRake itself.
 * Several tests draw a scene whose edges lie at known places, so the expected counts and positions
 * follow from its geometry and the step size. A distance that holds n whole steps gets n + 1
 * lines. Failures are compared as error codes.
 */
#include "gw/rakes.h"

#include "frame/objects/host_array.h"
#include "gauging/rakes/parallel_rakes.h"
#include "platform/services/regions/angles.h"
#include "testing/checks.h"
#include "testing/edge_scenes.h"

namespace {

// One EXPECT_EQ can then compare all four coordinates, exactly and without a tolerance.
std::vector<float> EndsOf(const SearchLine& line) {
  return {line.start.x, line.start.y, line.end.x, line.end.y};
}

TEST(Rake, LaysItsLinesOverTheRegion) {
  struct Case {
    TestContour contour;
    uint32_t direction, count;
    std::vector<float> first, last;
  };
  // At a step of 5, this box of 40 by 20 holds 20 / 5 + 1 = 5 level lines or 40 / 5 + 1 = 9
  // upright ones.
  const TestContour box{OVRA_CONTOUR_RECT, {10, 20, 50, 40}};
  // A quarter turn counter-clockwise about (30, 30) makes the box cover x 20 to 40 and y 10 to 50.
  // The directions turn with it, so right to left runs down the screen.
  const TestContour turned{OVRA_CONTOUR_ROTATED_RECT, {10, 20, 50, 40, 90000}};
  // The odd width puts the centre at x 30.5 and the turned corners on halves: x 20.5 and 40.5, y
  // 9.5 and 50.5. The expected ends have them rounded up.
  const TestContour turnedBack{OVRA_CONTOUR_ROTATED_RECT, {10, 20, 51, 40, 270000}};
  // A slanted rectangle given as a polygon: the side (32, 24) is 40 long and the side (12, -16) is
  // 20, hence 5 lines again.
  const TestContour quad{OVRA_CONTOUR_POLYGON, {10, 30, 42, 54, 54, 38, 22, 14, 10, 30}};
  const TestImage blank(OVRA_IMAGE_U8, 60, 60);
  for (const Case& c : std::initializer_list<Case>{
           {box, OVRA_LEFT_TO_RIGHT, 5, {10, 20, 50, 20}, {10, 40, 50, 40}},
           {box, OVRA_BOTTOM_TO_TOP, 9, {10, 40, 10, 20}, {50, 40, 50, 20}},
           {turned, OVRA_RIGHT_TO_LEFT, 5, {20, 10, 20, 50}, {40, 10, 40, 50}},
           {turned, OVRA_TOP_TO_BOTTOM, 9, {20, 50, 40, 50}, {20, 10, 40, 10}},
           {turnedBack, OVRA_LEFT_TO_RIGHT, 5, {41, 10, 41, 51}, {21, 10, 21, 51}},
           {quad, OVRA_LEFT_TO_RIGHT, 5, {10, 30, 42, 54}, {22, 14, 54, 38}},
       }) {
    const auto rake = Owned(ovraRake3(blank, RegionOf({c.contour}), c.direction, 2, 1, 5, nullptr));
    ASSERT_EQ(rake->lineResultCount, c.count);
    EXPECT_EQ(EndsOf(rake->lineResults[0].line), c.first);
    EXPECT_EQ(EndsOf(rake->lineResults[c.count - 1].line), c.last);
    // Without edges the arrays are null, not merely empty.
    EXPECT_FALSE(rake->firstEdges || rake->lastEdges || rake->lineResults[0].result.profile);
  }
}

TEST(Rake, ReportsThePathsWithEdges) {
  // Of the lines at y 10, 20, 30, 40 and 50, the outer two pass 20 from the centre and miss the
  // radius of 12.5. Three lines are left with edges.
  const auto disc = DiscDepth({30, 30}, 12.5);
  const TestImage image = EdgeScene(60, 60, disc, 1, /*noise=*/0);
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {5, 10, 55, 50}}});
  const auto rake = Owned(ovraRake2(image, box, 0, OVRA_PROCESS_FIRST_AND_LAST, 10, nullptr));
  ASSERT_EQ(rake->firstEdgeCount, 3u);
  ASSERT_EQ(rake->lastEdgeCount, 3u);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(rake->firstEdges[i].point.y, 20 + 10 * i);
    EXPECT_NEAR(disc(ToDouble(rake->firstEdges[i].point)), 0, 0.1);
    // The disc is symmetrical about x 30, so its two edges on a line add up to 60.
    EXPECT_NEAR(rake->firstEdges[i].point.x + rake->lastEdges[i].point.x, 60, 0.01);
    // Both ends are sampled: 55 - 5 + 1.
    EXPECT_EQ(rake->lineResults[i].result.profileCount, 51u);
  }

  // `last` starts with one element to show that a search for first edges does not touch it.
  HostArray<EdgeInfo> first, last{EdgeInfo{}};
  HostArray<GW_SearchLineReport> lines;
  HostError error;
  GW_Rake2(image.ref(), HostRegion(box), nullptr, OVRA_PROCESS_FIRST, 1, 10, first, last, lines,
           &error);
  // Direction 1 comes from the right and meets the disc at 30 + 12.5. The line at y 30 is the
  // second with an edge but the third of all, hence at(1) here and at(2) below.
  EXPECT_NEAR(first.elements().at(1).point.x, 42.5, 0.05);
  EXPECT_EQ(last.elements().size(), 1u) << "left alone";
  EXPECT_EQ(HostElements<EdgeInfo>(lines.elements().at(2).edges).size(), 1u);
  EXPECT_EQ(HostElements<double>(lines.elements().at(2).profile).size(), 51u);
  // A failed call empties all three arrays, even `last`, which the call before had left alone.
  GW_Rake3(image.ref(), HostRegion(box), nullptr, 0, 4, 1, 10, first, last, lines, &error);
  EXPECT_EQ(error.Take(), kBadSearchDirection);
  EXPECT_TRUE(first.elements().empty() && last.elements().empty() && lines.elements().empty());
}

// Noise ripples the long slope of the falling edge before it.
TEST(Rake, TheFirstRisingEdgeIsNoRippleOfAFallingOne) {
  // Zero at x 50 and 110 and negative between them. The division by 5 stretches both slopes, which
  // gives the noise room to ripple.
  const auto gap = [](PointDouble p) { return (std::abs(p.x - 80) - 30) / 5; };
  const TestImage image = EdgeScene(160, 200, gap, 1, /*noise=*/4);
  const EdgeOptions rising{OVRA_POLARITY_RISING, 5, 3, 20, 1, 0};
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 150, 190}}});
  const auto rake = Owned(ovraRake2(image, box, 0, OVRA_PROCESS_FIRST, 2, &rising));
  ASSERT_EQ(rake->firstEdgeCount, 91u);
  for (const EdgeInfo& edge : std::span(rake->firstEdges, 91)) EXPECT_NEAR(edge.point.x, 110, 10);
}

TEST(Rake, SpokesAndArcsStayInTheirSector) {
  const PointDouble centre{50, 50};
  // Image rows count downwards, so y is negated to make angles grow counter-clockwise.
  const auto angleOf = [&](PointFloat p) { return ToDegrees(std::atan2(50 - p.y, p.x - 50)); };
  const AutoROI sector = RegionOf({{OVRA_CONTOUR_ANNULUS, {50, 50, 20, 45, 330000, 60000}}});
  const auto spokes = Owned(ovraSpoke2(EdgeScene(100, 100, DiscDepth(centre, 30)), sector,
                                       OVRA_INWARDS, OVRA_PROCESS_STRONGEST, 10, nullptr));
  // From -30 to 60 degrees at a step of 10: 90 / 10 + 1 spokes.
  ASSERT_EQ(spokes->firstEdgeCount, 10u);
  for (int i = 0; i < 10; ++i) {
    EXPECT_NEAR(angleOf(spokes->firstEdges[i].point), -30 + 10 * i, 1);
    // Inwards, positions count from the outer circle: 45 - 30 = 15.
    EXPECT_NEAR(spokes->firstEdges[i].position, 15, 0.8);
  }

  // The edge crosses the circles at 10 and at 190 degrees.
  const TestImage half = EdgeScene(100, 100, HalfPlaneDepth(centre, 100), 1, /*noise=*/0);
  for (const uint32_t direction : {OVRA_CLOCKWISE, OVRA_COUNTER_CLOCKWISE}) {
    const auto arcs = Owned(ovraConcentricRake2(half, sector, direction, 2, 10, nullptr));
    ASSERT_EQ(arcs->arcResultCount, 3u);
    for (const auto& [arc, found] : std::span(arcs->arcResults, 3)) {
      ASSERT_EQ(found.edgeCount, 1u);
      EXPECT_NEAR(angleOf(found.edges->point), 10, 0.2);
      // The same edge rises counter-clockwise and falls clockwise.
      EXPECT_EQ(found.edges->rising, direction);
      // Positions are arc lengths from where the search enters the sector: from -30 up to 10 is 40
      // degrees, from 60 down to 10 is 50.
      EXPECT_NEAR(found.edges->position, arc.radius * ToRadians(direction ? 40 : 50), 0.7);
    }
  }
}

TEST(Rake, Errors) {
  const TestImage image(OVRA_IMAGE_U8, 20, 20);
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {2, 2, 18, 18}}});
  const AutoROI ring = RegionOf({{OVRA_CONTOUR_ANNULUS, {10, 10, 0, 8, 0, 0}}});
  // The height is 2^32 - 1, so the number of lines at a step of 1 does not even fit 32 bits.
  const AutoROI huge =
      RegionOf({{OVRA_CONTOUR_RECT, {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}}});
  EXPECT_EQ(Outcome(ovraRake2(image, ring, 0, 0, 1, nullptr)), kBadRegion);
  EXPECT_EQ(Outcome(ovraRake2(image, box, 0, 0, 0, nullptr)), kBadStepSize);
  EXPECT_EQ(Outcome(ovraRake2(image, box, 0, 4, 1, nullptr)), kBadEdgeProcess);
  EXPECT_EQ(Outcome(ovraRake2(TestImage(), box, 0, 0, 1, nullptr)), kNoPixels);
  EXPECT_EQ(Outcome(ovraRake2(image, huge, 0, 0, 1, nullptr)), kCountTooLarge);
  // There are only 1001 arcs, but each is over 620,000 pixels long.
  const AutoROI vast = RegionOf({{OVRA_CONTOUR_ANNULUS, {10, 10, 99000, 100000, 0, 0}}});
  EXPECT_EQ(Outcome(ovraConcentricRake2(image, vast, 0, 0, 1, nullptr)), kCountTooLarge);
  EXPECT_EQ(Outcome(ovraSpoke2(image, box, 0, 0, 1, nullptr)), kBadRegion);
  EXPECT_EQ(Outcome(ovraConcentricRake2(image, ring, 2, 0, 1, nullptr)), kBadSearchDirection);
  // A full circle gets a spoke at both 0 and 360 degrees: 360 / 10 + 1.
  EXPECT_EQ(Owned(ovraSpoke2(image, ring, 0, 0, 10, nullptr))->lineResultCount, 37u);
  EXPECT_EQ(Owned(ovraConcentricRake2(image, ring, 0, 0, 3, nullptr))->arcResultCount, 3u);

  HostError error;
  // The tiny step would ask for 3.6e14 spokes, whereas an infinite one is valid. The outputs may
  // all be null.
  for (const auto& [step, code] :
       {std::pair{double(NAN), kBadStepSize}, {1e-12, kCountTooLarge}, {INFINITY, kSuccess}}) {
    GW_Spoke4(image.ref(), HostRegion(ring), nullptr, 0, 0, 0, step, nullptr, nullptr, nullptr,
              &error);
    EXPECT_EQ(error.Take(), code) << step;
  }
}

TEST(RakeThreads, CoresDoNotChangeTheResult) {
  const TestImage image = RandomImage<PixelU8>(200, 200);
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {10, 10, 190, 190, 17000}}});
  // `cores` must outlive the search, since it sets the number of cores for its scope.
  const auto positionsOn = [&](uint32_t count) {
    const ScopedCores cores(count);
    TypedArray1D<SearchLineReport> lines;
    EXPECT_EQ(ParallelRake(image, roi, {.edgeOptions = {0, 5, 1, 10, 0, 0}}, lines), kSuccess);
    std::vector<double> positions;
    for (const SearchLineReport& line : lines) {
      for (const EdgeInfo& edge : line.found.edges) positions.push_back(edge.position);
    }
    return positions;
  };
  // Exact equality also covers the order of the lines and of the edges on each.
  EXPECT_EQ(positionsOn(1), positionsOn(4));
}

}  // namespace
