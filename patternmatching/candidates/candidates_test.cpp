/*
 * Checks the steps that reduce a search's candidates: keeping the best, finding peaks in a score
 * map, and dropping weaker neighbours.
 */
#include <gmock/gmock.h>

#include "patternmatching/candidates/peaks.h"
#include "patternmatching/candidates/thinning.h"
#include "testing/checks.h"

namespace PatternMatching {
namespace {

using testing::ElementsAre;

std::vector<float> ColumnsOf(const Candidates& candidates) {
  std::vector<float> columns;
  for (const Candidate& candidate : candidates) columns.push_back(candidate.x);
  return columns;
}

TEST(BestCandidates, KeepsTheBestAndAmongEqualsTheEarliest) {
  std::mt19937 random(1);
  // From keeping nothing to a capacity above the 200 candidates, where nothing is cut.
  for (const size_t capacity : {0, 1, 7, 500}) {
    Candidates all;
    // Only 20 different scores, so ties are frequent, and x records the order of arrival.
    for (int i = 0; i < 200; ++i) all.push_back({float(i), 0, double(random() % 20) / 20});
    BestCandidates best(capacity);
    best.Insert(all);
    SortByScore(all);
    all.resize(std::min(all.size(), capacity));
    EXPECT_EQ(std::move(best).Take(), all) << capacity;
  }
  const PatternMatchRecord matches[] = {{{1, 0}, 0, 1, 800, {}},
                                        {{2, 0}, 0, 1, NAN, {}},
                                        {{3, 0}, 0, 1, 950, {}},
                                        {{4, 0}, 0, 1, 800, {}}};
  // The scores become 0.8, 0, 0.95 and 0.8: the NaN goes last, and the two equal ones keep their
  // order.
  EXPECT_THAT(ColumnsOf(CandidatesOf(matches)), ElementsAre(3, 1, 4, 2));
}

TEST(Peaks, EdgesComeFirstAndCornersNever) {
  const uint16_t values[] = {50, 50, 50, 50, 100, 50, 50, 50, 50};
  const ScoreMap map{values, 3, 3, 3};
  const auto at = [](float x, float y, double value) { return Candidate{x, y, value / 65535}; };
  // Without the edges, only the centre of the map is left to be a peak.
  EXPECT_THAT(ScanScoreMapPeaksU16(map, 0, 9), ElementsAre(at(1, 1, 100)));
  EXPECT_THAT(ScanScoreMapPeaksU16(map, 1, 9),
              ElementsAre(at(1, 1, 100), at(1, 0, 50), at(1, 2, 50), at(0, 1, 50), at(2, 1, 50)));
  EXPECT_THAT(ScanScoreMapPeaksU16(map.rows(1, 2), 2, 9), ElementsAre());
}

TEST(Thinning, WeakerNeighboursGo) {
  // The limit is a squared distance: 3.9 gives 15.21 and goes, 4.1 gives 16.81 and stays. The last
  // is close to the second too, but that one is already gone.
  Candidates close = {{0, 0, .9}, {3.9f, 0, .8}, {4.1f, 0, .7}};
  RemoveCloseMatches(close, 16);
  EXPECT_THAT(ColumnsOf(close), ElementsAre(0, 4.1f));

  // The second stays for its equal score, the third goes as weaker, and the fourth stays because
  // it is turned by 180 degrees.
  Candidates turned = {{0, 0, .9}, {5, 0, .9}, {6, 0, .8}, {7, 0, .8, 180}};
  RemoveCloseTurnedMatches(turned, 400, /*keepEqualScores=*/true, 40, 40, {0, 0});
  EXPECT_THAT(ColumnsOf(turned), ElementsAre(0, 5, 7));
}

}  // namespace
}  // namespace PatternMatching
