/*
 * Checks the linear features from drawn outlines: the outlines are traced into curves, features
 * are learnt from them, and one learnt feature is then matched against the curves of a target.
 * CurvesOf makes the curves, Learnt extracts a template's features, and Proposals runs the steps
 * of a search for a single feature. Two tests call the extraction steps themselves with learning
 * switched off, because they depend on the order of the steps or on the limits of a search.
 */
#include "geometricmatching/features/linear/linear_extraction.h"
#include "geometricmatching/features/target_features.h"
#include "geometry/turns.h"
#include "testing/checks.h"
#include "testing/traced_curves.h"

namespace GeometricMatching {
namespace {

using Outline = std::vector<PointDouble>;

// Curves through the vertices, a point for each pixel, turned about (0, 0) and moved.
FeatureContainers CurvesOf(const std::vector<Outline>& outlines, double degrees = 0) {
  // The turn comes before the shift, so a vertex (x, y) lands at its turned position plus (200,
  // 200). Expected positions have to be worked out in the same order.
  FeatureContainers features;
  for (const Outline& outline : outlines) {
    ModelCurve& curve =
        features.curves.emplace_back(TurnedClockwise(Traced(outline), ToRadians(degrees)));
    // An outline counts as closed only if it repeats its first vertex exactly.
    curve.closed = outline.front() == outline.back();
    for (PointDouble& p : curve.points) p = p + PointDouble{200, 200};
  }
  return features;
}

FeatureContainers Learnt(const std::vector<Outline>& outlines) {
  FeatureContainers features = CurvesOf(outlines);
  BuildTemplateFeatures(features, {});
  return features;
}

// What `learnt` proposes among the curves.
struct Proposals {
  // The size ranges come from `learnt` alone, so the target gets just the features that this one
  // asks for. The ranges have to be gathered before the target is built, and the target before the
  // poses are proposed.
  Proposals(const Feature& learnt, FeatureContainers curves,
            std::vector<MatchRangeEntry> ranges = {})
      : options(GPM_MatchSetupData({.ranges = ranges}), 1, 0), target({1, 1}) {
    SizeRanges sizes;
    learnt.UpdateSizeRanges(sizes);
    target.features = std::move(curves);
    BuildTargetFeatures(target.features, MatchExtractionOptions(sizes, options));
    learnt.GenerateMatches(TargetFeatures(target), options, found);
  }

  // Clockwise.
  std::vector<int> Degrees() const {
    std::vector<int> degrees;
    for (const MatchCandidate& pose : found) degrees.push_back(std::lround(ToDegrees(pose.angle)));
    return degrees;
  }

  MatchOptions options;
  IndexedFeatures target;
  MatchCandidates found;
};

// Closed, 100 by 60.
const Outline kBox{{0, 0}, {100, 0}, {100, 60}, {0, 60}, {0, 0}};
// The left end of the same box: a base of 60 and two arms of 70, open on the right.
const Outline kBarEnd{{70, 0}, {0, 0}, {0, 60}, {70, 60}};

Outline Level(double y, double left = 0, double right = 100) { return {{left, y}, {right, y}}; }

TEST(LinearFeatures, LinesAreFittedAndTheLaterOfTwoAlikeLosesItsStrength) {
  // The second line runs the other way but lies within 1.5 pixels of the first, so it counts as
  // its double. The third is 4 away and the fourth starts beyond the first one's end, so both keep
  // their strength.
  const auto features = Learnt({Level(0), {{100, 1}, {0, 1.5}}, Level(4), Level(0, 110, 200)});
  std::vector<double> strengths;
  for (const Line& line : features.lines) strengths.push_back(std::round(100 * line.strength));
  EXPECT_EQ(strengths, std::vector<double>({100, 0, 100, 100}));
  EXPECT_NEAR(features.lines[0].length, 99, 1e-3);
  // A line has no direction of its own, so each match yields two poses half a turn apart.
  EXPECT_EQ(Proposals(features.lines[0], CurvesOf({Level(0)}, 30)).Degrees(),
            std::vector({30, -150}));
  // A target line of 60 pixels against the learnt 100 gives no pose.
  EXPECT_EQ(Proposals(features.lines[0], CurvesOf({Level(0, 0, 60)})).found.size(), 0u);
}

TEST(LinearFeatures, ALineScoresByCoverDistanceAndAngle) {
  const auto features = Learnt({Level(0), Level(9, 50, 150)});
  const MatchResult pose{.position = {200, 150}, .angle = 0, .scale = 1};
  const auto score = [&](const Line& target, PolarPoint foot) {
    return ScoreLineCorrespondence({features.lines[0], pose, pose.position, 0}, {50, 1}, target,
                                   foot, /*ignoreAngle=*/false)
        .score;
  };
  EXPECT_NEAR(score(features.lines[0], {50, 1}), 1, 1e-9);
  // This line runs from 50 to 150, so it covers only half of the learnt one; its foot is also 5
  // farther out and turned by 11 degrees.
  EXPECT_NEAR(score(features.lines[1], {55, 1 + ToRadians(11)}), 0.5, 1e-9);
}

TEST(LinearFeatures, ParallelLinesOverlapAndDifferByLittle) {
  struct Case {
    const char* name;
    Outline other;
    size_t count;
  };
  // Learning pairs lines up to 10 degrees apart. The drop of 16 over 100 is 9.1 degrees, though as
  // undirected angles the two lie near opposite ends of the range; the rise of 20 is 11.3 degrees
  // and fails.
  for (const Case& c :
       {Case{"opposed", {{100, 30}, {0, 30}}, 1},
        Case{"across the half turn", {{0, 30}, {100, 14}}, 1},
        Case{"11 degrees", {{0, 30}, {100, 50}}, 0}, Case{"beyond the end", Level(30, 101, 200), 0},
        Case{"too near", Level(4), 0}}) {
    EXPECT_EQ(Learnt({Level(0), c.other}).parallelLines.size(), c.count) << c.name;
  }
  const auto features = Learnt({Level(0), {{150, 30}, {50, 30}}});
  const ParallelLines& lines = features.parallelLines[0];
  // The lines share 50 of their 100 pixels, so the overlap is 0.5. Their length supports a
  // distance of 30 fully, which gives (0.5 + 1) / 2 = 0.75.
  EXPECT_EQ(std::tuple(lines.separation, lines.overlapRatio, lines.strength, lines.reversed),
            std::tuple(30, 0.5, 0.75, true));
  EXPECT_EQ(lines.location, PointDouble(275, 215));
}

TEST(LinearFeatures, APairAtAWrongAxisDoesNotHideLaterOnes) {
  // Only the bars 0 to 10 and 50 to 70 lie apart. Their midlines, at 5 and 60, are 55 apart, which
  // leaves a gap of 40; in the other combinations the two touch or overlap.
  const std::vector<Outline> bars{Level(0), Level(10), Level(50), Level(70)};
  const auto learnt = Learnt(bars);
  ASSERT_EQ(learnt.pairs.size(), 1u);
  EXPECT_EQ(learnt.pairs[0].separation, 55);

  FeatureContainers target = CurvesOf(bars, 22);  // its lines pass their wider checks
  for (ModelCurve& curve : CurvesOf(bars, 30).curves) {
    for (PointDouble& p : curve.points) p.x += 400;
    target.curves.push_back(curve);
  }
  // The range counts angles the other way round from Degrees, so -31 to -30 admits the copy turned
  // by 30 and leaves out the one turned by 22.
  const Proposals proposals(learnt.pairs[0], std::move(target), {{OVRA_RANGE_ANGLE, -31, -30}});
  ASSERT_EQ(proposals.Degrees(), std::vector({30, -150}));
  EXPECT_NEAR(proposals.found[0].additional->second.scale, 1, 1e-9);
}

TEST(LinearFeatures, ALegPointsAlongItsBar) {
  const auto features = Learnt({kBarEnd});
  ASSERT_EQ(features.legs.size(), 1u);
  const Leg& leg = features.legs[0];
  EXPECT_EQ(std::tuple(leg.location, leg.width, leg.length, leg.angle),
            std::tuple(PointDouble(200, 230), 60, 70, 0));
  EXPECT_NEAR(leg.strength, 1, 1e-6);
  // One arm is cut to 35 and the outline is drawn in the opposite order. A leg has a direction, so
  // only one pose comes out: 200 degrees, given as -160.
  const Proposals shorter(leg, CurvesOf({{{35, 60}, {0, 60}, {0, 0}, {70, 0}}}, 200));
  ASSERT_EQ(shorter.Degrees(), std::vector{-160});
  EXPECT_NEAR(shorter.found[0].score, 0.75, 1e-4);
}

TEST(LinearFeatures, ARectangleProposesItsTurnsAlsoWhenHalfHidden) {
  const auto features = Learnt({kBox});
  ASSERT_EQ(features.rectangles.size(), 1u);
  const Rectangle& box = features.rectangles[0];
  EXPECT_EQ(std::tuple(box.longSide, box.shortSide, box.strength), std::tuple(100, 60, 1));
  EXPECT_TRUE(features.legs.empty());

  const PointDouble centre = TurnedClockwise({50, 30}, ToRadians(25)) + PointDouble{200, 200};
  for (const Outline& visible : {kBox, kBarEnd}) {
    // The range leaves out the pose half a turn away. The second outline shows three sides only,
    // so its poses have to come from a leg.
    const Proposals proposals(box, CurvesOf({visible}, 25), {{OVRA_RANGE_ANGLE, -30, -20}});
    ASSERT_FALSE(proposals.found.empty());
    for (const MatchCandidate& pose : proposals.found) {
      EXPECT_NEAR(ToDegrees(pose.angle), 25, 1e-3);
      EXPECT_LT(PointLength(pose.position - centre), 1e-3);
    }
  }
}

TEST(LinearFeatures, TwoCornersMakeAVirtualRectangleThatYieldsToARealOne) {
  // Each curve has one corner, at (0, 0) and (100, 60), and stops 3 pixels short of the other
  // curve, so no curve holds a whole rectangle.
  FeatureContainers features =
      CurvesOf({{{0, 57}, {0, 0}, {97, 0}}, {{3, 60}, {100, 60}, {100, 3}}});
  ExtractionOptionsTable table = LearnExtractionOptions({});
  table.learning = false;
  ExtractCurveFeatures(features, table);
  ExtractVirtualRectangles(features, table);
  ASSERT_EQ(features.rectangles.size(), 1u);
  EXPECT_NEAR(features.rectangles[0].strength, 0.7, 1e-6);
  ExtractParallelLinesByAngle(features, table);
  ExtractRectangles(features, 0, table);
  ASSERT_EQ(features.rectangles.size(), 2u);
  // Even with far less strength than the virtual rectangle's 0.7, the real one has to survive.
  features.rectangles[1].strength = 0.1;
  RemoveDuplicateRectangles(features.rectangles);
  ASSERT_EQ(features.rectangles.size(), 1u);
  EXPECT_FALSE(features.rectangles[0].IsVirtual());
}

TEST(LinearFeatures, AFloodOfPairsIsCutShortOnlyWhenLearning) {
  std::vector<Outline> stripes;
  for (int i = 0; i < 150; ++i) stripes.push_back(Level(6 * i));
  FeatureContainers features = Learnt(stripes);
  // Learning stops at 131072 pairs but looks only before each row, so the last row may run over;
  // hence the looser limit.
  EXPECT_LT(features.pairs.size(), 150000u);
  ExtractionOptionsTable table = LearnExtractionOptions({});
  table.learning = false;
  EXPECT_EQ(StatusOf([&] { ExtractPairsOfParallelLines(features, table); }), kOutOfMemory);
}

}  // namespace
}  // namespace GeometricMatching
