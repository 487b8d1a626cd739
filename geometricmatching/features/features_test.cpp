/*
 * Checks feature extraction and the match proposals on traced outlines whose geometry is known
 * exactly. Most tests draw curves, learn their features through FeaturesOf and compare them with
 * the numbers they were drawn from. Tests of matching pass one learnt feature and some turned or
 * resized curves to Proposals, then look at the angle, scale and score that come back. A few call
 * the point grid, the value checks, the angle index or the segmentation directly.
 */
#include <gtest/gtest.h>

#include "geometricmatching/features/point_grid.h"
#include "geometricmatching/features/round_extraction.h"
#include "geometricmatching/features/target_features.h"
#include "testing/traced_curves.h"

namespace GeometricMatching {
namespace {

using std::numbers::pi;

// The curves move in before anything is extracted, because the features keep pointers into them.
FeatureContainers FeaturesOf(std::vector<ModelCurve> curves, const LearnOptions& options = {}) {
  FeatureContainers features;
  features.curves = std::move(curves);
  BuildTemplateFeatures(features, options);
  return features;
}

// An empty list of angles leaves the turn free, while scales stay within 0.8 to 1.2 unless given.
MatchOptions Within(std::vector<FloatInterval> angles, FloatInterval scales = {0.8f, 1.2f}) {
  MatchOptions options;
  options.mode = OVRA_GEOMETRIC_ROTATION | OVRA_GEOMETRIC_SCALE;
  options.angleRanges = std::move(angles), options.scaleRange = scales;
  return options;
}

// The target's features are made the way a template's are, not by BuildTargetFeatures. They live
// only during this call, so tests read the pose and score of a candidate but not the feature it
// points to.
MatchCandidates Proposals(const Feature& learnt, std::vector<ModelCurve> curves,
                          const MatchOptions& options = Within({})) {
  IndexedFeatures target({8, 8});
  target.features = FeaturesOf(std::move(curves));
  MatchCandidates candidates;
  learnt.GenerateMatches(TargetFeatures(target), options, candidates);
  return candidates;
}

TEST(PointGrid, FindsAllThatLieNear) {
  PointGrid grid(10);
  std::vector<PointDouble> points;
  for (int i = 0; i < 500; ++i) {
    // Scatters the points over both signs, x from -50.5 to 345.5 and y from -50.5 to 159.5, so
    // that cells on either side of zero are used.
    points.push_back({i * i % 397 - 50.5, i * 7 % 211 - 50.5});
    grid.Add(points.back());
  }
  // With cells of 10 these reaches stay below one cell, span several, and exceed the whole grid.
  for (const double reach : {4.0, 25.0, 1e9}) {
    for (const PointDouble p : points) {
      const auto isNear = [&](size_t i) { return PointLength(points[i] - p) <= reach; };
      std::vector<size_t> expected;
      for (size_t i = 0; i < points.size(); ++i)
        if (isNear(i)) expected.push_back(i);
      // Compares the order too: indexes must come back ascending, as the plain loop finds them.
      EXPECT_EQ(grid.Near(p, reach, isNear), expected) << reach;
    }
  }
}

TEST(FeatureChecks, AdmitWhatLearntSizesAndDirectionsCanBecome) {
  const MatchOptions options = Within({{350, 360}, {0, 20}}, {0.8f, 1.7f});
  const ValueCheck sizes = ValueCheck::Scaled({10, 20}, options);
  // Scaling 10 to 20 by 0.8 to 1.7 gives 8 to 34, but the check is wider and admits 5 to 40. NaN
  // must fail it.
  EXPECT_TRUE(sizes(5.01) && sizes(39.99) && !sizes(4.99) && !sizes(40.01) && !sizes(NAN));
  // The second range reaches up to 80 under the same options, so 79 passes once the two are
  // combined.
  EXPECT_TRUE(Combine(sizes, ValueCheck::Scaled({20, 40}, options))(79));

  AngleMask learnt;
  AddAngleRange(learnt, ToRadians(-10), ToRadians(10));
  // From -10 to 10 there are 21 whole degrees; one more at each end makes 23, from 349 round to
  // 11.
  EXPECT_TRUE(learnt.count() == 23 && learnt[349] && learnt[11]);
  const ValueCheck turned = ValueCheck::Turned(learnt, options);
  // Turning -10 to 10 by -10 to 20 gives -20 to 30. The check allows some slack: -26 and 35 still
  // pass, -28 and 38 do not.
  for (const double degrees : {-26, 0, 35}) EXPECT_TRUE(turned(ToRadians(degrees))) << degrees;
  for (const double degrees : {-28, 38, 180}) EXPECT_FALSE(turned(ToRadians(degrees))) << degrees;
  // An allowed range of nearly a full turn must also admit 1 radian, about 57 degrees.
  EXPECT_TRUE(ValueCheck::Turned(learnt, Within({{0.2f, 349}}))(1));
}

TEST(AngleIndex, WindowsReachRoundBothEnds) {
  const int items[3] = {};
  // Keys repeat after pi, so 3.1 and 0.05 are only about 0.09 apart, while 1 is far from both. The
  // last argument is as wide as the windows reach below.
  const AngleIndex<int> index({{3.1, items}, {1, items + 1}, {0.05, items + 2}}, 0.2);
  // The base holds each item once, without whatever serves the wrap-around.
  EXPECT_EQ(index.Base().size(), 3u);
  for (const double key : {0.0, 3.14}) {
    // Round 0 the window finds 3.1 as -0.04, and round 3.14 it finds 0.05 as 3.19. Both times the
    // item at 3.1 comes first.
    const auto found = index.Between(key - 0.2, key + 0.2);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_TRUE(found[0].item == items && found[1].item == items + 2);
  }
}

TEST(Polylines, SegmentsEndAtCorners) {
  struct Case {
    const char* name;
    ModelCurve curve;
    bool mergeNearStraight;
    std::vector<CornerType> corners;
  };
  using enum CornerType;
  const std::vector<CornerType> square(4, kRightAngle);
  for (Case c : {
           // The bend of 100 by 6 turns by 6.9 degrees and gives no corner. Those of 15 by 2.5 and
           // 24 by 4 both turn by 18.9 degrees, so with merging on only the length of their arms,
           // about 15 or 24, decides whether the corner stays.
           Case{"two points", {{{0, 0}, {1, 0}}}, false, {}},
           Case{"elbow", Traced({{0, 0}, {50, 0}, {50, 50}}), false, {kRightAngle}},
           Case{"under 8 degrees", Traced({{0, 0}, {100, 6}, {200, 0}}), false, {}},
           Case{"flat", Traced({{0, 0}, {15, 2.5}, {30, 0}}), false, {kFlat}},
           Case{"flat and near", Traced({{0, 0}, {15, 2.5}, {30, 0}}), true, {}},
           Case{"flat and far", Traced({{0, 0}, {24, 4}, {48, 0}}), true, {kFlat}},
           Case{"from a corner", TracedLoop({{0, 0}, {99, 0}, {99, 99}, {0, 99}}), false, square},
           Case{"from a side", TracedLoop({{40, 0}, {99, 0}, {99, 99}, {0, 99}, {0, 0}}), false,
                square},
           Case{"all in one place", {std::vector<PointDouble>(70), true}, false, {}},
       }) {
    std::vector<Corner> corners;
    ExtractPolylineSegments(c.curve, {2, 2, c.mergeNearStraight}, corners);
    std::vector<CornerType> types;
    for (const Corner& corner : corners) {
      types.push_back(corner.cornerType);
      EXPECT_EQ(corner.segment1->end, corner.segment2->start) << c.name;
    }
    EXPECT_EQ(types, c.corners) << c.name;
    // An open curve has one segment more than corners, and a closed one as many as corners. A
    // closed curve without corners still has one segment.
    EXPECT_EQ(c.curve.segments.size(), types.size() + !(c.curve.closed && !types.empty()))
        << c.name;
  }
}

TEST(Polylines, SplitsOneAfterAnotherNeedNoStack) {
  // The radius grows with every quarter turn, so the point farthest from a chord lies close to its
  // outer end. Splits thus take off few points at a time, and recursion would go thousands of
  // calls deep.
  ModelCurve spiral;
  for (int i = 0; i < 10000; ++i)
    spiral.points.push_back(PolarPoint{20.0 + i, i * pi / 2}.Vector());
  std::vector<Corner> corners;
  ExtractPolylineSegments(spiral, {}, corners);
  // Every point but the two ends is a sharp turn and must become a corner.
  EXPECT_EQ(corners.size(), spiral.points.size() - 2);
}

TEST(Corners, AChamferLeavesAVirtualOneThatProposesTheTurn) {
  const ModelCurve chamfer = Traced({{100, 0}, {10, 0}, {0, 10}, {0, 130}});
  const FeatureContainers features = FeaturesOf({chamfer});
  // Two real corners at the ends of the chamfer, then the virtual one where the long arms would
  // meet, at the origin.
  ASSERT_EQ(features.corners.size(), 3u);
  const Corner& corner = features.corners[2];
  const auto report = std::get<CornerReportData>(corner.Report().record);
  EXPECT_TRUE(report.isVirtual && PointLength(corner.location) < 1e-4 && corner.IsDistinctive());
  // The bisector of the two arms points at 45 degrees in the curve's coordinates, which the report
  // gives as 360 - 45.
  EXPECT_NEAR(report.rotation, 315, 1e-6);
  EXPECT_NEAR(report.enclosedAngle, 90, 1e-6);
  // The gaps of 10 to the virtual corner are set against arms of 90 and 120: 1 - (0.111 + 0.083) /
  // 4 = 0.951.
  EXPECT_NEAR(corner.strength, 1 - (10 / 90.0 + 10 / 120.0) / 4, 1e-6);
  EXPECT_EQ(features.corners[0].strength, 0);  // one arm is short

  const MatchCandidates candidates = Proposals(corner, {TurnedClockwise(chamfer, 0.5)});
  ASSERT_EQ(candidates.size(), 1u);
  EXPECT_NEAR(candidates[0].angle, 0.5, 1e-6);
  EXPECT_NEAR(candidates[0].score, 1, 1e-6);
  // 0.5 radians are 28.6 degrees, outside the allowed 0 to 20.
  EXPECT_TRUE(Proposals(corner, {TurnedClockwise(chamfer, 0.5)}, Within({{0, 20}})).empty());
}

TEST(Corners, PointIntoTheirOpeningWhereverTheCurveStarts) {
  // A box of 120 by 80 round the origin with one corner cut off: three right angles are real and
  // the fourth is virtual.
  std::vector<PointDouble> vertices{{-60, -30}, {-50, -40}, {60, -40}, {60, 40}, {-60, 40}};
  for (size_t start = 0; start < vertices.size(); ++start) {
    std::ranges::rotate(vertices, vertices.begin() + 1);
    const auto features = FeaturesOf({TracedLoop(vertices)});
    int count = 0;
    for (const Corner& corner : features.corners) {
      if (corner.cornerType != CornerType::kRightAngle) continue;
      ++count;
      // For a corner at (60, 40) the inward bisector gives -(60 + 40) / 1.414 = -70.7; one
      // pointing outwards would give +70.7.
      EXPECT_LT(Dot(PolarPoint{1, corner.orientation}.Vector(), corner.location), -60) << start;
    }
    EXPECT_EQ(count, 4) << start;
  }
}

TEST(Corners, OfTwoInOnePlaceTheStrongerOrTheFirstCounts) {
  const auto elbow = [](double at, double arm) {
    return Traced({{at + arm, 0}, {at, 0}, {at, arm}});
  };
  // The corner at 0 loses to the stronger one at 3, and the one at 5 is as strong but comes later.
  // The one at 11 is 8 away from the survivor and stays.
  const auto features = FeaturesOf({elbow(0, 40), elbow(3, 60), elbow(5, 60), elbow(11, 40)});
  std::vector<bool> counts;
  for (const Corner& corner : features.corners) counts.push_back(corner.strength > 0);
  EXPECT_EQ(counts, (std::vector<bool>{false, true, false, true}));
}

TEST(Corners, LinesThatAllCrossEndAsAFlood) {
  ModelCurve star;
  // Steps of 2.4 radians make 399 long chords in ever new directions, some 79000 pairs whose lines
  // can meet.
  for (int i = 0; i < 400; ++i) star.points.push_back(PolarPoint{200, i * 2.4}.Vector());
  // Only learning reports the flood as an error, and FeaturesOf learns.
  EXPECT_EQ(StatusOf([&] { FeaturesOf({star}); }), kOutOfMemory);
}

TEST(RoundFeatures, ClosedCurvesGiveCirclesAndEllipses) {
  struct Case {
    double a, b;
    bool ellipse;
  };
  for (const auto [a, b, ellipse] : {Case{8, 8, false}, Case{40, 40, false}, Case{9, 6, true},
                                     Case{15, 12, true}, Case{40, 35, true}, Case{70, 35, true}}) {
    const auto features = FeaturesOf({TurnedClockwise(TracedEllipse(a, b), 0.5)});
    ASSERT_EQ(features.circles.size(), 1u) << a;
    const Circle& circle = features.circles[0];
    EXPECT_TRUE(circle.isEllipse == ellipse && circle.strength > 0.99) << a;
    EXPECT_LT(std::hypot(circle.semiMajor - a, circle.semiMinor - b), 0.01) << a;
    // An ellipse looks the same after half a turn, so its angle is compared without direction. A
    // circle has none and reports 0.
    EXPECT_NEAR(UndirectedRadians(circle.angle), ellipse ? 0.5 : 0, 0.001) << a;
    EXPECT_TRUE(features.lines.empty() && features.closedCurves.empty()) << a;
    // The circle has used the segments, so corners between them must no longer count.
    for (const Corner& corner : features.corners) EXPECT_EQ(corner.strength, 0) << a;
  }
  // With a radius of 4 the outline is only about 25 long, too small to be learnt.
  EXPECT_TRUE(FeaturesOf({TracedEllipse(4, 4)}).circles.empty());
}

TEST(RoundFeatures, OpenCurvesGiveArcsWhicheverWayTheyRun) {
  struct Case {
    double radius, from, to;
  };
  // The second arc passes a full turn at 6.28 and must still end at 8, not at 1.72. The third runs
  // backwards, yet its angles come out in ascending order.
  for (const auto [radius, from, to] : {Case{15, 1, 4}, Case{60, 5, 8}, Case{60, 3, 0.5}}) {
    const auto features = FeaturesOf({TracedEllipse(radius, radius, from, to)});
    ASSERT_EQ(features.arcs.size(), 1u) << from;
    const ConstCurve& arc = features.arcs[0];
    EXPECT_NEAR(arc.radius, radius, 0.01);
    EXPECT_NEAR(arc.startAngle, std::min(from, to), 0.01);
    EXPECT_NEAR(arc.endAngle, std::max(from, to), 0.01);
    EXPECT_LE(features.lines.size(), 2u);  // the chords at its very ends may stay
  }
  // Open, but covering 5.5 of 6.28 radians, or 88 percent, it counts as a circle.
  const auto nearlyWhole = FeaturesOf({TracedEllipse(60, 60, 0, 5.5)});
  EXPECT_TRUE(nearlyWhole.circles.size() == 1 && nearlyWhole.arcs.empty());
}

// Its arc has a radius of 60 and reaches from -halfArc to halfArc; `start` is a share of that.
ModelCurve CutCircle(double halfArc, double start) {
  ModelCurve curve = TracedEllipse(60, 60, -halfArc, halfArc);
  // Worked out before the chord is added, so that the start is a share of the arc and not of the
  // whole outline.
  const size_t first = size_t(start * double(curve.points.size()));
  const ModelCurve chord = Traced({curve.points.back(), curve.points.front()});
  // The chord's end points are already on the arc and would otherwise appear twice.
  curve.points.insert(curve.points.end(), chord.points.begin() + 1, chord.points.end() - 1);
  std::ranges::rotate(curve.points, curve.points.begin() + first);
  curve.closed = true;
  return curve;
}

TEST(RoundFeatures, AnArcMayPassTheStartOfAClosedCurve) {
  // The arc spans 3.8 radians and the curve starts a third of the way along, at -0.63. Cut there,
  // the longer piece would have its middle at 0.63 and cover only 40 percent, so the checks below
  // tell whether the two pieces were joined.
  const auto features = FeaturesOf({CutCircle(1.9, 1 / 3.0)});
  ASSERT_EQ(features.arcs.size(), 1u);
  EXPECT_NEAR(features.arcs[0].radius, 60, 0.01);
  EXPECT_NEAR(SignedRadians(features.arcs[0].MiddleAngle()), 0, 0.25);
  EXPECT_GT(features.arcs[0].coverage, 0.5);
}

TEST(RoundFeatures, NoArcOfACutCircleCoversItsFlat) {
  constexpr double kHalfArc = 2.6;
  LearnOptions options;
  options.kinds.circles = false;  // or the whole would be one
  size_t count = 0;
  // Sixteen starts along the arc; the step is an exact binary fraction, so the count does not
  // depend on rounding.
  for (double start = 0; start < 1; start += 1 / 16.0) {
    for (const ConstCurve& arc : FeaturesOf({CutCircle(kHalfArc, start)}, options).arcs) {
      if (std::abs(arc.radius - 60) > 1) continue;  // a small one round a corner
      // Coverage is a share of the full circle, so pi times it is half the arc's span. The whole
      // arc, with its middle at 0 and a coverage of 0.828, reaches 2.6.
      const double reach = std::abs(SignedRadians(arc.MiddleAngle())) + pi * arc.coverage;
      EXPECT_LT(reach, kHalfArc + 0.05) << start;
      ++count;
    }
  }
  // Keeps the test from passing because no large arcs were found at all.
  EXPECT_GT(count, 8u);
}

TEST(RoundFeatures, RunsOfUnlikeStepsMergeOnlyOnOneCircle) {
  // Steps are 20 points long up to the joint at 60 and 30 points after it, so the joint is also
  // where their length changes.
  constexpr size_t kVertices[] = {0, 20, 40, 60, 90, 120, 150, 180}, kJoint = 60;
  for (const double widening : {1.0, 1.5}) {
    ModelCurve curve = TracedEllipse(100, 100, 0, 1.8);
    const PointDouble joint = curve.points[kJoint];
    // Stretching all that follows about the joint keeps the direction there but turns the radius
    // of 100 into 150, so two circles meet smoothly. At a widening of 1 nothing changes and the
    // steps must merge into one arc.
    for (PointDouble& p : std::span(curve.points).subspan(kJoint))
      p = joint + widening * (p - joint);
    // All segments are made before any corner, since corners hold pointers to them and a growing
    // list would move them.
    for (size_t i = 1; i < std::size(kVertices); ++i)
      curve.segments.emplace_back(curve, curve.points[kVertices[i - 1]],
                                  curve.points[kVertices[i]]);
    std::vector<Corner> corners;
    for (size_t i = 1; i < curve.segments.size(); ++i)
      corners.emplace_back(curve.segments[i - 1], curve.segments[i]);
    FeatureContainers features;
    ExtractionOptionsTable table;
    table.arcs = {ValueCheck(), 0.5};
    ExtractConstCurveFeatures(curve, corners, features, table);
    ASSERT_EQ(features.arcs.size(), widening == 1 ? 1u : 2u);
    EXPECT_NEAR(SignedRadians(features.arcs[0].startAngle), 0, 0.01);
    // Stretching does not change directions, so the last arc ends at 1.8 in both passes.
    EXPECT_NEAR(features.arcs.back().endAngle, 1.8, 0.01);
    EXPECT_NEAR(features.arcs.back().radius, 100 * widening, 0.01);
  }
}

TEST(RoundFeatures, CirclesAndArcsProposeEachOther) {
  const auto learnt = FeaturesOf({TracedEllipse(50, 50), TracedEllipse(50, 50, 0, 3)});
  const std::vector<ModelCurve> curves{TracedEllipse(55, 55), TracedEllipse(100, 100),
                                       TracedEllipse(60, 30), TracedEllipse(45, 45, 1.25, 3.75)};
  MatchOptions options = Within({});
  // Reads the options by reference, so the change to them below takes effect at the next call.
  const auto ofCircle = [&] { return Proposals(learnt.circles[0], curves, options); };
  // Of the targets only the circle of 55 fits: that of 100 would need a scale of 2, and the
  // ellipse has another shape.
  ASSERT_EQ(ofCircle().size(), 1u);
  EXPECT_NEAR(ofCircle()[0].scale, 1.1, 1e-4);
  // A circle looks the same however it is turned, so it can propose no angle.
  EXPECT_FALSE(ofCircle()[0].HasAngle());
  options.mode |= OVRA_GEOMETRIC_OCCLUSION, options.occlusionRange = {0, 25};
  // With occlusion the arc of radius 45 may be a partly hidden circle, at a scale of 0.9.
  EXPECT_EQ(ofCircle().size(), 2u);

  const MatchCandidates ofArc = Proposals(learnt.arcs[0], curves);
  ASSERT_EQ(ofArc.size(), 2u);
  // The middles of the arcs lie at 1.5 and 2.5, which makes a turn of 1. The score is the share of
  // angle they have in common, 2.5 of 3.
  EXPECT_NEAR(ofArc[0].angle, 1, 0.001);
  EXPECT_NEAR(ofArc[0].score, 2.5 / 3, 0.001);
  EXPECT_NEAR(ofArc[1].scale, 1.1, 1e-4);
}

TEST(ClosedCurves, ProposeEachSymmetricTurnWhicheverWayTheyRun) {
  const ModelCurve triangle = TracedLoop({{0, 0}, {120, 0}, {20, 60}});
  const ModelCurve box = TracedLoop({{0, 0}, {120, 0}, {120, 50}, {0, 50}});
  const auto learnt = FeaturesOf({triangle, box});
  ASSERT_EQ(learnt.closedCurves.size(), 2u);
  EXPECT_EQ(learnt.closedCurves[0].symmetryOrder, 1);
  EXPECT_EQ(learnt.closedCurves[1].symmetryOrder, 2);
  std::vector<ModelCurve> curves{TurnedClockwise(triangle, 1), TurnedClockwise(box, 1)};
  // The second pass runs the same outlines the other way round, which must not change what is
  // proposed.
  for (int pass = 0; pass < 2; ++pass) {
    for (const ClosedCurveFeature& feature : learnt.closedCurves) {
      const MatchCandidates candidates = Proposals(feature, curves);
      // The number also shows that the other shape among the targets proposes nothing.
      ASSERT_EQ(std::ssize(candidates), feature.symmetryOrder);
      for (const MatchCandidate& candidate : candidates) {
        // For the box both 1 and 1 + pi are right; the remainder by the symmetry step brings
        // either close to 0.
        EXPECT_NEAR(std::remainder(candidate.angle - 1, kTwoPi / feature.symmetryOrder), 0, 0.07);
        EXPECT_NEAR(candidate.scale, 1, 0.01);
      }
    }
    for (ModelCurve& curve : curves) std::ranges::reverse(curve.points);
  }
  // A turn of 1 is about 57 degrees, far from the 180 to 200 allowed.
  EXPECT_TRUE(Proposals(learnt.closedCurves[0], curves, Within({{180, 200}})).empty());
}

TEST(NormalizedCurves, DataLeadBackToEquidistantPoints) {
  // The repeated point adds no length. The path is 40 long, so five points stand 10 apart.
  const std::vector<PointDouble> source{{0, 0}, {30, 0}, {30, 0}, {30, 10}};
  const std::vector<PointDouble> expected{{0, 0}, {10, 0}, {20, 0}, {30, 0}, {30, 10}};
  const NormalizedCurve data(source, 5);
  EXPECT_TRUE(std::ranges::equal(data.source, source));
  // The centroid of the five is (18, 2), and their squared distances to it are 328, 68, 8, 148 and
  // 208, together 760.
  EXPECT_DOUBLE_EQ(data.norm * data.norm, 760);
  ASSERT_EQ(data.points.size(), 10u);
  // The five points are stored twice in a row, hence the index modulo 5. Scaling by the norm and
  // adding the centroid must give back the original places.
  for (size_t i = 0; i < 10; ++i)
    EXPECT_LT(PointLength(data.norm * data.points[i] + data.centroid - expected[i % 5]), 1e-12);
}

}  // namespace
}  // namespace GeometricMatching
