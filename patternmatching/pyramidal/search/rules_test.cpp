/*
 * Checks the rules that thin out candidates, together with the angle ranges of the context and the
 * removal of overlapping matches. The tests build a context from ranges and numbered options
 * through ContextFor, and compare what is left of small candidate lists. In the tables each row is
 * a case of its own, with the expected count or flag beside its input.
 */
#include "patternmatching/pyramidal/search/rules.h"

#include <gmock/gmock.h>

#include "patternmatching/pyramidal/search/overlaps.h"
#include "testing/checks.h"

namespace PatternMatching {
namespace {

using testing::ElementsAre;

MatchContext4 ContextFor(std::vector<RotationAngleRange> ranges, OptionList options = {}) {
  return {options, ranges};
}

TEST(MatchContext, RangesGiveCoarseAndFineDegrees) {
  const MatchContext4 aroundZero = ContextFor({{-10, 10}});
  // Negative degrees come out as 350 to 359. Both ends of the range are in the list, whereas 180
  // lies outside it.
  EXPECT_THAT(aroundZero.CoarseDegrees({0, 180}), ElementsAre(0, 3, 9, 10, 350, 351, 357));
  // Angles count modulo a full turn: 359.6 is -0.4, and 360.4 is 0.4.
  for (const double inside : {-10.0, -0.4, 0.0, 10.0, 359.6, 360.4})
    EXPECT_TRUE(aroundZero.IsAngleInRanges(inside)) << inside;
  for (const double outside : {-10.5, 10.5, 349.0})
    EXPECT_FALSE(aroundZero.IsAngleInRanges(outside));

  const MatchContext4 fractions = ContextFor({{10.5, 20.5}});
  // Both ends round up, 10.5 to 11 and 20.5 to 21.
  for (int degree = 0; degree <= 360; ++degree)
    EXPECT_EQ(fractions.IsDegreeSearched(degree), degree >= 11 && degree <= 21) << degree;
  // A full circle gives the same number of degrees wherever it begins.
  for (const RotationAngleRange circle :
       {RotationAngleRange{0, 360}, {-180, 180}, {-90, 270}, {-360, 0}})
    EXPECT_EQ(ContextFor({circle}).CoarseDegrees({}).size(), 62u) << circle.lower;
  EXPECT_FALSE(ContextFor({{0, 0.5}}).AsksForRotation());
}

TEST(CarryRules, CountsAndThresholds) {
  struct Case {
    CarryRule rule;
    int held, requested;
    OptionList options;
    float minimumScore;
    size_t kept;
    size_t capacity = 0;
  };
  // With the minimum score 801, kCoarse has the threshold 0.5 * 0.801 = 0.4005, which 600 scores
  // exceed. Tolerated outliers lower it to 0.28035, which leaves 720. For kShifted it is 0.625 *
  // 0.801, about 0.5006, which leaves 500.
  for (const Case& c : {Case{CarryRule::kShifted, 3, 1, {}, 0, 3},
                        {CarryRule::kShifted, 1000, 2, {{107, 4}}, 0, 50},
                        {CarryRule::kTurned, 1000, 1, {}, 0, 310, 400},
                        {CarryRule::kTurned, 1000, 1, {}, 0, 100, 300},
                        {CarryRule::kCoarse, 1000, 1, {}, 801, 600},
                        {CarryRule::kCoarse, 1000, 1, {{118, 1}}, 801, 720},
                        {CarryRule::kShifted, 1000, 9, {{118, 1}}, 801, 500},
                        {CarryRule::kShifted, 1000, 900, {}, 801, 910}}) {
    Candidates candidates;
    // Scores fall from 1 in steps of 0.001, already best first as KeepCarried needs them.
    for (int i = 0; i < c.held; ++i) candidates.push_back({0, 0, 1 - i / 1000.0});
    KeepCarried(candidates, c.rule, 0, c.requested, c.minimumScore, ContextFor({}, c.options),
                c.capacity);
    EXPECT_EQ(candidates.size(), c.kept);
  }
}

TEST(CarryRules, ClustersLeaveRoomForWeakerPlaces) {
  LearntTemplate learnt;
  learnt.width = learnt.height = 10;
  const TestImage image(OVRA_IMAGE_U8, 100, 100);
  const MatchContext4 context = ContextFor({}, {{113, 0}, {1002, 1}, {1003, 2}, {1004, 0}});
  // Only 100 of the 500 matches fit, and each counts for 1.5 times a cluster of two.
  EXPECT_EQ(LimitRequestedMatches(500, context, image, learnt, 0), 100 * 3);

  Candidates candidates = {{0, 0, .9}, {1, 0, .8}, {2, 0, .7}, {50, 0, .6}, {100, 0, .5}};
  // The place at 0 has room for one neighbour, so the candidate at 2 goes although it scores more
  // than the one at 50. The second and last cluster is the one at 50.
  KeepBestClusters(candidates, 1, context, learnt, 1);
  const auto isAt = [](float x) { return testing::Field(&Candidate::x, x); };
  EXPECT_THAT(candidates, ElementsAre(isAt(0), isAt(1), isAt(50)));
}

TEST(Overlaps, OnePoseOfEachAngleStays) {
  // 0 and 360 degrees are one pose, 1 degree is another.
  Candidates twins = {{1, 2, .9, 0}, {1, 2, .9, 360}, {1, 2, .8, 1}};
  RemoveDuplicateAngleMatches(twins);
  EXPECT_THAT(twins, ElementsAre(Candidate{1, 2, .9, 0}, Candidate{1, 2, .8, 1}));
}

TEST(Overlaps, NearOrCoveredPartsGo) {
  struct Case {
    Candidate other;
    OptionList options;
    bool stays;
  };
  // Parts 41 pixels wide share 10 columns at a distance of 31, and 8 at 33. Those 21 high share no
  // row at a distance of 21, until one is turned by 90 degrees. In the rows with {113, 100}, 351
  // is 9 degrees from 0 and 349 is 11, so the limit lies between them unless option 112 lifts it.
  for (const Case& c : {Case{{131, 100, 0, 0}, {}, false},
                        {{133, 100, 0, 0}, {}, true},
                        {{100, 121, 0, 0}, {}, true},
                        {{100, 121, 0, 90}, {}, false},
                        {{119, 100, 0, 351}, {{113, 100}}, false},
                        {{119, 100, 0, 349}, {{113, 100}}, true},
                        {{119, 100, 0, 349}, {{113, 100}, {112, -1}}, false},
                        {{119, 100, 0, 180}, {{113, 100}, {112, 360}}, false},
                        {{100, 100, 0, 0}, {{113, 100}, {111, -1}, {112, -1}}, true}}) {
    Candidates pair = {{100, 100, 1}, c.other};
    RemoveOverlappingMatches(pair, ContextFor({}, c.options), 41, 21);
    EXPECT_EQ(pair.size() == 2, c.stays) << c.other.x << " " << c.other.y << " " << c.other.angle;
  }
}

}  // namespace
}  // namespace PatternMatching
