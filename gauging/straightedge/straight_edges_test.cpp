/*
 * Checks the search on generated images whose edges are known exactly. Most scenes come from a
 * depth function that is zero on the edge and positive on one side of it, so a point that was
 * found is tested by its depth and needs no expected coordinates. Most tests go through the
 * exported C functions; the host functions and StraightEdgeImpl are called directly where their
 * lists matter. Loops over the modes 0 to 4 cover the two fits, the vote and the two projections,
 * in this order.
 */
#include "gauging/straightedge/straight_edges.h"

#include "testing/checks.h"
#include "testing/edge_scenes.h"

namespace {

// Counterclockwise on the screen, so 270 points down. A tilt added to such an angle is the angle
// that the search should report.
constexpr double kSearchAngles[] = {0, 180, 270, 90};  // by rake direction

StraightEdgeOptions OptionsOf(uint32_t mode, uint32_t lineCount = 1) {
  StraightEdgeOptions options = kDefaultStraightEdgeOptions;
  options.mode = mode;
  options.lineCount = lineCount;
  return options;
}

PointDouble MiddleOf(const StraightEdge_QBX& line) {
  return (ToDouble(line.start) + ToDouble(line.end)) / 2;
}

// Twelve scenes run through the four directions three times, each with another tilt and position.
TEST(StraightEdge, FindsTiltedEdgesInEveryDirection) {
  struct Method {
    uint32_t mode;
    double tolerance, degrees, pixels;
  };
  // Mode, angle tolerance, then the errors allowed in degrees and pixels. The vote is the
  // coarsest. The projections run twice, as their angle error shrinks with the tolerance: 0.6
  // degrees at 1, but 0.25 at 0.1.
  const Method methods[] = {{0, 1, 0.05, 0.08},  {1, 1, 0.05, 0.08}, {2, 1, 1.5, 0.7},
                            {3, 1, 0.6, 0.15},   {4, 1, 0.6, 0.15},  {3, 0.1, 0.25, 0.15},
                            {4, 0.1, 0.25, 0.15}};
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {30, 30, 230, 230}}});
  for (uint32_t i = 0; i < 12; ++i) {
    const uint32_t direction = i % 4;
    // Runs from -7.9 to 7.83, within the default angle range of 10.
    const double tilt = -7.9 + 1.43 * i;
    const auto depth =
        HalfPlaneDepth({110 + 3.7 * i, 150 - 2.9 * i}, kSearchAngles[direction] + tilt);
    const TestImage image = EdgeScene(260, 260, depth, i);
    for (const Method& method : methods) {
      SCOPED_TRACE(testing::Message() << "scene " << i << ", mode " << method.mode);
      StraightEdgeOptions options = OptionsOf(method.mode);
      options.angleTolerance = method.tolerance;
      const EdgeOptions rising{OVRA_POLARITY_RISING, 3, 3, 10, 4, 1};
      const auto report = Owned(ovraStraightEdge(image, box, direction, &rising, &options));
      ASSERT_EQ(report->numStraightEdges, 1u);
      const StraightEdge_QBX& line = report->straightEdges[0];
      EXPECT_NEAR(line.angle, tilt, method.degrees);
      EXPECT_NEAR(depth(MiddleOf(line)), 0, method.pixels);
      EXPECT_NEAR(depth(ToDouble(line.usedEdges->point)), 0, 0.3);
      EXPECT_GT(line.score, 200);
    }
  }
}

TEST(StraightEdge, ProjectionsFindEdgesNearTheBorder) {
  const AutoROI whole = RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 320, 240}}});
  for (uint32_t i = 0; i < 16; ++i) {
    // The mode changes every four scenes and the tilt after eight, so the 16 scenes cover each mix
    // of direction, mode and tilt once.
    const uint32_t direction = i % 4, mode = OVRA_PROJECT_FIRST + i / 4 % 2;
    const double tilt = i < 8 ? -8.5 : 7;
    // The edge lies 35 pixels before the border at which the search ends. With a tilt of 8.5 it
    // strays by 160 * tan(8.5) = 24 pixels at most, so it still crosses the whole image.
    const PointDouble middle =
        direction < 2 ? PointDouble{i % 2 ? 35. : 285., 120} : PointDouble{160, i % 2 ? 35. : 205.};
    const auto depth = HalfPlaneDepth(middle, kSearchAngles[direction] + tilt);
    const StraightEdgeOptions options = OptionsOf(mode);
    const auto report =
        Owned(ovraStraightEdge(EdgeScene(320, 240, depth, i), whole, direction, nullptr, &options));
    ASSERT_EQ(report->numStraightEdges, 1u) << i;
    EXPECT_NEAR(depth(ToDouble(report->straightEdges->start)), 0, 2) << i;
    EXPECT_NEAR(depth(ToDouble(report->straightEdges->end)), 0, 2) << i;
  }
}

TEST(StraightEdge, FindsAnEdgeThatLeavesTheImageSideways) {
  const AutoROI whole = RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 160, 120}}});
  // Over half the height, a tilt of 20 moves the edge by 60 * tan(20) = 22 pixels. Around x = 10
  // it runs from -12 to 32, so some search lines never meet it.
  for (const double x : {10, 149}) {
    for (const double tilt : {-20, 20}) {
      const auto depth = HalfPlaneDepth({x, 60}, tilt);
      const TestImage image = EdgeScene(160, 120, depth);
      for (const uint32_t mode : {OVRA_FIT_FIRST_EDGES, OVRA_FIT_STRONGEST_EDGES, OVRA_VOTE}) {
        StraightEdgeOptions options = OptionsOf(mode);
        // The default range of 10 would refuse a tilt of 20.
        options.angleRange = 30;
        const EdgeOptions broad{OVRA_POLARITY_ALL, 7, 3, 40, 4, 1};
        const auto report = Owned(ovraStraightEdge(image, whole, 0, &broad, &options));
        ASSERT_EQ(report->numStraightEdges, 1u) << x << ' ' << tilt << ' ' << mode;
        EXPECT_NEAR(depth(MiddleOf(report->straightEdges[0])), 0, 2);
      }
    }
  }
}

TEST(StraightEdge, ARazorSharpEdgeIsOneLine) {
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 150, 150}}});
  // Half degrees are exact in binary, so the loop does reach 8.
  for (double tilt = -8; tilt <= 8; tilt += 0.5) {
    const auto depth = HalfPlaneDepth({80, 80}, tilt);
    // Pixels are either 30 or 220 with nothing between, which makes a tilted edge a staircase.
    const TestImage image = GeneratedImage<PixelU8>(160, 160, [&](int x, int y) {
      return depth(PixelCentre({x, y})) > 0 ? 220 : 30;
    });
    // Two lines are asked for; with one, an edge that was split in two would go unnoticed.
    const StraightEdgeOptions options = OptionsOf(OVRA_PROJECT_FIRST, 2);
    const auto report = Owned(ovraStraightEdge(image, box, 0, nullptr, &options));
    ASSERT_EQ(report->numStraightEdges, 1u) << tilt;
    EXPECT_NEAR(report->straightEdges->angle, tilt, 1.1);
  }
}

TEST(StraightEdge, AnglesCountFromTheRegionAndIncludeTheOrientation) {
  const TestImage image = EdgeScene(200, 200, HalfPlaneDepth({100, 100}, 53));
  // The region is turned by 30 degrees, so the edge at 53 has the angle 23 relative to it.
  const AutoROI turned = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {40, 50, 160, 150, 30000}}});
  for (uint32_t mode = 0; mode <= 4; ++mode) {
    StraightEdgeOptions options = OptionsOf(mode);
    options.angleRange = 5;
    // The window is 0 ± 5 here and misses the edge at 23. The fits and the vote find nothing,
    // while the projections do report a line.
    EXPECT_EQ(Owned(ovraStraightEdge(image, turned, 0, nullptr, &options))->numStraightEdges == 0,
              mode <= OVRA_VOTE)
        << "a projection sees the smear; mode " << mode;
    // Now the window runs from 15 to 25 and includes the 23.
    options.orientation = 20;
    const auto report = Owned(ovraStraightEdge(image, turned, 0, nullptr, &options));
    ASSERT_EQ(report->numStraightEdges, 1u) << mode;
    EXPECT_NEAR(report->straightEdges->angle, 23, 1.01) << mode;
  }
}

TEST(StraightEdge, ChoosesAmongSeveralLines) {
  // Steps of 40, 120 and -80.
  const TestImage image = GeneratedImage<PixelU8>(120, 80, [](int x, int) {
    return x < 30 ? 20 : x < 60 ? 60 : x < 90 ? 180 : 100;
  });
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 110, 70}}});
  struct Case {
    uint32_t mode, lineCount;
    std::vector<int> places;
  };
  // Mode, line count and the expected places. The fits give one line even when asked for three.
  // The last case asks for nine and gets the three there are, sorted by place: by strength, 59
  // would come first and 29 last.
  for (const Case& c : std::initializer_list<Case>{{0, 3, {29}},
                                                   {1, 3, {59}},
                                                   {2, 1, {59}},
                                                   {2, 2, {59, 89}},
                                                   {3, 2, {29, 59}},
                                                   {4, 2, {59, 89}},
                                                   {4, 9, {29, 59, 89}}}) {
    StraightEdgeOptions options = OptionsOf(c.mode, c.lineCount);
    options.iterations = 0;
    const auto report = Owned(ovraStraightEdge2(image, box, 0, nullptr, &options, 1));
    std::vector<int> places;
    // The cast cuts off the fraction, so a middle from 29 up to just under 30 counts as 29.
    for (const auto& line : std::span(report->straightEdges, report->numStraightEdges))
      places.push_back(int(MiddleOf(line).x));
    EXPECT_EQ(places, c.places) << "mode " << c.mode;
  }
}

TEST(StraightEdge, AnEdgeBetweenTwoDegreesCountsWithItsOwnStrength) {
  // The whole degrees smear the edge of 25 grey levels below the threshold of 10.
  const auto tilted = HalfPlaneDepth({80, 309}, 0.5);
  // Over the 600 rows of the region, half a degree shifts the edge by 600 * tan(0.5) = 5.2 pixels.
  // Projected at 0 or 1 degrees, the 25 levels spread to about 4.8 per pixel.
  const TestImage image = GeneratedImage<PixelU8>(160, 620, [&](int x, int y) {
    // The clamp makes a ramp one pixel wide across the edge, and the last 0.5 rounds the level
    // before the cast cuts it off.
    return uint8_t(30 + 25 * std::clamp(tilted(PixelCentre({x, y})) + 0.5, 0., 1.) + 0.5);
  });
  StraightEdgeOptions options = OptionsOf(OVRA_PROJECT_STRONGEST);
  // With this tolerance the search has to settle between the whole degrees, where the edge has its
  // full 25 levels.
  options.angleTolerance = 0.1;
  const auto report = Owned(ovraStraightEdge(
      image, RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 150, 610}}}), 0, nullptr, &options));
  ASSERT_EQ(report->numStraightEdges, 1u);
  EXPECT_NEAR(report->straightEdges->angle, 0.5, 0.05);
  EXPECT_NEAR(tilted(MiddleOf(report->straightEdges[0])), 0, 0.3);
}

TEST(StraightEdge, AFaintEdgeBeforeALeaningOneIsNoSmear) {
  // Seen at 0 degrees, the strong edge smears by 200 * tan(6) = 21 pixels to both sides of 83, so
  // from 62 to 104. The faint one at 57 stands just before that.
  const auto faint = HalfPlaneDepth({57, 230}, 0), strong = HalfPlaneDepth({83, 230}, -6);
  const TestImage image = GeneratedImage<PixelU8>(150, 460, [&](int x, int y) {
    const PointDouble p = PixelCentre({x, y});
    return uint8_t(40 + (faint(p) > 0 ? 40 : 0) + (strong(p) > 0 ? 150 : 0));
  });
  // The first line has to be the faint one. Among the two strongest it comes first as well, since
  // lines are listed along the search.
  for (const auto& [mode, count] :
       {std::pair{OVRA_PROJECT_FIRST, 1u}, {OVRA_PROJECT_STRONGEST, 2u}}) {
    const StraightEdgeOptions options = OptionsOf(mode, count);
    const auto report = Owned(ovraStraightEdge(
        image, RegionOf({{OVRA_CONTOUR_RECT, {5, 30, 140, 430}}}), 0, nullptr, &options));
    ASSERT_EQ(report->numStraightEdges, count);
    EXPECT_NEAR(faint(MiddleOf(report->straightEdges[0])), 0, 1);
  }
}

TEST(StraightEdge, DeepImagesLoseNoLinesBesideStrongerOnes) {
  // Three bands, each 15 pixels wide, begin at these points. They are 60, 80 and 100 levels
  // brighter than the ground and tilted by 0, 1 and 2 degrees.
  const PointDouble through[] = {{40, 60}, {75, 60}, {110, 60}};
  for (const uint32_t depth : {8, 12, 16}) {
    const TestImage image = GeneratedImage<PixelU16>(150, 120, [&](int x, int y) {
      double level = 20;
      for (int i = 0; i < 3; ++i) {
        const double inside = HalfPlaneDepth(through[i], i)(PixelCentre({x, y}));
        level += (60 + 20 * i) * std::clamp(std::min(inside, 15 - inside) + 0.5, 0., 1.);
      }
      // Scales the 8-bit level to the depth, by 16 for 12 bits and by 256 for 16. The brightest
      // level, 120, becomes 30720 at most and fits the type.
      return uint16_t(std::ldexp(level, int(depth) - 8));
    });
    ASSERT_EQ(SetBitDepth(image, depth), kSuccess);
    EdgeOptions rising = kDefaultEdgeOptions;
    // Each band also has a falling edge on its far side; with rising edges alone, three lines are
    // the right answer.
    rising.polarity = OVRA_POLARITY_RISING;
    // The threshold grows with the grey levels: 10 in 8 bits is 160 in 12.
    rising.minThreshold = std::ldexp(10.f, int(depth) - 8);
    const StraightEdgeOptions options = OptionsOf(OVRA_PROJECT_STRONGEST, 3);
    const auto report = Owned(ovraStraightEdge(
        image, RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 140, 110}}}), 0, &rising, &options));
    ASSERT_EQ(report->numStraightEdges, 3u) << depth;
    for (int i = 0; i < 3; ++i)
      EXPECT_NEAR(MiddleOf(report->straightEdges[i]).x, through[i].x, 1) << depth;
  }
}

TEST(StraightEdge, ScoresFollowTheBitDepth) {
  const TestImage image =
      GeneratedImage<PixelU16>(40, 40, [](int x, int) { return x < 20 ? 0 : 819; });
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {5, 5, 35, 35}}});
  // The same image is refused until its bit depth is set.
  EXPECT_EQ(Outcome(ovraStraightEdge3(image, box, 0, nullptr, nullptr, 0)),
            kStraightEdgeNoBitDepth);
  ASSERT_EQ(SetBitDepth(image, 12), kSuccess);
  // 819 of 4095 levels is a fifth of the range, hence 200 of 1000.
  EXPECT_EQ(Owned(ovraStraightEdge3(image, box, 0, nullptr, nullptr, 0))->straightEdges->score,
            200);

  HostArray<StraightEdge> found;
  HostArray<GWHandle> used;
  HostArray<GW_SearchLineReport> lines;
  HostError error;
  const StraightEdgeOptions fit = OptionsOf(0);
  // This function reports grey levels, so the same step scores 819.
  GW_StraightEdge(image.ref(), HostRegion(box), nullptr, &fit, 0, found, used, lines, &error);
  EXPECT_EQ(found.elements().at(0).score, 819);
  // The region is 30 pixels high and the step is 3, which makes 30 / 3 + 1 = 11 search lines with
  // one edge each.
  EXPECT_EQ(HostElements<EdgeInfo>(used.elements().at(0)).size(), 11u);
  EXPECT_EQ(lines.elements().size(), 11u);
  // The arrays still hold the results of the call before, and a null region has to empty them.
  GW_StraightEdge4(image.ref(), nullptr, nullptr, &fit, 0, 0, found, used, lines, &error);
  EXPECT_EQ(error.Take(), kBadRegion);
  EXPECT_TRUE(found.elements().empty() && used.elements().empty() && lines.elements().empty());
}

TEST(StraightEdge, TheStrongestEdgesHaveTheFullScoreInEveryDepth) {
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {5, 5, 35, 35}}});
  // Stops at 15, because twice the brightest level of 16 bits would not fit a 16-bit pixel. At 15
  // it is 65534.
  for (uint32_t depth = 8; depth <= 15; ++depth) {
    for (const int frames : {1, 2}) {  // two that were added exceed the depth
      const int bright = frames * ((1 << depth) - 1);
      const TestImage image =
          GeneratedImage<PixelU16>(40, 40, [&](int x, int) { return x < 20 ? 0 : bright; });
      ASSERT_EQ(SetBitDepth(image, depth), kSuccess);
      const auto linesFound = [&](uint32_t mode, double minScore, double maxScore) {
        StraightEdgeOptions options = OptionsOf(mode);
        options.minScore = minScore, options.maxScore = maxScore;
        return Owned(ovraStraightEdge(image, box, 0, nullptr, &options))->numStraightEdges;
      };
      // The window from 1000 to 1000 lets nothing but a full score through, so the smallest
      // rounding error in the scaling would lose the line.
      for (uint32_t mode = 0; mode <= 4; ++mode)
        EXPECT_EQ(linesFound(mode, 1000, 1000), 1u) << depth << ' ' << frames << ' ' << mode;
      // A maximum just under the full score does shut these edges out, even those beyond the
      // range.
      EXPECT_EQ(linesFound(OVRA_PROJECT_STRONGEST, 10, 999), 0u);
    }
  }
}

TEST(StraightEdge, ABlankRegionHasNoLineAndLeavesNoOldOne) {
  // The depth is the same everywhere, so there is no edge to find.
  const TestImage blank = EdgeScene(100, 100, [](PointDouble) { return 9; });
  for (uint32_t mode = 0; mode <= 4; ++mode) {
    TypedArray1D<StraightEdge> found;
    // An old entry that the search must remove although it succeeds and finds nothing.
    found.Resize(1);
    UsedEdges used;
    TypedArray1D<SearchLineReport> lines;
    EXPECT_EQ(StraightEdgeImpl(blank, RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 90, 90}}}),
                               {.options = OptionsOf(mode)}, found, used, lines),
              kSuccess);
    EXPECT_TRUE(found.empty()) << mode;
    EXPECT_EQ(lines.size(), mode <= OVRA_VOTE ? 27u : 1u);
  }
}

TEST(StraightEdge, BadOptions) {
  using Options = StraightEdgeOptions;
  const TestImage image = EdgeScene(24, 24, HalfPlaneDepth({12, 12}, 3));
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {2, 2, 22, 22}}});
  const auto outcome = [&](uint32_t mode, double Options::*field, double value) {
    Options options = OptionsOf(mode);
    options.*field = value;
    return Outcome(bool(Owned(ovraStraightEdge(image, box, 0, nullptr, &options))));
  };
  // Mode 5 does not exist, yet the bad option is what gets reported, since options are checked
  // before the mode. An angle range of 0 is valid, and so the mode shows in the last case.
  EXPECT_EQ(outcome(5, &Options::angleTolerance, 0.0009), kStraightEdgeBadAngleTolerance);
  EXPECT_EQ(outcome(5, &Options::minCoverage, 0), kStraightEdgeBadCoverage);
  EXPECT_EQ(outcome(5, &Options::angleRange, -1), kStraightEdgeBadAngleRange);
  EXPECT_EQ(outcome(5, &Options::angleRange, 0), kStraightEdgeBadSearchMode);
  for (uint32_t mode = 0; mode <= 4; ++mode) {
    for (const auto field : {&Options::orientation, &Options::angleRange, &Options::angleTolerance,
                             &Options::minCoverage, &Options::minSNR, &Options::minScore}) {
      // 0.001 is the lowest angle tolerance accepted. Huge, infinite and NaN values may cost the
      // line but must not make the call fail.
      for (const double value : {0.001, 1e300, double(INFINITY), double(NAN)})
        EXPECT_EQ(outcome(mode, field, value), kSuccess);
    }
  }
}

TEST(StraightEdgeThreads, CoresDoNotChangeAProjection) {
  const TestImage image = EdgeScene(200, 200, HalfPlaneDepth({90, 100}, 4.2));
  const auto startOn = [&](uint32_t count) {
    const ScopedCores cores(count);
    const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 190, 190}}});
    return Owned(ovraStraightEdge(image, box, 0, nullptr, nullptr))->straightEdges->start;
  };
  // Compared for equality, without a tolerance: dividing the work among cores may not change even
  // the last bit. Null options select the projection to the strongest edge.
  EXPECT_EQ(startOn(1), startOn(4));
}

}  // namespace
