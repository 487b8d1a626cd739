/*
 * Checks the nearest-neighbour classifier against results that can be worked out by hand. The
 * first test calls the metric functions directly, while the others load samples into a session,
 * train it and read back a report. A session keeps its samples and its last successful training,
 * so several tests train the same one repeatedly.
 */
#include "classification/engines/nearest_neighbor.h"

#include <gmock/gmock.h>

#include "testing/checks.h"
#include "testing/classifiers.h"

namespace {

using namespace Classification;
using testing::ElementsAre;

TEST(DistanceMetrics, FoldTheRangesIntoOneDistance) {
  // Index 2 lies in neither range, so its 99 must not count. The differences left are 1, -4, 0 and
  // -5: the largest size is 5, the sizes add up to 10 and the squares to 42.
  const std::vector<double> a{2, 4, 99, 0, -5}, b{1, 8, 0, 0, 0};
  const FeatureRange ranges[] = {{0, 2}, {3, 5}};
  const Features vectors[] = {b};
  const FeatureBlocks blocks(vectors, ranges);
  using enum DistanceMetric;
  for (const auto& [metric, expected] : {std::pair{kLInfinity, 5.0},
                                         {kL1, 10},
                                         {kL2, std::sqrt(42.0)},
                                         {kL1Relative, 2},
                                         {kNone, 0}}) {
    EXPECT_EQ(DistanceOverRanges(metric, ranges, a, b), expected);
    double out[FeatureBlocks::kLanes];
    blocks.Distances(metric, a, 0, std::size(out), out);
    // The blocks leave kL2 squared, so the root is taken before comparing.
    EXPECT_EQ(metric == kL2 ? std::sqrt(out[0]) : out[0], expected);
  }
}

TEST(NearestNeighbor, ListsTheNeighboursOfAPlainSearch) {
  LabelledVectors samples = Clouds({"b", "a", "c"}, 53, 2);
  for (LabelledVector& sample : samples) {
    for (double& x : sample.features) x = std::round(x);  // for many equal distances
  }
  samples.push_back({"far", {40, 0, 0}});
  const OwnedSession session = CustomSessionOf(samples);
  const FeatureRange all{0, 3};
  for (const uint32_t metric : {0, 1, 2}) {
    ASSERT_TRUE(TrainNeighbours(session, {OVRA_NEAREST_SAMPLE, metric, 0}));
    for (const auto& [label, x] : Clouds({"x"}, 5, 0, 3, 7)) {
      std::vector<std::pair<double, uint32_t>> order;
      for (uint32_t i = 0; i < samples.size(); ++i) {
        order.emplace_back(
            DistanceOverRanges(DistanceMetric(metric), {&all, 1}, x, samples[i].features), i);
      }
      // Pairs compare by distance and then by index, so of equally distant samples the one loaded
      // first is expected ahead.
      std::ranges::sort(order);
      const auto report = Owned(ovraAdvanceClassify(nullptr, session.get(), nullptr, x.data(), 3));
      EXPECT_EQ(report->className, samples[order[0].second].label);
      for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(report->entries[i].index, order[i].second);
        EXPECT_EQ(report->entries[i].value, float(order[i].first));
        EXPECT_EQ(report->entries[i].className, samples[order[i].second].label);
      }
      EXPECT_STREQ(report->entries[report->entryCount - 1].className, "far");
    }
  }
}

TEST(NearestNeighbor, ScoresOfEachMethod) {
  // The means are 2 and 12.
  const OwnedSession session = CustomSessionOf({{"b", {6}},
                                                {"b", {7}},
                                                {"b", {15}},
                                                {"b", {20}},
                                                {"a", {-2}},
                                                {"a", {1}},
                                                {"a", {4}},
                                                {"a", {5}}});
  struct Case {
    const char* name;
    KNNOptions options;
    double x;
    const char* winner;
    float first, second;
  };
  // For the nearest sample, the first score is 1000 * (1 - d / e), with d the distance to the
  // winner and e that to the other class; the second is 1000 * (1 - d / 10), but at least 0. At 2,
  // d is 1 and e is 4, hence 750 and 900; at 37 they are 17 and 32, hence 468.75 and 0. In a vote
  // the first score compares votes: two to one gives 1000 * (1 - 1 / 2).
  for (const Case& c : {Case{"nearest", {0, 1, 0}, 2, "a", 750, 900},
                        Case{"on a sample", {0, 1, 0}, 7, "b", 1000, 1000},
                        Case{"a tie goes to the earlier sample", {0, 1, 0}, 5.5, "b", 0, 950},
                        Case{"beyond the class distance", {0, 1, 0}, 37, "b", 468.75, 0},
                        Case{"two votes to one", {1, 1, 3}, 4.9, "a", 500, 990},
                        Case{"a tied vote goes to the nearest", {1, 1, 4}, 5.4, "a", 0, 960},
                        Case{"all votes", {1, 1, 3}, 0, "a", 1000, 900},
                        Case{"class means", {2, 1, 0}, 6, "a", 1000 / 3.f, 600}}) {
    ASSERT_TRUE(TrainNeighbours(session, c.options)) << c.name;
    const auto report = ClassifyVector(session, {c.x});
    EXPECT_STREQ(report->className, c.winner) << c.name;
    EXPECT_NEAR(report->firstScore, c.first, 1e-3) << c.name;
    EXPECT_NEAR(report->secondScore, c.second, 1e-3) << c.name;
  }
}

TEST(NearestNeighbor, ReportsClassesInTheOrderOfSignedBytes) {
  const OwnedSession session =
      CustomSessionOf({{"a", {0, 0}}, {"a", {2, 6}}, {"\xE9", {4, 7}}, {"gone", {9, 9}}});
  // This was the only sample of "gone", which stays in the report with no samples and a distance
  // of 0.
  ovraDeleteClassifierSample(session.get(), 3);
  const auto report = TrainNeighbours(session, {0, OVRA_METRIC_EUCLIDEAN, 3});
  ASSERT_EQ(report->classCount, 3u);
  EXPECT_STREQ(report->classes[0].className, "\xE9");
  // The features of "a" deviate by 1 and 3 from its mean (1, 3). That mean is sqrt(9 + 16) = 5
  // away from (4, 7).
  EXPECT_EQ(report->classes[1].largestDeviation, 3);
  EXPECT_EQ(report->classes[1].sampleCount, 2u);
  EXPECT_EQ(report->classes[2].sampleCount, 0u);
  EXPECT_THAT(std::vector(report->classDistances[1], report->classDistances[1] + 3),
              ElementsAre(5, 0, 0));
}

TEST(NearestNeighbor, ARefusedTrainingChangesNothing) {
  const OwnedSession session = CustomSessionOf({{"a", {0, 0}}, {"b", {9, 9}}});
  ASSERT_TRUE(Owned(ovraTrainNearestNeighborClassifier(session.get(), nullptr)));
  // The last options are valid in themselves, but ask for 3 neighbours where there are only 2
  // samples.
  for (const auto& [options, code] : {std::pair{KNNOptions{3, 0, 3}, kClassifierBadNeighborMethod},
                                      {{0, 3, 3}, kClassifierBadMetric},
                                      {{1, 0, 2}, kClassifierTooFewNeighbors},
                                      {{1, 0, 3}, kClassifierTooFewSamples}}) {
    EXPECT_EQ(Outcome(bool(TrainNeighbours(session, options))), code);
  }
  KNNOptions options;
  ASSERT_TRUE(ovraGetNearestNeighborOptions(session.get(), &options));
  EXPECT_EQ(options.metric, OVRA_METRIC_SUM);
  // From (1, 2) to (0, 0) the sum is 3, while the largest single difference would be 2, so the
  // first training is still in force.
  EXPECT_EQ(ClassifyVector(session, {1, 2})->classScores[0].score, 3);
  EXPECT_EQ(Outcome(bool(TrainNeighbours(CustomSessionOf({})))), kClassifierNoSamples);
}

}  // namespace
