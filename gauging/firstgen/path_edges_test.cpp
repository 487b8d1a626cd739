/*
 * Checks the path tools through their public calls, on images whose edges are known in advance.
 * Many profiles are single rows, made by Row and Steps, so that x in the image, the index in the
 * path and the position of an edge agree; others come from scenes with an edge or a bar at a
 * chosen angle. EdgesOf runs a search, and Listed copies its result and frees it. The host calls
 * get arrays and an error object that are read after the call.
 */
#include "gw/path_edges.h"

#include "testing/checks.h"
#include "testing/instruments.h"
#include "testing/point_checks.h"

namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::FloatEq;

// One row of pixels and the path along it.
struct Row {
  explicit Row(const std::vector<float>& values)
      : image(GeneratedImage<PixelFloat32>(int(values.size()), 1,
                                           [&](int x, int) { return values[x]; })),
        path(BuildBresenham({{0, 0}, {int(values.size()) - 1, 0}})) {}

  TestImage image;
  std::vector<Point_struct> path;
};

// Ten samples of each level.
Row Steps(std::initializer_list<float> levels) {
  std::vector<float> values;
  for (const float level : levels) values.insert(values.end(), 10, level);
  return Row(values);
}

// `count` is a reference because the call that sets it stands in the same argument list: a copy
// might be made before that call has run. The owner frees the elements after the vector has copied
// them. A failed call, with null and 0, gives an empty list.
template <class T>
std::vector<T> Listed(T* elements, const int32_t& count) {
  const auto owner = Owned(elements);
  return {elements, elements + count};
}

std::vector<EdgeReport_v1> EdgesOf(const Row& row, uint32_t selection,
                                   const EdgeOptions_v1& options) {
  int32_t count = -1;
  return Listed(
      ovraEdgeTool2(row.image, row.path.data(), int(row.path.size()), selection, &options, &count),
      count);
}

// In order: contrast, width of a box, steepness, interpolation and factor. The derivative peak
// lies in the middle of a step: from 0 to 200 after sample 9, the slopes at 8, 9 and 10 are 400,
// 600 and 600, which gives 9 + 200 / 400 = 9.5.
constexpr EdgeOptions_v1 kUnbiased{40, 4, 2, OVRA_LOCATE_DERIVATIVE_PEAK, 1};

TEST(FirstEdgeTool, SelectsEdgesAndTellsTheirContrastAndPolarity) {
  const Row row = Steps({0, 200, 100, 110});
  const auto rising = [](float contrast) {
    return FieldsAre(9.5f, contrast, 1, 0, NearPoint({9.5, 0}));
  };
  const auto falling = [](float contrast) {
    return FieldsAre(19.5f, contrast, -1, 0, NearPoint({19.5, 0}));
  };
  EXPECT_THAT(EdgesOf(row, OVRA_SELECT_FIRST_EDGE, kUnbiased), ElementsAre(rising(200)));
  EXPECT_THAT(EdgesOf(row, OVRA_SELECT_FIRST_AND_LAST_EDGE, kUnbiased),
              ElementsAre(rising(200), falling(100)));
  // The contrast here is that of boxes not yet across the step: one of 4 samples at 200 gives 50,
  // and so do two of 4 past the drop of 100. The last step, by 10, stays below the limit of 40.
  EXPECT_THAT(EdgesOf(row, OVRA_SELECT_ALL_EDGES, kUnbiased), ElementsAre(rising(50), falling(50)));
  // A lone edge is both the first and the last, and is reported twice.
  EXPECT_EQ(EdgesOf(Steps({0, 200}), OVRA_SELECT_FIRST_AND_LAST_EDGE, kUnbiased).size(), 2u);
}

TEST(FirstEdgeTool, PlacesEdgesAtNinetyPercentOfTheBrighterSide) {
  const Row ramps(
      {0, 0, 0, 0, 0, 0, 50, 150, 200, 200, 200, 200, 200, 200, 150, 50, 0, 0, 0, 0, 0, 0});
  struct Case {
    int32_t interpolation, factor;
    float rise, fall;
  };
  // The level is 0.9 * 200 = 180. A factor of 1 takes the straight line between samples: 7 + 30 /
  // 50 = 7.6 and 13 + 20 / 50 = 13.4. With 50, the parabola through 150, 200 and 200 passes 180
  // where t * t - 3 * t + 1.2 = 0, at t = 0.4753.
  for (const auto [interpolation, factor, rise, fall] : {
           Case{OVRA_LOCATE_QUADRATIC, 1, 7.6f, 13.4f},
           Case{OVRA_LOCATE_QUADRATIC, 50, 7.4753f, 13.5247f},
           Case{OVRA_LOCATE_CUBIC_SPLINE, 50, 7.4731f, 13.5269f},
       }) {
    const auto edges = EdgesOf(ramps, OVRA_SELECT_ALL_EDGES, {40, 4, 2, interpolation, factor});
    ASSERT_EQ(edges.size(), 2u);
    EXPECT_NEAR(edges[0].position, rise, 1e-3) << interpolation << ' ' << factor;
    EXPECT_NEAR(edges[1].position, fall, 1e-3) << interpolation << ' ' << factor;
  }
}

TEST(FirstEdgeTool, AFaintEdgeOnABrightGroundStaysBetweenItsBoxes) {
  // The level is 90 samples away on the line through the two sides.
  for (const Row& row : {Steps({10000, 10010}), Steps({10010, 10000})}) {
    // The level is 9009. The rising line would pass it at 9 - 99.1 and the falling one at 9 +
    // 100.1, so the limits put the edges at 9 and 10.
    const auto edges = EdgesOf(row, OVRA_SELECT_FIRST_EDGE, {5, 4, 0, OVRA_LOCATE_QUADRATIC, 1});
    ASSERT_EQ(edges.size(), 1u);
    EXPECT_NEAR(edges[0].position, 9.5, 0.5);
  }
}

TEST(FirstEdgeTool, FallingEdgesThatTheBoxesCannotReach) {
  // The boxes leave the path before they are centred on the step.
  struct Case {
    const char* name;
    std::vector<float> values;
    int32_t steepness;
    float position;
  };
  // In the first case samples 6 and 7 are both 180, the divisor is 0 and the edge stays at 6. In
  // the second the level is 0.9 * -50 = -45, which -46 has passed already; the way back from
  // sample 6 is 1 / -4, hence 6.25.
  for (const Case& c : {
           Case{"samples alike", {180, 180, 180, 180, 180, 180, 180, 180, 60, 60, 60}, 0, 6},
           Case{"a rise below 0, whose line passes -45 behind it",
                {-50, -50, -50, -50, -50, -50, -46, -100, -100, -100, -100, -100},
                2,
                6.25f},
       }) {
    const auto edges = EdgesOf(Row(c.values), OVRA_SELECT_ALL_EDGES,
                               {30, 4, c.steepness, OVRA_LOCATE_QUADRATIC, 1});
    ASSERT_EQ(edges.size(), 1u) << c.name;
    EXPECT_FLOAT_EQ(edges[0].position, c.position) << c.name;
  }
}

TEST(FirstEdgeTool, FindsAnEdgeAtTheJointOfAClosedPath) {
  const TestImage image = EdgeScene(40, 40, HalfPlaneDepth({20, 17}, 90));
  const auto circle = GetOvalCoordinates(5, 5, 35, 35);
  int32_t count;
  const auto edges =
      Listed(ovraEdgeTool(image, circle.data(), int(circle.size()), &kUnbiased, &count), count);
  ASSERT_GE(edges.size(), 2u);
  EXPECT_EQ(edges.back().polarity, 1);
  // A position from size - 1 on lies between the last point and the first: the profile of a closed
  // path runs on across the joint.
  EXPECT_GE(edges.back().position, circle.size() - 1);
}

TEST(FirstEdgeTool, RefusesWhatItCannotSearch) {
  const Row row = Steps({0, 200});
  std::vector<Point_struct> beyond = row.path;
  beyond.push_back({20, 0});
  struct Case {
    int32_t count;
    uint32_t selection;
    EdgeOptions_v1 options;
    Status status;
  };
  // A count of 21 takes in the point outside the image. The last case is no error: boxes too long
  // for the path find nothing, and the result is an array without elements, not null.
  for (const auto& [points, selection, options, status] : {
           Case{20, 3, kUnbiased, kBadEdgeSearchMode},
           Case{20, 2, {40, 4, 2, 1, 1}, kBadEdgeInterpolation},
           Case{4, 2, kUnbiased, kTooFewPoints},
           Case{21, 2, kUnbiased, kOutsideImage},
           Case{20, 2, {0, 4, 2, 2, 1}, kEdgeContrastTooLow},
           Case{20, 2, {40, 4, 2, 2, 0}, kCannotLocateEdge},
           Case{20, 2, {40, 4, 2, 2, INT32_MAX}, kCannotLocateEdge},
           Case{20, 2, {40, INT32_MAX, INT32_MAX, 2, 1}, kSuccess},
       }) {
    int32_t count = -1;
    const auto edges =
        Owned(ovraEdgeTool2(row.image, beyond.data(), points, selection, &options, &count));
    EXPECT_EQ(Outcome(bool(edges)), status);
    EXPECT_EQ(count, 0);
  }
}

TEST(FirstEdgeTool, NoSettingsOrPixelsLeadOffThePath) {
  std::mt19937 random(1);
  const float levels[] = {0, 90, 200, -300, 3e38f, -3e38f, INFINITY, NAN};
  for (int trial = 0; trial < 5000; ++trial) {
    std::vector<float> values(5 + random() % 12);
    // Odd trials use the first four levels, even ones all eight, with huge values, infinity and
    // NaN. The fixed seed repeats the same trials in each run.
    for (float& value : values) value = levels[random() % (trial % 2 ? 4 : 8)];
    const auto upTo = [&](int end) { return int(random() % end); };
    const EdgeOptions_v1 options{10, upTo(5) - 1, upTo(8) - 1, 2 + upTo(3), 1 + upTo(3)};
    for (const EdgeReport_v1& edge : EdgesOf(Row(values), upTo(3), options))
      ASSERT_TRUE(edge.position >= 0 && edge.position < values.size() - 1) << trial;
  }
}

TEST(SimpleEdge, FindsCrossingsThatPassTheHysteresis) {
  struct Case {
    const char* name;
    std::vector<float> values;
    SimpleEdgeOptions options;
    std::vector<float> places;
  };
  // A place is the last sample before the crossing, seen from the end where the search starts,
  // hence 1 and 2 for one step. In the percent case the range of 200 makes the level 120 and the
  // hysteresis 20: 135 stays short of 140, and 145 passes it. The parabola passes 20 at the root
  // of 2, which is 5792.6 / 4096, and loses the fraction.
  for (const Case& c : {
           Case{"the last sample before", {10, 10, 200, 200}, {0, 100, 0, 0, 0}, {1}},
           Case{"the first edge skips sample 0", {200, 10, 10}, {0, 100, 0, 0, 0}, {}},
           Case{"all edges do not", {200, 10, 10}, {0, 100, 0, -1, 0}, {0}},
           Case{"from both ends", {10, 10, 200, 200}, {0, 100, 0, 1, 0}, {1, 2}},
           Case{"hysteresis", {0, 90, 110, 95, 120, 0}, {0, 100, 15, 2, 0}, {3, 4}},
           Case{"percent", {20, 135, 110, 145, 220}, {1, 50, 10, 2, 0}, {2}},
           Case{"on a line", {0, 100, 200}, {0, 50, 0, 2, 1}, {0.5f}},
           Case{"on a parabola, in 4096ths", {0, 10, 40}, {0, 20, 0, 2, 1}, {5792 / 4096.f}},
           Case{"too steep for those", {0, 1e4f, 4e4f}, {0, 20000, 0, 2, 1}, {std::sqrt(2.f)}},
           Case{"too short for a parabola", {0, 200}, {0, 50, 0, 2, 1}, {0}},
       }) {
    const Row row(c.values);
    int32_t count;
    std::vector<float> places;
    for (const PointFloat edge : Listed(
             ovraSimpleEdge(row.image, row.path.data(), int(row.path.size()), &c.options, &count),
             count))
      places.push_back(edge.x);
    EXPECT_EQ(places, c.places) << c.name;
  }
}

TEST(Caliper, PairsEdgesByPatternAndDistance) {
  const Row row = Steps({200, 0, 200, 200, 0, 200});  // edges after 9, 19, 39 and 49
  struct Case {
    CaliperOptions options;
    std::vector<float> distances;
    float firstScore;
  };
  // The edges fall, rise, fall and rise, so the first pattern pairs 9 with 19 and 49, then 39 with
  // 49. A deviation of 0.5 is below 1 and costs no score, though 40 is 0.4 away from 40.4.
  for (const auto& [options, expected, score] : {
           Case{{OVRA_PAIRS_LIKE_FIRST_EDGE, 0, 0}, {10, 40, 10}, 1000},
           Case{{OVRA_PAIRS_RISING_FALLING, 18, 5}, {20}, 800.2f},
           Case{{OVRA_PAIRS_FALLING_RISING, 40.4f, 0.5f}, {40}, 1000},
           Case{{OVRA_PAIRS_RISING_RISING, 30, 1}, {30}, 1000},
           Case{{OVRA_PAIRS_FALLING_FALLING, 30, 1}, {30}, 1000},
       }) {
    const HostArray<GW_CaliperPair> pairs;
    const HostArray<PointFloat> points;
    const GW_CaliperSubpixel subpixel{0, 3};
    const GW_EdgeParameters parameters{40, 4, 2};
    int32_t count;
    HostError error;
    GW_CaliperTool(row.image.ref(), HostArray(row.path), &subpixel, &parameters, &options, pairs,
                   points, &count, &error);
    ASSERT_EQ(error.Take(), kSuccess);
    ASSERT_EQ(count, std::ssize(expected)) << options.pattern;
    for (int i = 0; i < count; ++i) {
      EXPECT_EQ(pairs.elements()[i].distance, expected[i]);
      EXPECT_EQ(points.elements()[2 * i + 1].x - points.elements()[2 * i].x, expected[i]);
    }
    EXPECT_FLOAT_EQ(pairs.elements()[0].score, score);
  }

  const auto measure = [&](const CaliperOptions& options) {
    return Owned(ovraCaliperTool(row.image, row.path.data(), 60, &kUnbiased, &options, nullptr));
  };
  // The derivative peak is replaced here, and the 90 percent level counts: 19 + 180 / 200 = 19.9
  // and 39 + 20 / 200 = 39.1.
  EXPECT_THAT(*measure({OVRA_PAIRS_RISING_FALLING, 0, 0}),
              FieldsAre(50, NearPoint({19.9, 0}), 50, NearPoint({39.1, 0}), FloatEq(19.2f), 1000));
  EXPECT_EQ(Outcome(bool(measure({5, 0, 0}))), kBadEdgePolarity);
}

TEST(LineGauge, MeasuresWidthsInAnyDirection) {
  const PointDouble centre{40.3, 39.6};
  for (int degrees = 0; degrees < 360; degrees += 15) {
    const PointDouble across = ScreenDirection(degrees);
    const TestImage bar = EdgeScene(80, 80, BarDepth(centre, across, 40.4));
    float width;
    ASSERT_TRUE(ovraLineGaugeTool(bar, NearestPixel(centre - 35 * across),
                                  NearestPixel(centre + 35 * across), OVRA_GAUGE_EDGE_TO_EDGE,
                                  &kUnbiased, nullptr, &width));
    // The pixels of a slanted line zigzag, so its samples lie unevenly across the edge.
    EXPECT_NEAR(width, 40.4, degrees % 45 == 0 ? 0.2 : 0.35) << degrees;
  }
}

TEST(LineGauge, FollowsTheCoordinateSystems) {
  // Bright above row 19.5; the line runs down from (30, 5) to (30, 45) in the end.
  const TestImage image =
      GeneratedImage<PixelU8>(60, 60, [](int, int y) { return y < 20 ? 200 : 0; });
  struct Case {
    const char* name;
    Point_struct start, end;
    LineGaugeTransform2 systems;
  };
  // Each case starts at (30, 5) once carried: moved, by 25 + 5 and 15 - 10; turned, as 5 to the
  // right becomes 5 downwards from the new origin; mirrored, as 25 below the origin at 30 becomes
  // 25 above it.
  for (const auto& [name, start, end, systems] : {
           Case{"moved", {25, 15}, {25, 55}, {{{0, 10}, 7, 1}, {{5, 0}, 7, 1}}},
           Case{"turned clockwise", {5, 0}, {45, 0}, {{{0, 0}, 0, 0}, {{30, 0}, 90, 0}}},
           Case{"mirrored", {30, 55}, {30, 15}, {{{0, 30}, 0, 0}, {{0, 30}, 0, 1}}},
       }) {
    // The only edge is at 19.5: 0 from edge to edge, 25.5 to the end at 45, 14.5 from the start at
    // 5.
    const float expected[] = {0, 25.5, 14.5, 40};
    for (uint32_t mode = 0; mode < 4; ++mode) {
      float length;
      ASSERT_TRUE(ovraLineGaugeTool2(image, start, end, mode, mode < 3 ? &kUnbiased : nullptr,
                                     &systems, &length));
      EXPECT_EQ(length, expected[mode]) << name << ", mode " << mode;
    }
  }
}

TEST(LineGauge, MeasuresOffsetLinesUntilOneMissesTheImage) {
  const TestImage image(OVRA_IMAGE_U8, 20, 20);
  const Point_struct line[] = {{1, 1}, {4, 5}};
  const HostArray<Point_struct> offsets{{0, 0}, {3, 4}, {0, 90}, {0, 90}, {1, 1}, {1, 1}, {7, 7}};
  const HostArray<float> lengths;
  const GW_SubpixelSettings subpixel{};
  const GW_EdgeParameters parameters{};
  const PixelCoordinateSystem system{};
  HostError error;
  GW_LineGauge(image.ref(), line, &subpixel, &parameters, OVRA_GAUGE_POINT_TO_POINT, offsets,
               &system, &system, lengths, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  // The third line misses the image, so the fourth stays 0 although it lies inside. The seventh
  // offset has no partner and adds nothing.
  EXPECT_THAT(lengths.elements(), ElementsAre(5, 10, 0, 0));
}

TEST(DetectRotation, FindsTheCounterClockwiseTurnOfTheSecondImage) {
  const TestImage first = EdgeScene(100, 100, HalfPlaneDepth({50, 50}, 10));
  double degrees;
  for (const double turn : {0., 33., 181., 300.}) {
    const TestImage second = EdgeScene<PixelFloat32>(120, 100, HalfPlaneDepth({70, 48}, 10 + turn));
    ASSERT_TRUE(ovraDetectRotation(first, second, {50, 50}, {70, 48}, 45, 1.5f, &degrees));
    EXPECT_NEAR(degrees, turn, 1.2);
    // The results come in whole steps of 360 / 361 degrees, which the tolerance of 1.2 above
    // allows for.
    EXPECT_NEAR(std::remainder(degrees, 360. / 361), 0, 1e-9);
  }
  const auto outcome = [&](float x, int32_t radius, float precision) {
    return Outcome(
        ovraDetectRotation(first, first, {x, 50}, {50, 50}, radius, precision, &degrees));
  };
  // The circle may reach 99.5 but not 100 in an image 100 pixels wide.
  EXPECT_EQ(outcome(79.5f, 20, 1), kSuccess);
  EXPECT_EQ(outcome(80, 20, 1), kNoPixels);
  EXPECT_EQ(outcome(50, -60, 1), kNoPixels);
  EXPECT_EQ(outcome(NAN, 20, 1), kNoPixels);
  EXPECT_EQ(outcome(50, 20, 0.9f), kBadCirclePrecision);
}

TEST(HostEdgeTools, FillTheHostsArrays) {
  const Row row = Steps({0, 200, 0});
  const HostArray<GW_PathEdge> edges;
  const HostArray<PointFloat> points;
  const GW_SubpixelSettings subpixel{3, 0};
  const GW_EdgeParameters parameters{40, 4, 2};
  int32_t count;
  HostError error;
  // The C call would refuse this selection; here it finds the first edge, with the contrast of the
  // full step.
  GW_EdgeTool_v2(row.image.ref(), HostArray(row.path), &subpixel, /*selection=*/-3, &parameters,
                 edges, points, &count, &error);
  EXPECT_THAT(edges.elements(), ElementsAre(FieldsAre(9.5f, 200, 1, 0)));
  GW_EdgeTool(row.image.ref(), HostArray(row.path), &subpixel, &parameters, edges, points, &count,
              &error);
  EXPECT_THAT(points.elements(), ElementsAre(NearPoint({9.5, 0}), NearPoint({19.5, 0})));
  const GW_SimpleEdgeThreshold threshold{0, 100, 0};
  GW_SimpleEdge(row.image.ref(), HostArray(row.path), &threshold, /*subpixel=*/0,
                OVRA_SELECT_FIRST_AND_LAST_EDGE, points, &count, &error);
  // Seen from the far end, the last sample before the step is 20, not 19.
  EXPECT_THAT(points.elements(), ElementsAre(NearPoint({9, 0}), NearPoint({20, 0})));
  EXPECT_EQ(count, 2);
  EXPECT_EQ(error.Take(), kSuccess);
}

}  // namespace
