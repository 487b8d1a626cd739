/*
 * Checks EdgeSearch on small generated images whose edges can be worked out by hand, and
 * ClipSegmentToROI on contours with known cuts. A search is set up either from settings alone or
 * from an image with EdgeOptions. FindEdges then leaves its results in public members of the
 * search object, such as the edges, the derivative and the start offset, which the tests read
 * afterwards. Where a search is scored or run again, nothing of an earlier result may show
 * through.
 */
#include "gauging/edgesearch/edge_search.h"

#include "testing/checks.h"
#include "testing/edge_scenes.h"

namespace {

// Five equal rows whose derivative from x = 2 on, with the smallest kernel, is `values`.
TestImage ImageWithDerivative(const std::vector<float>& values) {
  std::vector<float> row(3, 0);
  // Each pixel is the one two places before it plus the wanted value, because the smallest kernel
  // takes the difference of the two neighbours. For {20, 0, -30} the row is 0, 0, 0, 20, 0, -10,
  // -10, which gives 20 at x = 2, 0 at x = 3 and -30 at x = 4.
  for (const float value : values) row.push_back(row.end()[-2] + value);
  row.push_back(row.back());
  return GeneratedImage<PixelFloat32>(int(row.size()), 5, [&](int x, int) { return row[x]; });
}

std::vector<float> FieldOf(const std::vector<EdgeRecord>& edges, double EdgeRecord::*field) {
  std::vector<float> values;
  for (const EdgeRecord& edge : edges) values.push_back(float(edge.*field));
  return values;
}

TEST(EdgeSearch, RulesOfDetection) {
  struct Case {
    const char* name;
    std::vector<float> derivative;
    EdgeSearchSettings settings;
    std::vector<float> strengths, noises;
  };
  constexpr uint32_t kRising = OVRA_POLARITY_RISING;
  // The 4, -6 and 3 are too weak to be edges and count as noise instead: 4 ahead of the -40, and 6
  // ahead of the 30. When only rising edges are wanted the -6 drops out, and the result shows
  // whether the -40 starts the measure afresh: 3 if it does, 4 if it does not.
  const std::vector<float> mixed{0, 4, 0, -40, 0, -6, 0, 3, 0, 30, 0, 0};
  // clang-format off
  const Case cases[] = {
      {"ripples stand", {0, 50, 48, 49, 0, 0}, {}, {50, 48, 49}, {0, 0, 0}},
      {"or merge", {0, 50, 48, 49, 0, 0}, {.hysteresis = 5}, {50}, {0}},
      {"the ends count", {20, 0, -30}, {}, {20, -30}, {0, 0}},
      {"but not with hysteresis", {20, 0, -30}, {.hysteresis = 3}, {}, {}},
      {"noise since the last edge", mixed, {.hysteresis = 3}, {-40, 30}, {4, 6}},
      {"the other polarity ends it", mixed, {.polarity = kRising, .hysteresis = 3}, {30}, {3}},
      {"but not in one pass", mixed, {.polarity = kRising}, {30}, {4}},
      {"a maximum below zero rises", {0, -30, -20, -25, 0}, {.polarity = kRising}, {-20}, {0}},
      {"the first", {0, 20, 0, 50, 0}, {.hysteresis = 5, .searchMode = 0}, {20}, {0}},
      {"unless outdone", {0, 20, 18, 22, 0, 60, 0}, {.hysteresis = 5, .searchMode = 0}, {22}, {0}},
      {"weak against the mean", {0, 90, 0, 20, 0, 70, 0}, {.relativeThreshold = 60}, {90, 70}, {0, 0}},
  };
  // clang-format on
  for (const Case& c : cases) {
    EdgeSearch search(c.settings);
    // The settings carry no image to take the type from, so it is set by hand before the search.
    search.imageType = OVRA_IMAGE_FLOAT;
    // The path has one point for each value, from x = 2 to the number of values plus 1, so the
    // first and last values lie at its very ends. The extra pixels of the row give the kernel room
    // there.
    search.FindEdges(ImageWithDerivative(c.derivative),
                     SearchSegment::Between({2, 2}, {float(c.derivative.size() + 1), 2}),
                     {.measureNoise = true});
    EXPECT_EQ(FieldOf(search.edges, &EdgeRecord::signedStrength), c.strengths) << c.name;
    EXPECT_EQ(FieldOf(search.edges, &EdgeRecord::noise), c.noises) << c.name;
  }
}

TEST(EdgeSearch, EveryWayOfSamplingFindsAStep) {
  ForEachType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelHSL32, PixelRGBU64>(
      []<class P>(P) {
        const TestImage image = GeneratedImage<P>(40, 200, [](int x, int) {
          const uint8_t level = x < 20 ? 10 : 110;
          if constexpr (std::is_class_v<ValueOf<P>>) {
            // Colour pixels carry the step in all three channels, so the same numbers are expected
            // as for grey ones.
            return ValueOf<P>{level, level, level, 0};
          } else {
            return level;
          }
        });
        for (const EdgeOptions options : {EdgeOptions{0, 3, 1, 10, 0, 0},
                                          {0, 5, 3, 10, 0, 0},
                                          {0, 9, 5, 10, 1, 0},
                                          {0, 7, 5, 10, 4, 1},
                                          {0, 3, 151, 10, 0, 1},
                                          {0, 3, UINT32_MAX, 10, 1, 0}}) {
          SCOPED_TRACE(testing::Message() << "type " << P::kType << ", width " << options.width);
          EdgeSearch search(image, options);
          search.FindEdges(image, SearchSegment::Between({-10, 100}, {50, 100}));
          ASSERT_EQ(search.edges.size(), 1u);
          // The step lies between the pixels 19 and 20. Positions count from the start of the path
          // at x = -10, even though that is outside the image, hence 29.5.
          EXPECT_EQ(search.edges[0].point, (PointFloat{19.5, 100}));
          EXPECT_EQ(search.edges[0].position, 29.5);
          EXPECT_EQ(search.edges[0].strength, 100);
          // Ten points of the path lie left of the image and one more falls on its outermost
          // column, which is not sampled. The kernel then needs half its size: with size 3 the
          // derivative begins at offset 12, which is x = 2.
          EXPECT_EQ(search.startOffset, 11 + options.kernelSize / 2);
          // Of the 200 rows the first and last are not sampled either, so 198 lines are the most
          // that a band can have.
          EXPECT_EQ(search.lineCount, std::min(options.width, 198u));
        }
      });
}

TEST(EdgeSearch, ThePlaceOfAnEdgeDoesNotDependOnTheLengthOfThePath) {
  const TestImage image = EdgeScene(40, 9, HalfPlaneDepth({15.3, 0}, 0), /*seed=*/1, /*noise=*/0);
  for (const uint32_t kernelSize : {5, 15}) {
    // The edge is 15.3 - 12 = 3.3 from the start for each length. Whole and half lengths and one a
    // hair below 16 are tried because rounding the number of points there could shift or stretch
    // the samples.
    for (const float length : {10.9f, 15.0f, 15.5f, std::nextafter(16.0f, 0.0f), 16.0f}) {
      EdgeSearch search(image, {0, kernelSize, 3, 10, 1, 0});
      search.FindEdges(image, SearchSegment::From({12, 4}, {1, 0}, length));
      ASSERT_EQ(search.edges.size(), 1u);
      EXPECT_NEAR(search.edges[0].position, 3.3, 0.04) << "kernel " << kernelSize << ", " << length;
    }
  }
}

TEST(EdgeSearch, WideKernelsAgreeInIntegersAndFloats) {
  const TestImage whole = RandomImage<PixelU8>(60, 5);
  const TestImage real =
      GeneratedImage<PixelFloat32>(60, 5, [&](int x, int y) { return whole.at<PixelU8>(x, y); });
  for (const uint32_t size : {5, 7, 21}) {
    EdgeSearch a(whole, {0, size, 3, 10, 1, 0}), b(real, {0, size, 3, 10, 1, 0});
    a.FindEdges(whole, SearchSegment::Between({59, 2}, {0, 2}));
    b.FindEdges(real, SearchSegment::Between({59, 2}, {0, 2}));
    // The largest kernel takes ten points from each end of the 60, so more than 30 must be left.
    // Without this check two empty derivatives would pass as equal.
    EXPECT_GT(a.derivative.size(), 30u);
    EXPECT_EQ(a.derivative, b.derivative);
  }
}

TEST(EdgeSearch, LongKernelsOverBroadBandsKeepTheFullRangeOfLevels) {
  const TestImage step =
      GeneratedImage<PixelU16>(340, 304, [](int x, int) { return x < 170 ? 100 : 60100; });
  // The bright side of a band of 301 lines adds up to 301 * 60100 = 18090100 at each point,
  // already beyond the 2^24 up to which a float holds every integer. Half a kernel, 75 such
  // points, comes to over 1.3 billion.
  EdgeSearch search(step, {0, 151, 301, 10, 1, 0});
  search.FindEdges(step, SearchSegment::Between({0, 151}, {339, 151}));
  ASSERT_EQ(search.edges.size(), 1u);
  EXPECT_NEAR(search.edges[0].strength, 60000, 0.1);
}

TEST(EdgeSearch, AnUnconfirmedFirstEdgeNeedsTheProfile) {
  const TestImage image = GeneratedImage<PixelU8>(
      12, 5, [](int x, int) { return std::array{0, 0, 0, 0, 0, 10, 21, 30, 40, 50, 60, 70}[x]; });
  // The derivative along the path is 0, 0, 10, 21, 20, 19, 20, 20. After the peak of 21 it falls
  // by 2 at most, less than the hysteresis of 3, so the peak is never confirmed on the way. It is
  // reported only if a profile is kept.
  for (const bool noProfile : {false, true}) {
    EdgeSearch search({.hysteresis = 3, .searchMode = kStopAtFirstEdge, .noProfile = noProfile});
    search.FindEdges(image, SearchSegment::Between({2, 2}, {9, 2}));
    EXPECT_EQ(search.edges.size(), noProfile ? 0u : 1u);
  }
}

TEST(EdgeSearch, TheBorderMakesNoEdges) {
  // A sample taken as 0 beyond the border would stand out against this level of 200 as an edge.
  const TestImage flat = GeneratedImage<PixelU8>(12, 9, [](int, int) { return 200; });
  const float places[] = {-1e30f, -3, 0, 0.4f, 4, 8, 11, 30, INFINITY, NAN};
  // The fixed seed gives the same inputs on each run, so the trial number in a failure is enough
  // to find them again.
  std::mt19937 random(1);
  const auto pick = [&](const auto& list) { return list[random() % std::size(list)]; };
  for (int trial = 0; trial < 5000; ++trial) {
    EdgeSearch search(flat, {0, pick(std::array{3u, 5u, 11u, 0x3FFFFFFFu}),
                             pick(std::array{1u, 3u, 9u, UINT32_MAX}), 1, uint32_t(random() % 2),
                             uint32_t(random() % 2)});
    search.lineGap = pick(std::array{0u, 2u, UINT32_MAX});
    const PointFloat start{pick(places), pick(places)}, end{pick(places), pick(places)};
    search.FindEdges(flat, SearchSegment::Between(start, end));
    ASSERT_TRUE(search.edges.empty()) << trial;
    ASSERT_EQ(search.MeasureLineScore(flat, {start, end}), 0) << trial;
  }
}

TEST(EdgeSearch, LineScoreIsTheMeanDerivativeAcross) {
  const TestImage image = GeneratedImage<PixelU8>(20, 20, [](int x, int y) {
    return x < 10 ? 50 : y < 10 ? 90 : 30;
  });
  EdgeSearch search(image, {0, 5, 7, 10, 4, 1});
  // The line at x = 10 covers the rows 5 to 14. Five of them step up by 40 and five step down by
  // 20, so rising scores 5 * 40 / 10 = 20 and falling 5 * 20 / 10 = 10. With both allowed the
  // larger of the two counts, not their sum or difference. The other direction swaps rising and
  // falling.
  const auto score = [&](float x, uint32_t polarity, uint32_t direction) {
    return search.MeasureLineScore(image, {{x, 5}, {x, 14}}, polarity, direction);
  };
  EXPECT_EQ(score(10, OVRA_POLARITY_ALL, 0), 20);
  EXPECT_EQ(score(10, OVRA_POLARITY_RISING, 0), 20);
  EXPECT_EQ(score(10, OVRA_POLARITY_FALLING, 0), 10);
  EXPECT_EQ(score(10, OVRA_POLARITY_RISING, 1), 10);
  EXPECT_EQ(score(1, OVRA_POLARITY_ALL, 0), 0) << "no room for the kernel, and no stale score";
  // Scoring a line must leave the width that was set for searches as it was.
  EXPECT_EQ(search.width, 7u);
}

TEST(EdgeSearch, SortsByStrength) {
  std::vector<EdgeRecord> edges(4);
  // The positions 1 and 2 tie at strength 9 and must keep their order, so the sort has to be
  // stable.
  for (int i = 0; i < 4; ++i) edges[i].position = i, edges[i].strength = std::array{5, 9, 9, 1}[i];
  EdgeSearch::SortEdgesByStrengthFrom(edges);
  EXPECT_EQ(FieldOf(edges, &EdgeRecord::position), (std::vector<float>{1, 2, 0, 3}));
}

TEST(ClipSegmentToROI, CutsToConvexContours) {
  struct Case {
    TestContour contour;
    LineFloat segment;
    std::vector<float> result;
  };
  const LineFloat across{{-10, 5}, {30, 5}};
  // A contour turned by 90 degrees spans x = 5 to 15 about its centre (10, 5). The triangle is
  // given in both winding orders, which must cut alike: at y = 5 its slanted side is at x = 5.
  for (Case c : std::initializer_list<Case>{
           {{OVRA_CONTOUR_RECT, {0, 0, 20, 10}}, across, {0, 5, 20, 5}},
           {{OVRA_CONTOUR_RECT, {0, 6, 20, 10}}, across, {}},
           {{OVRA_CONTOUR_ROTATED_RECT, {0, 0, 20, 10, 90000}}, across, {5, 5, 15, 5}},
           {{OVRA_CONTOUR_POLYGON, {0, 0, 10, 0, 0, 10, 0, 0}}, across, {0, 5, 5, 5}},
           {{OVRA_CONTOUR_POLYGON, {0, 0, 0, 10, 10, 0, 0, 0}}, across, {0, 5, 5, 5}},
           {{OVRA_CONTOUR_RECT, {0, 0, 30000, 10}}, {{29999, 5}, {30005, 5}}, {29999, 5, 30000, 5}},
       }) {
    // The segment is cut in place, and its ends are looked at only if something remains.
    const bool remains = ClipSegmentToROI(c.segment, RegionOf({c.contour}));
    const auto [start, end] = c.segment;
    EXPECT_EQ(remains ? (std::vector{start.x, start.y, end.x, end.y}) : std::vector<float>(),
              c.result);
  }
  LineFloat segment = across;
  // The corner at (5, 5) makes a notch in the right side. A line could leave and enter such a
  // shape more than once, so it is refused.
  const AutoROI dented = RegionOf({{OVRA_CONTOUR_POLYGON, {5, 5, 9, 9, 0, 9, 0, 0, 9, 0, 5, 5}}});
  EXPECT_EQ(StatusOf([&] { ClipSegmentToROI(segment, dented); }), kBadRegion);
}

}  // namespace
