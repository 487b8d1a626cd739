/*
 * Runs the edge finder over synthetic bars and checks the number, place and direction of the
 * edges, with and without ripple and smoothing. Short and level profiles must give none.
 */
#include "codes/matrix/support/scanline_edges.h"

#include <gtest/gtest.h>

namespace {

// Ten light samples, ten dark ones and so on, with a ripple that is no edge.
std::vector<uint8_t> Bars(int length, int ripple = 0) {
  std::vector<uint8_t> profile;
  for (int i = 0; i < length; ++i) {
    profile.push_back(uint8_t((i / 10 % 2 ? 40 : 200) + (i % 10 == 5 ? ripple : 0)));
  }
  return profile;
}

TEST(ScanlineEdges, LieBetweenTheSamplesFromTheFirstFallToTheLastRise) {
  struct Case {
    int length, ripple, smoothing;
    size_t edges;
  };
  // 110 samples have 10 changes, from a fall to a rise. With 100 the ninth and last is a fall,
  // which is dropped together with its missing partner; 35 hold too few runs.
  for (const Case& c : {Case{110, 0, 0, 10}, Case{100, 0, 0, 8}, Case{110, 6, 0, 10},
                        Case{110, 0, 1024, 10}, Case{35, 0, 0, 0}}) {
    bcrCScanlineEdges scanner;
    scanner.SetSmoothing(uint16_t(c.smoothing));
    const auto edges = scanner.FindEdges(Bars(c.length, c.ripple));
    ASSERT_EQ(edges.size(), c.edges) << c.length << " " << c.ripple << " " << c.smoothing;
    for (size_t i = 0; i < edges.size(); ++i) {
      // The first fall lies between samples 9 and 10, at 9.5 x 256 = 2432; the next edges follow
      // 10 x 256 apart.
      EXPECT_NEAR(edges[i], 2432 + 2560. * i, c.smoothing ? 8 : 0);
      EXPECT_EQ(scanner.IsFalling(i), i % 2 == 0);
    }
  }
  EXPECT_TRUE(bcrCScanlineEdges().FindEdges(std::vector<uint8_t>(50, 7)).empty());
}

}  // namespace
