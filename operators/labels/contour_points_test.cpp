/*
 * Checks the pixel lists and the measured shapes on small drawings whose results can be worked out
 * by hand. Segments runs the tracer and compares the reported count with the array, and Positions
 * reduces a segment to pairs of x and y, so expected walks read as coordinates in visiting order.
 */
#include "operators/labels/contour_points.h"

#include <cmath>

#include "testing/checks.h"
#include "testing/regions.h"

namespace {

using Words = std::vector<int32_t>;

TypedArray1D<ContourSegment> Segments(const GRImage_struct* image) {
  TypedArray1D<ContourSegment> segments;
  // Starts at a wrong value, so a count that is not written shows up.
  uint32_t count = 99;
  EXPECT_EQ(GetPointsOnContourImpl(image, segments, &count), kSuccess);
  EXPECT_EQ(count, segments.size());
  return segments;
}

Words Positions(const ContourSegment& segment) {
  Words words;
  for (const ContourPoint& point : segment.points)
    words.insert(words.end(), {int(point.x), int(point.y)});
  return words;
}

TEST(PointsOnLine, SharedVerticesComeOnce) {
  TypedArray1D<Point_struct> points;
  uint32_t count = 0;
  ASSERT_EQ(GetPointsOnLineImpl({{{0, 0}, {2, 0}, {2, 0}, {0, 2}}}, points, &count), kSuccess);
  EXPECT_EQ(WordsOf(points), (Words{0, 0, 1, 0, 2, 0, 1, 1, 0, 2}));
  EXPECT_EQ(count, 5u);
  EXPECT_EQ(GetPointsOnLineImpl({{{INT32_MIN, 0}, {INT32_MAX, 0}}}, points), kCountTooLarge);
  ASSERT_EQ(GetPointsOnLineImpl({{{4, 4}}}, points, &count), kSuccess);
  EXPECT_TRUE(points.empty() && count == 0);
}

TEST(PointsOnContour, OpenCurvesComeBeforeLoops) {
  // The top and bottom rows and the last column are ignored as border. The corner (5, 3) is
  // removed, so the open curve goes diagonally from (5, 2) to (6, 3), and its values 2 + 2 + 3 + 3
  // make 10.
  const auto segments = Segments(Drawn({"#########",  //
                                        "..#..2...",  //
                                        ".#.#.2..#",  //
                                        "..#..233.",  //
                                        ".........",  //
                                        "...#....."}));
  ASSERT_EQ(segments.size(), 2u);
  EXPECT_EQ(Positions(segments[0]), (Words{5, 1, 5, 2, 6, 3, 7, 3}));
  EXPECT_EQ(std::tuple(segments[0].pointCount, segments[0].isOpen, segments[0].valueSum),
            std::tuple(4u, 1u, 10.0));
  EXPECT_EQ(Positions(segments[1]), (Words{2, 1, 1, 2, 2, 3, 3, 2}));
  EXPECT_EQ(segments[1].isOpen, 0u);
  // Four points are too few to be measured.
  EXPECT_EQ(segments[1].points[2].curvature, 0);
}

TEST(PointsOnContour, CurvatureWrapsAroundLoopsOnly) {
  const auto square = Segments(MaskOf(
      RegionOf({{OVRA_CONTOUR_POLYLINE, {10, 10, 20, 10, 20, 20, 10, 20, 10, 10}}}), 32, 32));
  ASSERT_EQ(square.size(), 1u);
  // The outline has 40 pixels, less its 4 corners.
  ASSERT_EQ(square[0].pointCount, 36u);
  const ContourPoint first = square[0].points[0];  // between (13, 10) and (10, 12)
  EXPECT_EQ(std::pair(first.x, first.y), std::pair(11.0, 10.0));
  // dx = -3, ddx = 1, dy = 2 and ddy = 2 give 4 * (-6 - 2) = -32, over 13^1.5.
  EXPECT_DOUBLE_EQ(first.curvature, -32 / std::pow(13, 1.5));
  EXPECT_DOUBLE_EQ(first.xDisplacement, 1 / 36.0);
  EXPECT_DOUBLE_EQ(first.yDisplacement, 10 / 36.0);

  const auto bend = Segments(Drawn({".......", ".#...#.", "..#.#..", "...#...", "......."}));
  ASSERT_EQ(bend.size(), 1u);
  // Only the middle one of the five points has two on either side: dx = 4 and ddy = -4 give 4 *
  // -16 / 64 = -1.
  for (const ContourPoint& point : bend[0].points)
    EXPECT_EQ(point.curvature, point.x == 3 ? -1 : 0);
}

TEST(PointsOnContour, NothingToTrace) {
  // An empty image, one that is all border, and a single pixel without neighbours.
  for (const TestImage& image : {TestImage(), Drawn({"#", "#", "#"}), Drawn({"...", ".#.", "..."})})
    EXPECT_TRUE(Segments(image).empty());
  TypedArray1D<ContourSegment> segments;
  segments.Resize(2);
  EXPECT_EQ(GetPointsOnContourImpl(TestImage(OVRA_IMAGE_I16, 5, 5), segments), kTypeNotSupported);
  EXPECT_TRUE(segments.empty());
}

}  // namespace
