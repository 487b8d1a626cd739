/*
 * Compares TraceEdges, which advances many traces together, with a plain loop that follows each
 * edge by itself. Ends and strengths must be exactly equal, not merely close.
 */
#include "codes/matrix/qr/edge_traces.h"

#include <gtest/gtest.h>

#include "geometry/points.h"
#include "testing/images.h"

namespace qr {
namespace {

// One step after the other, by the general search.
void TraceAlone(EdgeSearch& search, const GRImage_struct* image, EdgeTrace& trace) {
  search.polarity = trace.rising ? OVRA_POLARITY_RISING : OVRA_POLARITY_FALLING;
  for (const float down : {-2.f, 2.f}) {
    // The downward attempt begins at the start again, not where the upward one broke off.
    PointFloat at = trace.start;
    for (int step = 0; step < trace.steps; ++step) {
      const auto& edges = FindEdgesAlong(search, image, {at.x - 2, at.y + down}, {1, 0}, 4);
      if (edges.empty()) break;
      at = edges[0].point;
      if (step + 1 == trace.steps)
        return void(trace = {trace.start, trace.rising, trace.steps, true, at, edges[0].strength});
    }
  }
}

TEST(EdgeTraces, LeadWhereEachEdgeLeadsAlone) {
  // Slanted stripes with an uneven outline, which end at half the height.
  const TestImage image = GeneratedImage<PixelU8>(560, 80, [](int x, int y) {
    const int across = 3 * x + (x > 280 ? 2 * y : -y) + (x * 7 + y * 5) % 4;
    return y > 40 && x % 100 > 60 ? 90 : across / 17 % 2 ? 60 + across % 17 * 3 : 200;
  });
  const BandImage bands(image);
  EdgeSearch plain = MakeCodeEdgeSearch(OVRA_IMAGE_U8, OVRA_POLARITY_ALL, 1, 30);
  plain.interpolation = 1;
  BandSearch search(bands, nullptr, plain);
  size_t complete = 0;
  for (int y = 0; y < 80; ++y) {
    std::vector<EdgeTrace> traces;
    // Starts 1.37 pixels apart fall at changing fractions of a pixel. Steps run from 0 to 8, and a
    // trace of 0 steps must stay incomplete in both ways of searching.
    for (float x = 0; x < 560; x += 1.37f) traces.push_back({{x, float(y)}, y % 2 == 0, y % 9});
    std::vector<EdgeTrace> expected = traces;
    TraceEdges(search, traces);
    for (size_t i = 0; i < traces.size(); ++i) {
      TraceAlone(plain, image, expected[i]);
      ASSERT_EQ(traces[i].isComplete, expected[i].isComplete) << traces[i].start.x << " " << y;
      EXPECT_EQ(traces[i].end, expected[i].end) << traces[i].start.x << " " << y;
      EXPECT_EQ(traces[i].strength, expected[i].strength) << traces[i].start.x << " " << y;
      complete += traces[i].isComplete;
    }
  }
  // Without this, the comparison would also pass if no trace were ever completed.
  EXPECT_GT(complete, 5000u);
}

}  // namespace
}  // namespace qr
