/*
 * Tests the find functions on generated images whose edges are known from a formula, so that
 * results can be compared with the true geometry. Most scenes are depth functions: the edge lies
 * where the depth is 0, and a found point is judged by its distance from there. The later tests
 * cover failures, blank images, the items left in the overlay and the building of coordinate
 * systems. Some go through the GW_ functions, which report by an error object, instead of the ovra
 * ones.
 */
#include "gw/find.h"

#include <functional>

#include "gauging/find/find_overlays.h"
#include "platform/services/attachments/overlays.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/contours.h"
#include "testing/edge_scenes.h"

namespace {

// The colours 1 to 4 stand for search area, search lines, edges and result, so that ItemsShown can
// tell the items apart. The result is shown even without showAll.
FindEdgeOptions OptionsOf(uint32_t direction, uint32_t showAll = 0) {
  return {direction, showAll, showAll, showAll, 1, 1, 2, 3, 4, "gauge", kDefaultEdgeOptions};
}

StraightEdgeOptions FitOptions() {
  StraightEdgeOptions options = kDefaultStraightEdgeOptions;
  options.mode = OVRA_FIT_STRONGEST_EDGES;
  return options;
}

// The number of items in each of the four colours of OptionsOf.
std::array<int, 4> ItemsShown(const GRImage_struct* image) {
  std::array<int, 4> counts{};
  for (const OverlayGroup& group : OverlayOf(image).groups) {
    EXPECT_EQ(group.name, "gauge");
    // The blue values 1 to 4 become the indexes 0 to 3; at() throws for any other colour, so a
    // stray item can't go unnoticed.
    for (const OverlayItem& item : group.items) ++counts.at(item.colour.blue - 1);
  }
  return counts;
}

AutoROI Box(int left, int top, int right, int bottom) {
  return RegionOf({{OVRA_CONTOUR_RECT, {left, top, right, bottom}}});
}

TEST(FindTransform, FollowsAPlateAndGaugesItsHole) {
  // The regions are placed for the first plate only. For the moved and turned plates they fit only
  // because the two coordinate systems carry them along.
  const AutoROI side = Box(30, 100, 90, 260), top = Box(100, 30, 260, 90);
  const AutoROI ring = RegionOf({{OVRA_CONTOUR_ANNULUS, {180, 170, 25, 60, 0, 0}}});
  const FindTransformRectOptions corner{OptionsOf(OVRA_RIGHTWARDS_THEN_DOWN), kDefaultEdgeOptions};
  const StraightEdgeOptions fit = FitOptions();
  const FindEdgeOptions outwards = OptionsOf(OVRA_OUTWARDS);
  CoordinateSystem reference, measured;
  uint32_t update = 0;
  for (const NotchedPlate plate :
       {NotchedPlate{{60, 60}, 0}, {{53.3, 66.8}, 3.7}, {{70.6, 51.1}, -4.4}}) {
    const TestImage image = EdgeScene(340, 340, plate, update);
    // The counter is 0 on the first call, which sets the reference, and higher on the later ones,
    // which must leave it alone. The last check of the test relies on this: the reference is still
    // at 60, not at the 70.6 of the last plate.
    ASSERT_TRUE(ovraFindTransformRects2(image, side, top, update++, &reference, &measured, &corner,
                                        &fit, &fit, nullptr));
    EXPECT_LT(PointLength(ToDouble(measured.origin) - plate.corner), 0.1);
    EXPECT_NEAR(std::remainder(measured.angle - plate.degrees, 360), 0, 0.05);

    const auto hole =
        Owned(ovraFindCircularEdge2(image, ring, &reference, &measured, &outwards, nullptr));
    EXPECT_LT(PointLength(ToDouble(hole->result.center) - plate.HoleCentre()), 0.15);
    EXPECT_NEAR(hole->result.radius, NotchedPlate::kHoleRadius, 0.1);
    EXPECT_NEAR(hole->pointCount, 96, 4);

    // The edge's angle is measured against the turned search, so it stays near 0 even for the
    // plate turned by 3.7 degrees.
    const auto edge = Owned(ovraFindEdge2(image, side, &reference, &measured, nullptr, &fit));
    ASSERT_EQ(edge->numStraightEdges, 1u);
    EXPECT_NEAR(edge->straightEdges->angle, 0, 0.4) << "the region has turned with the plate";
  }
  EXPECT_NEAR(reference.origin.x, 60, 0.1);
}

TEST(FindEdge, TheSearchTurnsWithThePartByAnyAngle) {
  const AutoROI box = Box(90, 100, 170, 160);
  const StraightEdgeOptions first = {1, OVRA_FIT_FIRST_EDGES, 10, 1000, 0, 10, 1, 3, 0, 25, 5};
  for (const float turn : {0.f, 90.f, 120.f, 180.f, 270.f, -90.f}) {
    // The first of two steps lies 20 pixels before the centre of the turn.
    const auto near = HalfPlaneDepth({130, 130}, turn);
    // The grey values are 50, 120 and 200, with steps at the depths -20 and 15. A search that did
    // not turn with the part would meet the step at 15 first when the turn is 180, and the check
    // for -20 would fail.
    const TestImage image = GeneratedImage<PixelU8>(260, 260, [&](int x, int y) {
      const double depth = near(PixelCentre({x, y}));
      return 50 + 70 * (depth > -20) + 80 * (depth > 15);
    });
    // Both systems start from 30 degrees, so only the difference between them may turn the search.
    const CoordinateSystem reference{{130, 130}, 30, 0}, measured{{130, 130}, 30 + turn, 0};
    const auto report = Owned(ovraFindEdge2(image, box, &reference, &measured, nullptr, &first));
    ASSERT_EQ(report->numStraightEdges, 1u) << turn;
    EXPECT_NEAR(near(ToDouble(report->straightEdges->start)), -20, 1) << turn;
  }
}

TEST(FindEdge, TheSearchKeepsItsWayOverAMirroredPart) {
  const AutoROI box = Box(100, 90, 160, 170);
  // The last two words are thousandths of a degree: the sector runs counter-clockwise from 300
  // through 0 to 80, 140 degrees in all.
  const AutoROI sector = RegionOf({{OVRA_CONTOUR_ANNULUS, {130, 130, 20, 100, 300000, 80000}}});
  const FindEdgeOptions downwards = OptionsOf(OVRA_TOP_TO_BOTTOM);
  const FindEdgeOptions turning = OptionsOf(OVRA_COUNTER_CLOCKWISE);
  const StraightEdgeOptions first = {1, OVRA_FIT_FIRST_EDGES, 10, 1000, 5, 2, 1, 3, 0, 25, 5};
  const CoordinateSystem reference{{130, 130}, 0, 0};
  for (const float turn : {0.f, 90.f, 33.f}) {
    // The axis orientation differs from that of the reference, which makes the part mirrored as
    // well as turned.
    const CoordinateSystem measured{{130, 130}, turn, 1};
    // On the reference image the edges are turned by 5 degrees from the search.
    const auto near = HalfPlaneDepth({130, 130}, turn + 90 - 5);
    const TestImage steps = GeneratedImage<PixelU8>(260, 260, [&](int x, int y) {
      const double depth = near(PixelCentre({x, y}));
      return 50 + 70 * (depth > -20) + 80 * (depth > 15);
    });
    const auto edge = Owned(ovraFindEdge2(steps, box, &reference, &measured, &downwards, &first));
    ASSERT_EQ(edge->numStraightEdges, 1u) << turn;
    EXPECT_NEAR(near(ToDouble(edge->straightEdges->start)), -20, 1) << turn;

    // The edge lies at turn - 20 in the image. Undoing the mirroring puts it at 20 on the
    // reference, which is 60 + 20 = 80 degrees from the sector's start at 300.
    const TestImage half = EdgeScene(260, 260, HalfPlaneDepth({130, 130}, turn - 20 + 90));
    const auto radial =
        Owned(ovraFindConcentricEdge2(half, sector, &reference, &measured, &turning, nullptr));
    EXPECT_NEAR(radial->result.angleFromSearchStart, 80, 0.2) << turn;
  }
}

// Looks for each corner of a square, turned by 3 degrees, in two modes that differ in which side
// is searched first. The axis ends are checked by projection: the centre is 50 * sqrt(2) from a
// corner and 45 degrees off both sides, so a unit vector along either side gives 50.
TEST(FindTransform, OneRectangleInEveryMode) {
  constexpr double kTurn = 3;
  const PointDouble centre{100, 100}, x = ScreenDirection(kTurn), y = QuarterTurnClockwise(x);
  const TestImage image = EdgeScene(200, 200, [&](PointDouble p) {
    return 50 - std::max(std::abs(Dot(p - centre, x)), std::abs(Dot(p - centre, y)));
  });
  struct Mode {
    double x, y, angle;
  };
  // Each row holds the corner's signs along the square's own axes, with y downwards, and the angle
  // expected before the turn. The row number is the mode: mode 0 has its corner at the left bottom
  // and an x axis pointing right.
  const Mode modes[] = {{-1, 1, 0},   {-1, -1, 0}, {-1, -1, 270}, {1, -1, 270},
                        {1, -1, 180}, {1, 1, 180}, {1, 1, 90},    {-1, 1, 90}};
  StraightEdgeOptions first = kDefaultStraightEdgeOptions;
  first.mode = OVRA_FIT_FIRST_EDGES;
  for (uint32_t i = 0; i < 8; ++i) {
    const FindEdgeOptions options = OptionsOf(i);
    CoordinateSystem reference, measured;
    AxisReport axes;
    ASSERT_TRUE(ovraFindTransformRect2(image, Box(30, 30, 170, 170), 0, &reference, &measured,
                                       &options, &first, &axes))
        << i;
    const PointDouble corner = centre + 50 * (modes[i].x * x + modes[i].y * y);
    EXPECT_LT(PointLength(ToDouble(measured.origin) - corner), 0.3) << i;
    EXPECT_NEAR(std::remainder(measured.angle - modes[i].angle, 360), kTurn, 0.2) << i;
    EXPECT_EQ(measured.axisOrientation, i % 2);
    // Both axes run along sides of the square.
    for (const PointFloat end : {axes.primaryAxisEnd, axes.secondaryAxisEnd})
      EXPECT_NEAR(
          Dot(ToDouble(end) - corner, centre - corner) / PointLength(ToDouble(end) - corner), 50, 1)
          << i;
  }
}

// A lens bends the edges, but they meet where the corner is seen.
TEST(FindTransform, MeetsTheCornerBehindALens) {
  const TestImage target(OVRA_IMAGE_U8, 320, 240);
  const TargetScene lens = {.tiltX = 0, .tiltY = 0, .turn = 0, .barrel = 0.05};
  ASSERT_TRUE(ovraLearnDistortionModel(target, target, SceneView(lens).points(), nullptr, 1));
  const PointDouble corner = {4, 2};  // 3 pixels a unit
  const TestImage image = EdgeScene(320, 240, [&](PointDouble p) {
    // The depth is taken in real-world units, where the part is an upright rectangle of 72 by 56,
    // and multiplied by 3 to be roughly in pixels. Its edges are therefore straight there and bent
    // in the image.
    const PointDouble inside = RealWorldOf(target, p) - corner;
    return 3 * std::min({inside.x, inside.y, 72 - inside.x, 56 - inside.y});
  });
  // Without the calibration the find would intersect the bent edges as if they were straight in
  // the image.
  ASSERT_TRUE(ovraCopyCalibrationInfo(image, target));
  const FindEdgeOptions options = OptionsOf(OVRA_RIGHTWARDS_THEN_DOWN);
  StraightEdgeOptions first = kDefaultStraightEdgeOptions;
  first.mode = OVRA_FIT_FIRST_EDGES;
  CoordinateSystem reference, measured;
  ASSERT_TRUE(ovraFindTransformRect2(image, Box(10, 10, 310, 230), 0, &reference, &measured,
                                     &options, &first, nullptr));
  EXPECT_LT(PointLength(ToDouble(measured.origin) - PixelOf(target, corner)), 0.1);
}

TEST(FindTransform, Failures) {
  // The only edge is the diagonal x = y. `blank` lies wholly on its bright side, while `sideways`
  // and `down` both cross it. An angle range of 90 lets this edge of 45 degrees pass.
  const TestImage diagonal =
      GeneratedImage<PixelU8>(100, 100, [](int x, int y) { return x > y ? 200 : 50; });
  StraightEdgeOptions any = FitOptions(), two = any;
  any.angleRange = 90, two.lineCount = 2;
  CoordinateSystem reference{}, measured{};
  const auto outcome = [&](uint32_t mode, const ROI_struct* a, const ROI_struct* b,
                           const StraightEdgeOptions& lines) {
    const FindTransformRectOptions options{OptionsOf(mode), kDefaultEdgeOptions};
    return Outcome(ovraFindTransformRects2(diagonal, a, b, 0, &reference, &measured, &options,
                                           &lines, &lines, nullptr));
  };
  const AutoROI blank = Box(60, 5, 90, 30), sideways = Box(10, 30, 90, 60),
                down = Box(30, 10, 60, 90);
  // Mode 8 is one past the last. With two faults at once, the line count is reported before the
  // mode.
  EXPECT_EQ(outcome(8, blank, blank, two), kStraightEdgeBadLineCount);
  EXPECT_EQ(outcome(8, blank, blank, any), kBadRakeDirection);
  EXPECT_EQ(outcome(1, blank, down, any), kNoPrimaryEdge);
  EXPECT_EQ(outcome(1, sideways, blank, any), kNoSecondaryEdge);
  // Both searches find the same diagonal, so the lines never meet in one corner.
  EXPECT_EQ(outcome(1, sideways, down, any), kNoSecondaryEdge) << "parallel";
  // None of the failed calls may have written to the outputs.
  EXPECT_EQ(measured.origin.x, 0);
}

TEST(FindConcentricEdge, MeasuresARadialEdge) {
  const AutoROI sector = RegionOf({{OVRA_CONTOUR_ANNULUS, {110, 110, 20, 100, 300000, 80000}}});
  for (const double degrees : {311.3, 0.4, 42.1, 67.9}) {
    const TestImage image = EdgeScene(220, 220, HalfPlaneDepth({110, 110}, degrees + 90));
    for (const uint32_t direction : {OVRA_CLOCKWISE, OVRA_COUNTER_CLOCKWISE}) {
      const FindEdgeOptions options = OptionsOf(direction);
      const auto found =
          Owned(ovraFindConcentricEdge2(image, sector, nullptr, nullptr, &options, nullptr));
      // Degrees from the sector's start at 300: 311.3 gives 11.3 and 0.4 gives 60.4, past the wrap
      // at 360. A clockwise search starts at the other end of the 140 degrees, so there 11.3
      // becomes 128.7.
      const double fromStart = std::fmod(degrees + 60, 360);
      EXPECT_NEAR(found->result.angle, degrees, 0.15);
      EXPECT_NEAR(found->result.angleFromSearchStart, direction ? fromStart : 140 - fromStart,
                  0.15);
      EXPECT_EQ(found->pointCount, 27u);
    }
  }
}

// Fits five kinds of shape to spoiled edges and expects the even shape back within 0.3 pixels.
// Gentle waves must count in full, as they cancel out over the edge, while chips and notches must
// be left out.
TEST(Find, UnevenEdgesCountWholeAndChipsDoNot) {
  const AutoROI side = Box(50, 120, 250, 180), part = Box(5, 5, 295, 295);
  const AutoROI ring = RegionOf({{OVRA_CONTOUR_ANNULUS, {150, 150, 80, 120, 0, 0}}});
  const FindEdgeOptions down = OptionsOf(OVRA_TOP_TO_BOTTOM);
  const StraightEdgeOptions fit = FitOptions();
  using Points = std::vector<PointDouble>;
  const auto onRim = [](PointFloat centre, double major, double minor, double degrees = 0) {
    const PointDouble middle = ToDouble(centre), a = major * ScreenDirection(degrees),
                      b = minor * ScreenDirection(degrees + 90);
    return Points{middle + a, middle - a, middle + b, middle - b};
  };
  struct Tool {
    const char* name;
    double ratio;                                 // of the rim's radii; 0 for a straight side
    // Chosen so that the shape can't follow the waves: two waves round a circle nearly make an
    // ellipse, so the ellipse gets three.
    int waves;                                    // along all of the edge
    std::function<Points(GRImage_struct*)> find;  // some points of the shape
  };
  const Tool tools[] = {
      {"straight edge", 0, 1,
       [&](auto* image) {
         const auto found = Owned(ovraFindEdge2(image, side, nullptr, nullptr, &down, &fit));
         return Points{ToDouble(found->straightEdges->start), ToDouble(found->straightEdges->end)};
       }},
      {"circular edge", 1, 2,
       [&](auto* image) {
         const auto found =
             Owned(ovraFindCircularEdge2(image, ring, nullptr, nullptr, nullptr, nullptr));
         return onRim(found->result.center, found->result.radius, found->result.radius);
       }},
      {"line of a contour", 0, 1,
       [&](auto* image) {
         // Extract must come first, as the fit is given no region and works on the contour kept
         // with the image.
         Extract(image, side, OVRA_CONTOUR_TOP_TO_BOTTOM);
         const auto found = Owned(ovraContourFitLine(image, 3));
         return Points{ToDouble(found->segment.start), ToDouble(found->segment.end)};
       }},
      {"circle of a contour", 1, 2,
       [&](auto* image) {
         Extract(image, part, OVRA_CONTOUR_LEFT_TO_RIGHT);
         const auto found = Owned(ovraContourFitCircle(image, 3, /*rejectOutliers=*/1));
         return onRim(found->centre, found->radius, found->radius);
       }},
      {"ellipse of a contour", 0.7, 3, [&](auto* image) {
         Extract(image, part, OVRA_CONTOUR_LEFT_TO_RIGHT);
         const auto found = Owned(ovraContourFitEllipse(image, 3, /*rejectOutliers=*/1));
         return onRim(found->centre, found->majorRadius, found->minorRadius, found->orientation);
       }}};
  const auto even = [](double) { return 0.0; };
  // The chip is 5 pixels deep over 15 percent of the edge.
  const auto chipped = [](double share) { return share > 0.1 && share < 0.25 ? -5.0 : 0; };
  // A contour has most of its points in the notches.
  const auto notched = [](double share) { return std::fmod(10 * share, 1) < 0.2 ? -10.0 : 0; };
  for (const Tool& tool : tools) {
    const auto uneven = [&](double share) { return 2.2 * std::cos(kTwoPi * tool.waves * share); };
    // height(share) is that of the edge after this share of its length.
    const auto depth = [&](PointDouble p, auto height) {
      const auto [x, y] = p - PointDouble{150, 150};
      // The straight side runs from x = -100 to 100 about the middle, which gives shares from 0 to
      // 1.
      if (tool.ratio == 0) return y + height(x / 200 + 0.5);
      const double angle = std::atan2(y, x);
      // The first term is the even rim's radius in this direction. With a ratio of 0.7 it is 100
      // at 0 degrees and 100 / (1 / 0.7) = 70 at 90.
      return 100 / std::hypot(std::cos(angle), std::sin(angle) / tool.ratio) +
             height(angle / kTwoPi + 0.5) - std::hypot(x, y);
    };
    const auto check = [&](const char* edge, auto height) {
      const TestImage image = EdgeScene(300, 300, [&](PointDouble p) { return depth(p, height); });
      // The image is drawn with the spoiled edge, but the points are judged against the even one.
      for (const PointDouble p : tool.find(image))
        EXPECT_NEAR(depth(p, even), 0, 0.3) << tool.name << ", " << edge;
    };
    check("uneven", uneven);
    check("chipped", chipped);
    check("notched", notched);
  }
}

TEST(Find, NoShapeIsNoFailure) {
  // Finding nothing on a blank image still yields a report, with no points. Unfit options, such as
  // a step of half a degree, do fail.
  const TestImage blank(OVRA_IMAGE_U8, 60, 60);
  const AutoROI ring = RegionOf({{OVRA_CONTOUR_ANNULUS, {30, 30, 5, 25, 0, 0}}});
  EXPECT_EQ(
      Owned(ovraFindCircularEdge2(blank, ring, nullptr, nullptr, nullptr, nullptr))->pointCount,
      0u);
  EXPECT_TRUE(Owned(ovraFindEdge2(blank, Box(5, 5, 50, 50), nullptr, nullptr, nullptr, nullptr))
                  ->straightEdges);
  const EdgeFitOptions halfStep{3, 0.5, 0};
  EXPECT_EQ(Outcome(ovraFindConcentricEdge2(blank, ring, nullptr, nullptr, nullptr, &halfStep)),
            kBadStepSize);

  // The values 7 and 9 are set beforehand to see what the call writes: the count must become 0,
  // while the result must stay as it was.
  ConcentricEdgeResult result{};
  result.angle = 7;
  uint32_t count = 9;
  HostError error;
  GW_FindConcentricEdge(blank.ref(), HostRegion(ring), nullptr, nullptr, nullptr, 3, &count, 3, 0,
                        &result, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(result.angle, 7);
}

TEST(Find, ShowsWhatIsAskedFor) {
  const TestImage image = EdgeScene(60, 60, DiscDepth({30, 30}, 20), 1, /*noise=*/0);
  const AutoROI ring = RegionOf({{OVRA_CONTOUR_ANNULUS, {30, 30, 12, 27, 0, 90000}}});
  const auto name = HostText("gauge");
  const GW_FindEdgeOptions all{0, 0, 1, 1, 1, 1, 2, 3, 4, name, kDefaultEdgeOptions};
  CircularEdgeResult circle;
  uint32_t count;
  HostError error;
  GW_FindCircularEdge2(image.ref(), HostRegion(ring), nullptr, nullptr, &all, 3, &count, 22.5, 0,
                       &circle, &error);
  EXPECT_NEAR(circle.radius, 20, 0.3);
  // A quarter ring in steps of 22.5 degrees has 90 / 22.5 + 1 = 5 search lines, with heads on the
  // second and fourth. The result is a centre dot and a circle, and the search area is not asked
  // for.
  EXPECT_EQ(ItemsShown(image), (std::array{0, 5 + 2, 5, 2}));

  // Otherwise the items of the first search would be counted again.
  ASSERT_EQ(ClearOverlays(image), kSuccess);
  const FindEdgeOptions options = OptionsOf(0, /*showAll=*/1);
  const StraightEdgeOptions fit = FitOptions();
  Owned(ovraFindEdge2(image, Box(4, 27, 56, 33), nullptr, nullptr, &options, &fit));
  // Three search lines have a head only on the middle one. The result is a line with a dot at each
  // end.
  EXPECT_EQ(ItemsShown(image), (std::array{1, 3 + 1, 3, 3}));

  const TestImage half = EdgeScene(60, 60, HalfPlaneDepth({30, 30}, 135), 1, /*noise=*/0);
  const auto radial =
      Owned(ovraFindConcentricEdge2(half, ring, nullptr, nullptr, &options, nullptr));
  const int arcs = int(radial->pointCount);
  // The sum below needs more than three arcs, as three would get only one arrowhead.
  EXPECT_GT(arcs, 3);
  EXPECT_EQ(ItemsShown(half)[1], 2 * arcs + 2);  // each with its first degree, and two arrowheads

  const TestImage arrow(OVRA_IMAGE_U8, 30, 30);
  OverlayArrowLine(arrow, {{10, 10}, {20, 10}}, {}, {.line = false}, "");
  std::vector<double> head;
  const Overlay drawn = OverlayOf(arrow);
  for (const auto [x, y] : drawn.groups.at(0).items.at(0).points) head.insert(head.end(), {x, y});
  // The barbs at (14.36, 12.06) and (14.36, 7.94) are truncated, which is why they are not
  // symmetrical about y = 10.
  EXPECT_EQ(head, (std::vector<double>{20, 10, 14, 12, 14, 7, 20, 10}));
}

TEST(CoordinateSystem, Exports) {
  const Point_struct points[] = {{10, 10}, {10, 0}, {4, 7}};
  CoordinateSystem system;
  ASSERT_TRUE(ovraBuildCoordinateSystem(points, OVRA_FROM_THREE_POINTS, 1, &system));
  // The first two points give the x axis, which points up the image and so has an angle of 90. The
  // origin is the foot of the perpendicular from (4, 7) on it.
  EXPECT_EQ(system.origin, (PointFloat{10, 7}));
  EXPECT_FLOAT_EQ(system.angle, 90);
  EXPECT_EQ(system.axisOrientation, 1u);
  Point_struct origin;
  ASSERT_TRUE(ovraCoordinateReference(points, OVRA_FROM_TWO_POINTS, &origin, nullptr));
  EXPECT_EQ(origin.y, 10);
  // Mode and direction are both 2 here, and the direction is the one reported.
  EXPECT_EQ(Outcome(ovraBuildCoordinateSystem(points, 2, 2, &system)), kBadAxisDirection);
  EXPECT_EQ(Outcome(ovraCoordinateReference(points, 2, nullptr, nullptr)),
            kBadCoordinateSystemMode);
  HostError error;
  GW_BuildCoordSysFromPoints(HostArray<Point_struct>{points[0]}, 0, &system, &error);
  EXPECT_EQ(error.Take(), kTooFewPoints);
}

}  // namespace
