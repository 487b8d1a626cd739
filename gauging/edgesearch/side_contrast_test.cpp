/*
 * Checks side probing on a generated step whose contrast changes halfway down.
 */
#include "gauging/edgesearch/side_contrast.h"

#include "testing/checks.h"

TEST(SideContrast, IsTheWeakerOfTwoProbes) {
  const auto image = GeneratedImage<PixelU8>(60, 80, [](int x, int y) {
    return x < 30 ? 20 : y < 40 ? 200 : 90;
  });
  const auto probe = [&](float x, int32_t minThreshold) {
    int32_t least = 1000;
    EXPECT_EQ(ProbeSideContrastXY(image, 1, 0, {x, 10}, {x, 70}, minThreshold, least), kSuccess);
    return least;
  };
  // The probes sit at rows 25 and 55, with contrasts of 200 - 20 and 90 - 20.
  EXPECT_EQ(probe(30, 5), 70);
  EXPECT_EQ(probe(30, 100), 180);
  EXPECT_EQ(probe(10, 5), 1000);
}
