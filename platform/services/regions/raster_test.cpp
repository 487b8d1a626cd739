/*
 * Checks the rasteriser against pixel lists worked out by hand and against itself: clipped lines
 * against unclipped ones, filled ovals against their outlines, rounded outlines against exact
 * ones. Spans reach a callback, which gathers them into a set of pixels or strikes them off a map
 * of rows, so the order in which rows arrive does not matter. The random lines come from a fixed
 * seed, so a failure repeats on the next run.
 */
#include "platform/services/regions/raster.h"

#include <cmath>
#include <map>
#include <random>
#include <set>

#include "testing/checks.h"
#include "testing/regions.h"

namespace {

using Words = std::vector<int32_t>;
using Pixels = std::set<std::pair<int, int>>;

// Gathers spans into a set, which hides order and overlap. An empty span would leave no trace
// there, so it fails on the spot.
template <class Spans>
Pixels Collect(Spans spans) {
  Pixels pixels;
  spans([&](int y, int first, int end) {
    EXPECT_LT(first, end);
    for (int x = first; x < end; ++x) pixels.insert({x, y});
  });
  return pixels;
}

TEST(Raster, LinesRunFromStartToEnd) {
  EXPECT_EQ(WordsOf(BuildBresenham({{5, 5}, {5, 5}})), (Words{5, 5}));
  EXPECT_EQ(WordsOf(BuildBresenham({{4, 2}, {0, 3}})), (Words{4, 2, 3, 2, 2, 3, 1, 3, 0, 3}));
  // Steps begin with 0, 0, then tell each move from the pixel before: (4, 2) to (3, 2) is -1, 0.
  EXPECT_EQ(WordsOf(BuildBresenham({{4, 2}, {0, 3}}, BresenhamMode::kSteps)),
            (Words{0, 0, -1, 0, -1, 1, -1, 0, -1, 0}));
  // The ends lie 2^32 - 1 apart in x, too far for a 32-bit difference. Asking for one pixel avoids
  // building the list.
  const RasterLine huge{{INT32_MIN, INT32_MAX}, {INT32_MAX, INT32_MIN + 1}};
  EXPECT_TRUE(SamePixel(huge[huge.size() - 1], huge.end));
}

TEST(Raster, ClippedSpansAreTheLinesOwnPixels) {
  std::mt19937 random(1);
  // Coordinates run from -10 to 19, so ends fall on all sides of the clip box, which holds x 0 to
  // 8 and y 1 to 6.
  const auto point = [&] { return Point_struct{int(random() % 30) - 10, int(random() % 30) - 10}; };
  for (int round = 0; round < 2000; ++round) {
    const RasterLine line{point(), point()};
    Pixels expected;
    const std::vector<Point_struct> pixels = BuildBresenham(line);
    for (size_t k = 0; k < pixels.size(); ++k) {
      ASSERT_TRUE(SamePixel(pixels[k], line[k]));
      const auto [x, y] = pixels[k];
      if (x >= 0 && x < 9 && y >= 1 && y < 7) expected.insert({x, y});
    }
    ASSERT_EQ(Collect([&](SpanSink sink) { ForEachLineSpan(line, {0, 1, 9, 7}, sink); }), expected);
  }
}

TEST(Raster, ClipLine) {
  const TestImage image(OVRA_IMAGE_U8, 100, 50);
  const std::pair<RasterLine, Words> cases[] = {
      {{{-10, 5}, {300, 5}}, {0, 5, 99, 5}},
      {{{40, 80}, {20, -20}}, {34, 49, 24, 0}},
      {{{INT32_MIN, INT32_MIN}, {INT32_MAX, INT32_MAX}}, {0, 0, 49, 49}},
      {{{-3, 3}, {3, -3}}, {0, 0, 0, 0}},
      {{{-4, 3}, {3, -4}}, {}},
      {{{100, 7}, {100, 7}}, {}}};
  // Each case is copied because ClipLine moves the ends of the line it is given.
  for (auto [line, expected] : cases)
    EXPECT_EQ(ClipLine(image, line) ? WordsOf({{line.start, line.end}}) : Words{}, expected);
  RasterLine line{{-1, -1}, {1, 1}};
  EXPECT_FALSE(ClipLine(TestImage(), line));
}

TEST(Raster, Circles) {
  for (const auto& [radius, count] : {std::pair{-1, 0u}, {0, 1u}, {3, 16u}, {10, 56u}, {50, 284u}})
    EXPECT_EQ(GetBresenhamCircle(radius).size(), count) << radius;
  EXPECT_EQ(WordsOf(GetBresenhamCircle(1)), (Words{1, 0, 0, -1, -1, 0, 0, 1}));
}

TEST(Raster, AnOutlineThatWouldFillTheMemoryIsRefused) {
  // An outline has about 5.66 points per unit of radius, so a radius of 100 million would need
  // some 4.5 GB.
  EXPECT_GT(GetBresenhamCircle(100'000).size(), 560'000u);
  for (const int radius : {100'000'000, INT32_MAX})
    EXPECT_EQ(StatusOf([&] { GetBresenhamCircle(radius); }), kOutOfMemory);
}

TEST(Raster, OvalsAreClosedTouchTheirBoxAndFillToTheirOutline) {
  for (const int width : {1, 2, 3, 4, 5, 6, 7, 8, 11, 16, 21, 26, 51, 200}) {
    for (int height = 1; height <= 27; ++height) {
      SCOPED_TRACE(testing::Message() << width << " x " << height);
      const auto outline = GetOvalCoordinates(-3, 2, width - 4, height + 1);
      const auto exact = GetOvalCoordinatesFloat(-3, 2, width - 4, height + 1);
      ASSERT_EQ(exact.size(), outline.size());
      std::map<int, int> reach;
      for (size_t i = 0; i < outline.size(); ++i) {
        const Point_struct p = outline[i], next = outline[(i + 1) % outline.size()];
        // Neighbours, the last and the first included, must touch: the line between them has two
        // pixels, or one if the outline is a single point.
        ASSERT_EQ((RasterLine{p, next}.size()), std::min<size_t>(outline.size(), 2));
        ASSERT_LE(std::max(std::abs(exact[i].x - p.x), std::abs(exact[i].y - p.y)), 0.5f);
        // Adding 3 moves the left edge to column 0, so a new entry's 0 is a valid lower limit.
        reach[p.y] = std::max(reach[p.y], p.x + 3);
      }
      ASSERT_EQ(reach.size(), size_t(height));
      ASSERT_EQ(outline[0].x, width - 4);
      ForEachOvalSpan({-3, 2, width - 3, height + 2}, {-9, -9, 999, 999},
                      [&](int y, int first, int end) {
                        EXPECT_EQ(end + 2, reach[y]);
                        EXPECT_EQ(first + 3, width - 1 - reach[y]);
                        // Struck rows leave the map, so what remains at the end got no span.
                        reach.erase(y);
                      });
      ASSERT_TRUE(reach.empty());
    }
  }
}

TEST(Raster, ConvexPolygonsKeepThePixelsOnTheirEdges) {
  const auto rows = [](std::vector<PointDouble> polygon) {
    const PolygonRows found = CalculateEdges(polygon);
    Words words{found.firstRow};
    for (const auto [first, end] : found.spans) words.insert(words.end(), {first, end});
    return words;
  };
  EXPECT_EQ(rows({{2, 1}, {4, 3}, {0, 3}, {2, 1}}), (Words{1, 2, 3, 1, 4, 0, 5}));
  EXPECT_EQ(rows({{1e-9, 1e-9}, {0, 1 - 1e-9}, {3 - 1e-9, 1}, {3, -1e-9}}), (Words{0, 0, 4, 0, 4}));
  // No whole x lies between 0.2 and 0.8, so row 0 keeps its place with the empty span 1 to 1.
  EXPECT_EQ(rows({{0.2, 0}, {0.8, 0}, {0.5, 0.5}}), (Words{0, 1, 1}));
  EXPECT_EQ(rows({}), (Words{0}));
}

}  // namespace
