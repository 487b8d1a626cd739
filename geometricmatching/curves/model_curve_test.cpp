/*
 * Checks joining, end measurements and segment twins on short curves whose results can be worked
 * out by hand. Most points lie on the x axis, so that lengths and means are plain differences of
 * x.
 */
#include "geometricmatching/curves/model_curve.h"

#include <numbers>

#include "geometricmatching/curves/curve_records.h"
#include "testing/checks.h"

namespace GeometricMatching {
namespace {

using enum CurveEnd;

ModelCurve AlongX(std::vector<double> xs, bool closed = false) {
  ModelCurve curve{{}, closed};
  for (const double x : xs) curve.points.push_back({x, 0});
  return curve;
}

TEST(ModelCurve, IsJoinedOverABridgeAndKeepsItsDirection) {
  const auto joined = [](CurveEnd endOfA, std::vector<double> b, CurveEnd endOfB) {
    return JoinModelCurves(AlongX({9, 10}), endOfA, AlongX(b), endOfB).points;
  };
  // The four cases cover each pairing of ends. Here the gap of 4.5 takes three bridge points and
  // leaves 1.5 before 14.5.
  EXPECT_EQ(joined(kLast, {14.5, 15}, kFirst), AlongX({9, 10, 11, 12, 13, 14.5, 15}).points);
  EXPECT_EQ(joined(kLast, {15, 11.5}, kLast), AlongX({9, 10, 11.5, 15}).points);
  // b is reversed and put in front, so the bridge is counted from its end: 6.5 + 1 = 7.5, with 1.5
  // left to 9.
  EXPECT_EQ(joined(kFirst, {6.5, 6}, kFirst), AlongX({6, 6.5, 7.5, 9, 10}).points);
  EXPECT_EQ(joined(kFirst, {6, 7}, kLast), AlongX({6, 7, 8, 9, 10}).points);
}

TEST(ModelCurve, EndsHaveMeansAndDirections) {
  const std::vector<PointDouble> points = AlongX({0, 1, 2, 3}).points;
  EXPECT_EQ(OutwardDirection(points, kLast, 3).x, 2);
  // A count beyond the curve takes all the other points: 0 - (1 + 2 + 3) / 3 = -2.
  EXPECT_EQ(OutwardDirection(points, kFirst, 20).x, -2);
  EXPECT_EQ(MeanAtEnd(points, kLast, 2).x, 2.5);
  EXPECT_TRUE(std::isnan(OutwardDirection(std::span(points).first(1), kFirst, 3).x));
  EXPECT_EQ(StatusOf([&] { MeanAtEnd(points, kFirst, 0); }), kTooFewPoints);
}

TEST(ModelCurve, SegmentsHaveTwinsAndReachTheCaller) {
  ModelCurve curve{{{0, 0}, {1, 0}, {2, 1e-5}, {2, 3}}};
  // The first segment passes over point 1. Its slope of 5e-6 is below 2^-13, so its angle must
  // come out as exactly 0.
  curve.segments = {{curve, curve.points[0], curve.points[2]},
                    {curve, curve.points[2], curve.points[3]}};
  const PolylineSegmentData& twin = GetReversedSegment(curve.segments[1]);
  EXPECT_EQ(curve.segments[0].angle, 0);
  EXPECT_EQ(twin.angle, -std::numbers::pi / 2);
  EXPECT_EQ(FeatureAngle({-1, 0}), -std::numbers::pi);
  EXPECT_EQ(&GetReversedSegment(twin), &curve.segments[1]);
  UsedMark(twin) = true;
  EXPECT_TRUE(UsedMark(curve.segments[1]) && !UsedMark(curve.segments[0]));

  TypedArray1D<CurveData> data;
  GetEdgeContourResults({&curve, 1}, data);
  // The indices are those of the segment ends among the points, so 1 is absent.
  EXPECT_TRUE(std::ranges::equal(data[0].vertexIndices, std::vector<uint64_t>{0, 2, 3}));
  EXPECT_EQ(data[0].segments[1].length, twin.length);
}

}  // namespace
}  // namespace GeometricMatching
