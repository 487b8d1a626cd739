/*
 * Checks statistics, projection estimates and a nearest-point index against known values, a scene
 * with spoilt points and a plain search.
 */
#include <random>

#include "calibration/data/microplane.h"
#include "calibration/lens/perspective.h"
#include "calibration/numeric/regression.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"

using namespace Calibration;

namespace {

TEST(Regression, StudentTAtKnownValues) {
  EXPECT_NEAR(StudentTCumulative(1, 1), 0.75, 1e-12);
  EXPECT_NEAR(StudentTCumulative(2.776445, 4), 0.975, 1e-7);
  EXPECT_NEAR(StudentTCumulative(-2.364624, 7), 0.025, 1e-7);
}

TEST(Regression, OutliersStandOutOfManyValuesOnly) {
  for (const size_t count : {10, 50}) {
    // With n - 1 equal sizes and one odd one, the odd one lies sqrt(n - 1) deviations from the
    // mean. Ten values score it 0.6745 * 3 = 2.02, fifty 0.6745 * 7 = 4.72, and only the latter
    // passes 3.5.
    std::vector<double> values(count, 1);
    values[3] = -100;
    EXPECT_EQ(std::ranges::count(FindOutliers(values, 40), true), count == 50);
  }
}

TEST(RobustProjection, PassesOverWrongPoints) {
  const TargetScene scene;
  SceneView view(scene);
  for (const int wrong : {4, 30, 51}) view.pixels[wrong].y += 25;
  const auto missOf = [&](const PerspectiveMapping& mapping) {
    return PointLength(Project(mapping.H, {40, 30}) - scene.ToPixel({40, 30}));
  };
  // The plain estimate has to miss, or the scene would not show that the robust one passes over
  // anything.
  EXPECT_GT(missOf(EstimateProjection(view.pixels, view.real)), 0.5);
  EXPECT_LT(missOf(EstimateProjectionRobust(view.pixels, view.real)), 1e-6);
}

TEST(NearestPoints, AgreeWithAPlainSearch) {
  std::mt19937 random(1);
  LocalPlaneSet set;
  for (int i = 0; i < 200; ++i)
    set.points.push_back({double(random() % 40), double(random() % 30)});
  set.BuildSearch({{0, 0}, {40, 30}});
  for (int trial = 0; trial < 500; ++trial) {
    // Reaches 49.9 by 39.9, so some positions lie outside the box that the search was built for.
    const PointDouble position = {double(random() % 500) / 10, double(random() % 400) / 10};
    std::vector<Neighbour> all;
    for (uint32_t i = 0; i < 200; ++i) all.push_back({SquaredLength(set.points[i] - position), i});
    std::sort(all.begin(), all.end());
    all.resize(9);
    EXPECT_EQ(set.index.Nearest(position, 9), all);
    // Only the distances are compared, as several points may be equally near.
    EXPECT_EQ(SquaredLength(set.points[set.FindNearestPoint(position)] - position),
              all[0].squaredDistance);
  }
}

}  // namespace
