/*
 * Runs the exported edge tool functions from end to end on synthetic scenes whose edges are known
 * exactly. The tests compare the place, count, strength and noise of what is reported with values
 * derived from the scene. Much of the effort goes into places where a path starts, closes or
 * turns, since an edge there could be lost or counted twice. Both the functions that return a list
 * and those that fill arrays of the caller are covered.
 */
#include "gw/edge_tool.h"

#include "ovra/calibration.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/raster.h"
#include "testing/checks.h"
#include "testing/edge_scenes.h"

namespace {

TEST(EdgeTool, PlacesEdgesOfAnyDirection) {
  ForEachType<PixelU8, PixelI16, PixelFloat32, PixelRGB32>([]<class P>(P) {
    constexpr int kCount = 200;
    double squares = 0, worst = 0;
    for (int i = 0; i < kCount; ++i) {
      // The angles run through four turns in steps of 7.3 degrees, and the centre moves by
      // fractions of a pixel, so the edge meets the pixel grid in many ways.
      const double degrees = i * 7.3;
      const PointDouble centre{20 + i % 7 / 7.0, 20 + i % 11 / 11.0};
      const auto depth = HalfPlaneDepth(centre, degrees);
      // A line contour has whole-pixel ends, so after rounding it crosses the edge only roughly at
      // a right angle. That is why the error is taken as the depth of the found point and not as a
      // distance along the line.
      const Point_struct start = NearestPixel(centre - 15 * ScreenDirection(degrees));
      const Point_struct end = NearestPixel(centre + 15 * ScreenDirection(degrees));
      const auto list =
          Owned(ovraEdgeTool4(EdgeScene<P>(41, 41, depth, i),
                              RegionOf({{OVRA_CONTOUR_LINE, {start.x, start.y, end.x, end.y}}}),
                              OVRA_PROCESS_STRONGEST, nullptr, i % 2));
      ASSERT_EQ(list->edgeCount, 1u);
      // Odd trials walk the line backwards, which makes the same edge a falling one.
      EXPECT_EQ(list->edges->rising, i % 2 == 0);
      const double error = depth(ToDouble(list->edges->point));
      squares += error * error;
      worst = std::max(worst, std::abs(error));
    }
    EXPECT_LT(std::sqrt(squares / kCount), 0.05) << P::kType;
    EXPECT_LT(worst, 0.2) << P::kType;
  });
}

TEST(EdgeTool, ABroadBandAtTheBorderMeetsTheEdgesOfANarrowOne) {
  const TestImage bars =
      GeneratedImage<PixelU8>(320, 60, [](int x, int) { return x / 40 % 2 ? 160 : 60; });
  for (const int top : {3, 9, 25}) {
    for (const int slant : {0, 8, 17}) {
      const AutoROI line = RegionOf({{OVRA_CONTOUR_LINE, {20, top, 300, top + slant}}});
      for (const uint32_t width : {3, 21, 41}) {
        const EdgeOptions options{0, 3, width, 10, 4, 0};
        // The eight bars meet at 7 edges, from x = 40 to x = 280, all between the ends of the
        // line. At y = 3 a band of 41 lines would reach 17 rows beyond the top, and must still
        // find each edge once.
        EXPECT_EQ(Owned(ovraEdgeTool4(bars, line, OVRA_PROCESS_ALL, &options, 0))->edgeCount, 7u)
            << top << ' ' << slant << ' ' << width;
      }
    }
  }
}

TEST(EdgeTool, FollowsEveryKindOfContour) {
  struct Case {
    TestContour contour;
    std::vector<double> positions;  // of the crossings of x = 29.5
    float firstY, firstYInReverse;
  };
  const TestImage image = EdgeScene(60, 60, HalfPlaneDepth({29.5, 0}, 0), 1, /*noise=*/0);
  // The positions follow from the geometry. Round the first rectangle the path meets x = 29.5
  // after 19.5, then again after 40 + 20 + 20.5 = 80.5. The polyline to x = 80 leaves the image,
  // yet its full length counts: 60 out and 51.2 back make 111.2. On the ring sector from 0 to 180
  // degrees the outer arc is 62.8 long, the side 10, and the inner arc is crossed after 15.2 more,
  // at 88.0.
  for (const Case& c : std::initializer_list<Case>{
           {{OVRA_CONTOUR_RECT, {10, 10, 50, 30}}, {19.5, 80.5}, 10, 30},
           {{OVRA_CONTOUR_ROTATED_RECT, {10, 10, 50, 30, 180000}}, {20.5, 79.5}, 30, 10},
           {{OVRA_CONTOUR_POLYLINE, {20, 5, 40, 5, 40, 5, 40, 15, 20, 15}}, {9.5, 40.5}, 5, 15},
           {{OVRA_CONTOUR_POLYLINE, {20, 5, 80, 5, 20, 15}}, {9.5, 111.2}, 5, 13.4f},
           {{OVRA_CONTOUR_OPEN_PATH, {20, 5, 40, 5, 45, 10, 20, 10}}, {9.5, 42.57}, 5, 10},
           {{OVRA_CONTOUR_CLOSED_PATH, {20, 5, 40, 5, 40, 9, 20, 9, 20, 5}}, {10.5, 35.5}, 5, 9},
           {{OVRA_CONTOUR_OVAL, {10, 10, 51, 51}}, {32.9, 94.7}, 10, 50},
           {{OVRA_CONTOUR_ANNULUS, {30, 30, 10, 20, 0, 180000}}, {31.9, 88.0}, 10, 10},
           {{OVRA_CONTOUR_ANNULUS, {30, 30, 20, 20, 180000, 0}}, {30.9}, 50, 50},
           {{OVRA_CONTOUR_ANNULUS, {30, 30, 20, 20, -340967, -1060967}}, {25.8, 87.6}, 10, 50},
       }) {
    SCOPED_TRACE(c.contour.kind);
    const AutoROI roi = RegionOf({c.contour});
    const auto list = Owned(ovraEdgeTool3(image, roi, OVRA_PROCESS_ALL, nullptr));
    // This has to stop the test on a mismatch, because the loop below indexes the expected
    // positions by the number of edges found.
    ASSERT_EQ(list->edgeCount, c.positions.size());
    for (uint32_t i = 0; i < list->edgeCount; ++i) {
      EXPECT_NEAR(list->edges[i].point.x, 29.5, 0.1);
      EXPECT_NEAR(list->edges[i].position, c.positions[i], 0.15);
    }
    EXPECT_NEAR(list->edges[0].point.y, c.firstY, 0.1);
    // The first edge in reverse is the last one forwards, so a contour with a single crossing
    // gives the same y both ways.
    const auto reversed = Owned(ovraEdgeTool4(image, roi, OVRA_PROCESS_FIRST, nullptr, 1));
    EXPECT_NEAR(reversed->edges[0].point.y, c.firstYInReverse, 0.1);
  }
}

TEST(EdgeTool, AnEdgeWhereARingBeginsCountsOnce) {
  for (const int radius : {10, 16, 20}) {
    const AutoROI ring = RegionOf({{OVRA_CONTOUR_ANNULUS, {30, 30, radius, radius, 0, 0}}});
    for (const uint32_t kernelSize : {3, 7}) {
      const EdgeOptions options{0, kernelSize, 3, 60, 1, 0};
      // The edge passes within 4 degrees of the angle 0, where the ring begins and ends. At radius
      // 20 it moves across the joint from 1.4 pixels on one side to 1.4 on the other, in steps of
      // 0.035. An edge counted twice would give 3, a lost one 1.
      for (double degrees = -4; degrees < 4; degrees += 0.1) {
        const TestImage image = EdgeScene(61, 61, HalfPlaneDepth({30, 30}, 90 + degrees));
        const auto list = Owned(ovraEdgeTool3(image, ring, OVRA_PROCESS_ALL, &options));
        EXPECT_EQ(list->edgeCount, 2u) << radius << ' ' << kernelSize << ' ' << degrees;
      }
    }
  }
}

TEST(EdgeTool, AnEdgeAtACornerOfACurveCountsOnce) {
  const EdgeOptions options{0, 3, 3, 60, 1, 0};
  // The circle is about 126 pixels round, so 130 corners rounded to pixels lie about one pixel
  // apart, and a kernel hardly fits between two of them.
  for (const int corners : {12, 40, 130}) {
    TestContour curve{OVRA_CONTOUR_POLYGON, {}};
    for (int k = 0; k <= corners; ++k) {
      const auto [x, y] =
          NearestPixel(PointDouble{30, 30} + 20 * ScreenDirection(360.0 * k / corners));
      curve.words.insert(curve.words.end(), {x, y});
    }
    for (const uint32_t kind : {OVRA_CONTOUR_POLYGON, OVRA_CONTOUR_POLYLINE}) {
      curve.kind = kind;
      const AutoROI roi = RegionOf({curve});
      // The range keeps both crossings, at this angle and half a turn later, well away from the
      // corner at 0 degrees where the curve starts.
      for (double degrees = 10; degrees < 170; degrees += 1.7) {
        const auto depth = HalfPlaneDepth({30, 30}, 90 + degrees);
        TestImage image = EdgeScene(61, 61, depth);
        // At half a unit per pixel, each position in real units must be half the position in
        // pixels.
        const CalibrationGrid grid{0.5, 0.5, 0};
        ASSERT_TRUE(ovraSetSimpleCalibration2(image, &grid));
        const auto list = Owned(ovraEdgeTool3(image, roi, OVRA_PROCESS_ALL, &options));
        ASSERT_EQ(list->edgeCount, 2u) << corners << ' ' << kind << ' ' << degrees;
        const EdgeInfo &first = list->edges[0], &second = list->edges[1];
        EXPECT_NE(first.rising, second.rising);
        const double arc = 20 * ToRadians(degrees);  // the stairs of 130 corners are longer
        EXPECT_NEAR(first.position, arc, 1 + 0.15 * arc);
        for (const EdgeInfo& edge : {first, second}) {
          EXPECT_LT(std::abs(depth(ToDouble(edge.point))), 1) << corners << ' ' << degrees;
          EXPECT_NEAR(edge.realWorldPosition, edge.position / 2, 1e-3);
        }
      }
    }
  }
}

TEST(EdgeTool, ReportsByProcess) {
  const TestImage image = GeneratedImage<PixelU8>(50, 5, [](int x, int) {
    return std::array{0, 20, 70, 35, 39}[x / 10];
  });
  HostRegion line(RegionOf({{OVRA_CONTOUR_LINE, {-3, 2, 49, 2}}}));
  // The steps along the line are +20, +50, -35 and a weak +4. The noise of 4 at the last edge is
  // the step behind it, and the strongest edge has the next strongest, 35, as its noise.
  const std::vector<double> strengthsAndNoises[] = {
      {20, 0}, {20, 0, 35, 4}, {20, 0, 50, 0, 35, 0}, {50, 35}};
  HostArray<EdgeInfo> edges;
  HostArray<double> profile;
  HostError error;
  // This is the same line cut at x = 15 and x = 45, so the results must not change where the
  // pieces join.
  HostRegion pieces(RegionOf({{OVRA_CONTOUR_POLYLINE, {-3, 2, 15, 2, 45, 2, 49, 2}}}));
  for (uint32_t i = 0; i < 8; ++i) {
    const uint32_t process = i % 4;
    uint32_t converted = 0;
    GW_EdgeTool_v3(image.ref(), i < 4 ? line : pieces, nullptr, process, edges, &converted, profile,
                   &error);
    std::vector<double> reported;
    for (const EdgeInfo& edge : edges.elements())
      reported.insert(reported.end(), {edge.strength, edge.noise});
    EXPECT_EQ(reported, strengthsAndNoises[process]) << i;
    EXPECT_EQ(converted, 1u);
    // The line starts at x = -3, so entry 13 belongs to x = 10, where the pixels on either side
    // differ by 20.
    EXPECT_EQ(profile.elements().at(13), 20) << "counted from the start that was asked for";
  }
  // Walked backwards, entry 13 would belong to x = 36 in a flat part and be 0, so the 20 that is
  // still there shows that the profile was not written.
  GW_EdgeTool_v5(image.ref(), line, nullptr, 0, 1, 1, edges, nullptr, profile, &error);
  EXPECT_EQ(edges.elements().at(0).point.x, 29.5);
  EXPECT_EQ(profile.elements().at(13), 20) << "left alone";
  GW_EdgeTool_v4(image.ref(), nullptr, nullptr, 0, 0, edges, nullptr, profile, &error);
  EXPECT_EQ(error.Take(), kBadRegion);
}

TEST(EdgeTool, AnEdgeOfTheOtherPolarityEndsTheNoiseAlsoBehindACorner) {
  // The steps are +8, -50, +3 and +60. The falling edge must wipe out the 8 before it, leaving 3
  // as the noise of the last step. The polyline turns at x = 15, between the 8 and the 50, so the
  // 8 has to be dropped although it was carried over from the piece before.
  const TestImage image = GeneratedImage<PixelU8>(50, 5, [](int x, int) {
    return std::array{50, 58, 8, 11, 71}[x / 10];
  });
  const EdgeOptions options{OVRA_POLARITY_RISING, 3, 3, 20, 4, 1};
  for (const TestContour& line : {TestContour{OVRA_CONTOUR_LINE, {0, 2, 49, 2}},
                                  TestContour{OVRA_CONTOUR_POLYLINE, {0, 2, 15, 2, 49, 2}}}) {
    const auto list = Owned(ovraEdgeTool3(image, RegionOf({line}), OVRA_PROCESS_ALL, &options));
    ASSERT_EQ(list->edgeCount, 1u);
    EXPECT_EQ(list->edges->noise, 3) << line.kind;
  }
}

TEST(EdgeTool, Errors) {
  const TestImage image(OVRA_IMAGE_U8, 20, 20);
  const AutoROI line = RegionOf({{OVRA_CONTOUR_LINE, {0, 9, 19, 9}}});
  const auto outcome = [&](EdgeOptions options, uint32_t process = 0) {
    return Outcome(bool(Owned(ovraEdgeTool3(image, line, process, &options))));
  };
  // The first calls have several bad options at once and so fix which is reported: the width
  // before the kernel size, and that before the polarity.
  EXPECT_EQ(outcome({3, 4, 0, 10, 4, 1}), kBadEdgeSearchWidth);
  EXPECT_EQ(outcome({3, 4, 1, 10, 4, 1}), kBadEdgeKernelSize);
  EXPECT_EQ(outcome({3, 3, 1, 10, 4, 1}), kBadEdgePolarity);
  EXPECT_EQ(outcome({0, 3, 1, 10, 2, 1}), kBadInterpolation);
  EXPECT_EQ(outcome({0, 3, 1, 10, 4, 1}, 4), kBadEdgeProcess);
  EXPECT_EQ(Outcome(ovraEdgeTool3(image, nullptr, 0, nullptr)), kNullPointer);
  EXPECT_EQ(Outcome(ovraEdgeTool3(image, RegionOf({{OVRA_CONTOUR_POINT, {1, 1}}}), 0, nullptr)),
            kBadRegion);
  EXPECT_EQ(Outcome(ovraEdgeTool3(TestImage(OVRA_IMAGE_COMPLEX, 20, 20), line, 0, nullptr)),
            kTypeNotSupported);
}

}  // namespace
