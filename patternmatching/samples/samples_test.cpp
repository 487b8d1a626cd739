/*
 * Checks the choice of uniform, edge and ring samples and the grid scan. Small cases have results
 * worked out by hand. The ring search and ScanGrid are compared with plain loops that try every
 * candidate, so a shortcut in either that changes the outcome shows up as a difference.
 */
#include <numeric>
#include <random>

#include "patternmatching/samples/edge_samples.h"
#include "patternmatching/samples/ring_scan.h"
#include "patternmatching/samples/uniform_samples.h"
#include "testing/pattern_templates.h"
#include "testing/regions.h"

using namespace PatternMatching;

namespace {

TEST(SamplePoints, ClassesSettleBetweenTheirMeans) {
  // Each level fills one row of 100 pixels, so the levels have equal weight.
  const auto thresholdOf = [](std::vector<int> levels) {
    const TestImage image =
        GeneratedImage<PixelU8>(100, int(levels.size()), [&](int, int y) { return levels[y]; });
    return QuantizeGreyLevels(PixelsOf<PixelU8>(image), {}, 2).threshold;
  };
  EXPECT_EQ(thresholdOf({40, 200}), 120);
  // The classes {10, 20} and {200} have the means 15 and 200, and 107.5 lies halfway between.
  EXPECT_EQ(thresholdOf({10, 20, 200}), 107.5);
  EXPECT_EQ(StatusOf([&] { thresholdOf({100, 101}); }), kTemplateContrastTooLow);
}

TEST(SamplePoints, FollowTheSequenceAndKeepToUniformAreasOrEdges) {
  const TestImage halves =
      GeneratedImage<PixelU8>(100, 100, [](int x, int) { return x < 52 ? 40 : 200; });
  const GreyPlane pixels = PixelsOf<PixelU8>(halves);
  // A quota of 2 for each class ends with two bright and two dark points: 93 and 71 lie right of
  // the step at 52, 28 and 17 left of it.
  UniformSamples uniform(pixels, {}, QuantizeGreyLevels(pixels, {}, 1), /*quota=*/2, /*limit=*/9);
  EXPECT_EQ(uniform.Draw(7), 4);  // (50, 50) lies at the edge, and (60, 88) is a third bright one
  EXPECT_EQ(WordsOf(uniform.points()), (std::vector{93, 78, 71, 21, 28, 59, 17, 30}));

  const SamplePoints edges = EdgeSamples(halves).Draw(20, uniform.taken(), Generation::kSecond);
  ASSERT_EQ(edges.size(), 20u);
  EXPECT_EQ(WordsOf(std::span(edges).first(1)), (std::vector{51, 34}));
  // The step runs between columns 51 and 52, so columns 50 to 53 are accepted.
  for (const Point_struct point : edges) EXPECT_NEAR(point.x, 51.5, 1.5);
}

// The step lies between columns 2 and 3, and both its sides get the full difference of 90.
TEST(SamplePoints, EdgeStrengthOfAStep) {
  const TestImage step = GeneratedImage<PixelU8>(5, 3, [](int x, int) { return x > 2 ? 90 : 0; });
  uint32_t map[3][5] = {};
  EXPECT_EQ(ComputeEdgeStrengthMap(step, 0, {map[0], 5, 5, 3}), 2);
  EXPECT_EQ(std::vector(map[1], map[1] + 5), (std::vector<uint32_t>{0, 0, 90, 90, 0}));
}

// The plain form of the score that FindBestRing should maximise: the variation along the ring, of
// which one grey level counts as much as 2^18 of stability. Up to radius 20 the greys first pass a
// median of five.
int64_t PlainRingScore(const SampleRing& ring, GreyPlane pixels) {
  std::vector<uint16_t> greys = GreyValuesAt(pixels, ring.points);
  const std::vector<uint16_t> raw = greys;
  for (int k = 0; k < kRingSize && ring.radius <= 20; ++k) {
    uint16_t five[5];
    // Adding 58 steps back by two around the ring, so the five are k - 2 to k + 2. They are read
    // from `raw`, since `greys` is already partly filtered.
    for (int i = 0; i < 5; ++i) five[i] = raw[(k + i + 58) % kRingSize];
    std::ranges::sort(five);
    greys[k] = five[2];
  }
  int64_t variation = 0;
  for (int k = 0; k < kRingSize; ++k) variation += std::abs(greys[k] - greys[(k + 1) % kRingSize]);
  return (variation << 18) + RingStability(ring, pixels, 1);
}

TEST(SampleRing, TheChoiceIsThatOfTryingAll) {
  // Point 15 is the bottom of the circle, 90 degrees on from point 0; x falls from 11 to 9 across
  // it, which is clockwise on the screen.
  EXPECT_EQ(WordsOf(std::span<const Point_struct>(RingPointsOf(10, {10, 10})).subspan(14, 3)),
            (std::vector{11, 19, 10, 20, 9, 19}));
  // The scores of noise leave 32 bits.
  const TestImage noise = GeneratedImage<PixelU8>(
      48, 47,
      [random = std::make_shared<std::mt19937>()](int, int) { return (*random)() % 2 * 255; });
  for (const TestImage& image : {Waves<PixelU8>(110, 42), Waves<PixelU8>(48, 47, 0.3), noise}) {
    const GreyPlane pixels = PixelsOf<PixelU8>(image);
    SampleRing best;
    int64_t highest = INT64_MIN;
    // The radii lie on both sides of the median's limit of 20.
    for (int radius = 18; radius <= 22; ++radius) {
      // The extra pixel of margin leaves room for moving the ring by one. At radius 22 the image
      // of 48 by 47 leaves x = 23 and 24 and y = 23.
      for (int x = radius + 1; x < pixels.width - radius - 1; ++x) {
        for (int y = radius + 1; y < pixels.height - radius - 1; ++y) {
          SampleRing ring{radius, {x, y}, RingPointsOf(radius, {x, y})};
          const int64_t score = PlainRingScore(ring, pixels);
          // Among equal scores the first wins: the smallest radius, then the lowest x, then the
          // lowest y.
          if (score > highest) highest = score, best = ring;
        }
      }
    }
    EXPECT_EQ(WordsOf(FindBestRing(pixels, {}, 18, 22, 1, Generation::kSecond)->points),
              WordsOf(best.points));
  }
}

TEST(GridScanThreads, KeepsWhatScoringEveryPositionKeeps) {
  const TestImage image = RandomImage<PixelU8>(333, 40);
  const GreyPlane pixels = PixelsOf<PixelU8>(image);
  // A flat area without contrast, which the cases with a contrast limit must drop and the first
  // case must keep.
  for (int y = 0; y < 40; ++y) std::fill_n(WritablePixelsOf<PixelU8>(image).row(y), 100, 7);
  std::mt19937 random(2);
  for (const auto& [step, count, contrast] :
       {std::tuple{1, 61, 0}, {3, 60, 245}, {3, 61, 245}, {7, 5, 150}}) {
    SamplePoints points(count);
    for (Point_struct& point : points) point = {int(random() % 20), int(random() % 20)};
    std::vector<int16_t> values(count + 2);
    for (int16_t& value : values) value = int16_t(int(random() % 511) - 255);
    std::vector<GridRow> rows;
    // The three rows are overlapping views, each one value further on, as the shifts of a ring
    // are.
    for (int i = 0; i < 3; ++i)
      rows.push_back({{&values[i], size_t(count)}, 1 + 0.1f * i, 10.0 * i});
    const auto score = [](const GridFit& fit) {
      // Dividing by 8 and rounding down makes many scores equal, so that the order of ties
      // matters.
      return std::floor(fit.dot * double{fit.row.weight} / std::sqrt(fit.squares) / 8);  // ties
    };

    std::vector<GridLine> lines;
    Candidates expected;
    for (int y = 0; y <= 20; ++y) {
      // The lines differ in start and length. The first ends at 313, where 20 more columns just
      // reach the width of 333.
      lines.push_back({y, y % 5, 313 - 15 * y});
      for (int x = lines.back().first; x <= lines.back().last; x += step) {
        const std::vector<uint16_t> greys = GreyValuesAt(pixels.part(x, y, 20, 20), points);
        std::vector<int16_t> centred(count);
        // In the flat area the squares are 0, and the 1 keeps the score from dividing by it.
        const uint32_t squares = std::max(SubtractMean(greys, centred), 1u);
        const auto dot = [&](const GridRow& row) {
          return std::inner_product(centred.begin(), centred.end(), row.values.begin(), 0);
        };
        // Of equal rows the first is taken.
        const GridRow best =
            std::ranges::max(rows, {}, [&](auto& row) { return dot(row) * row.weight; });
        if (int(RangeOfU16(greys)) >= contrast)
          expected.push_back({float(x), float(y), score({best, dot(best), squares}), best.angle});
      }
    }
    for (const TieOrder ties : {TieOrder::kArrival, TieOrder::kColumns}) {
      // The positions are put in column order before sorting by score, so equal scores should come
      // out column by column. For kArrival they stay in the order of the lines.
      if (ties == TieOrder::kColumns)
        std::ranges::sort(expected, {}, [](const Candidate& c) { return std::pair(c.x, c.y); });
      SortByScore(expected);
      // Room for all, for four fifths and for 30, so that the scan also has to discard candidates
      // without losing a better one or upsetting the ties.
      for (const size_t capacity : {expected.size(), expected.size() * 4 / 5, size_t{30}}) {
        const Candidates best(expected.begin(), expected.begin() + capacity);
        EXPECT_TRUE(
            ScanGrid({pixels, points, rows, step, contrast, score, ties}, lines, capacity) == best)
            << step << " " << capacity;
      }
    }
  }
}

}  // namespace
