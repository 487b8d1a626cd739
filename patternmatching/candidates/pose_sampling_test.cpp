/*
 * Checks the sampler at the image's edges and with windows, under a quarter turn, and for equal
 * results of its two ways of sampling.
 */
#include "patternmatching/candidates/pose_sampling.h"

#include <gmock/gmock.h>

#include <numbers>

#include "testing/checks.h"

namespace PatternMatching {
namespace {

TEST(PoseSampler, ValuesAtTheEdges) {
  const TestImage image = ImageOf<PixelI16>({{10, 200, 30}, {-3, -4, 60}});
  struct Case {
    const char* name;
    Pose pose;
    float bilinear, nearest;
    std::optional<RectBounds> window = {};
  };
  // With pivot and point both at (0, 0) the pose is the place that is read. At (0.5, 1) the
  // bilinear mean -3.5 is cut to -3, while the nearest pixel is the right one, -4.
  for (const Case& c : {Case{"left of column 0 is the edge pixel", {-0.5, 0}, 10, 10},
                        {"column -1 is outside", {-1, 0}, 0, 0},
                        {"so is above row 0", {1, -0.5}, 200, 200},
                        {"the last pixel is inside", {2, 1}, 60, 60},
                        {"and up to a pixel beyond it", {2.9, 1.9}, 60, 60},
                        {"truncated toward zero", {0.5, 1}, -3, -4},
                        {"NaN is outside", {NAN, 0}, 0, 0},
                        {"a window has whole pixels", {2.7, 1.7}, 60, 60, RectBounds{1, 0, 3, 2}},
                        {"and ends before them", {0.9, 0}, 0, 0, RectBounds{1, 0, 3, 2}},
                        {"or the edge goes on", {-1e9, 1}, -3, -3, PoseSampler::kEverywhere}}) {
    for (const bool bilinear : {true, false}) {
      const Point_struct origin[] = {{0, 0}};
      float sample;
      PoseSampler{image, {0, 0}, bilinear, c.window}.SampleAtPoints(c.pose, origin, &sample);
      EXPECT_EQ(sample, bilinear ? c.bilinear : c.nearest) << c.name;
    }
  }
  // The point lies 1 to the right of the pivot; a quarter turn counter-clockwise puts it 1 above
  // the pose, at (1, 0.1), whose nearest pixel is 200.
  const Point_struct rightOfPivot[] = {{5, 4}};
  float sample;
  PoseSampler{image, {4, 4}, false}.SampleAtPoints({1, 1.1, std::numbers::pi / 2}, rightOfPivot,
                                                   &sample);
  EXPECT_EQ(sample, 200);
}

TEST(PoseSampler, RunsGiveTheSamplesOfTheirPoints) {
  std::vector<LevelRun> runs;
  std::vector<Point_struct> points;
  for (int16_t y = -20; y < 20; ++y) {
    // At the pose (30.25, 24.75) in 70 columns the first run covers 0.75 to 24.75 and lies along a
    // row, while the last ends at 82.75 and must be sampled point by point. The 1780 points of all
    // runs also exceed the 1024 at which waiting points are flushed.
    runs.push_back({int16_t(y / 2 - 20), y, uint16_t(45 + y)});
    for (int i = 0; i < runs.back().length; ++i) points.push_back({runs.back().x + i, y});
  }
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16, OVRA_IMAGE_U16}) {
    for (const TestImage& image : {RandomImage(type, 70, 50), RandomImage(type, 1, 1)}) {
      for (const Pose pose : {Pose{30.25, 24.75}, {25.5, 31}, {0, 0}, {40, 20, 1}}) {
        std::vector<float> alongRuns(points.size()), atPoints(points.size());
        const PoseSampler sampler{image, {-0.5, 0}};
        sampler.SampleAlongRuns(pose, runs, alongRuns.data());
        sampler.SampleAtPoints(pose, points, atPoints.data());
        EXPECT_EQ(alongRuns, atPoints);
      }
    }
  }
}

}  // namespace
}  // namespace PatternMatching
