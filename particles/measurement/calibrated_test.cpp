/*
 * Measures particles through calibrations whose effect is known beforehand: a scale for each axis,
 * a shift, and learnt planes with and without a tilt. A test attaches one to an image, measures in
 * real-world units, and compares with values worked out from pixel counts or geometry. The later
 * tests cover where a calibration holds, what filtered particles take along, and coordinates that
 * are NaN.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "gw/particles.h"
#include "ovra.h"
#include "testing/attached_calibration.h"
#include "testing/checks.h"
#include "testing/particle_tables.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

// It holds within the image and to the left of `validBelowX`.
struct ScaledCalibration final : StandInCalibration {
  ScaledCalibration(double x, double y) : step{x, y} {
    SetLinear(true);
    facts_.axes.mirrored = y < 0;
  }
  bool Transform(PointDouble& point, Towards) const override {
    // Must be settled before the point is overwritten. Corners at -0.5 fail here yet pass
    // IsInRegion, which looks at x alone; that difference is what lets corners on the image's edge
    // be excused.
    const bool holds = point.x >= 0 && point.y >= 0 && IsInRegion(point);
    point = {1000 + point.x * step.x, point.y * step.y};
    return holds;
  }
  bool IsInRegion(PointDouble pixel) const override { return pixel.x < validBelowX; }

  PointDouble step;
  double validBelowX = 1e30;
};

std::vector<double> Calibrated(GRImage_struct* image, const std::vector<uint32_t>& ids) {
  return CountAndMeasure(image, ids, /*eightConnected=*/true, /*calibrated=*/true).at(0);
}

TEST(CalibratedParticles, APlateWithAHoleHasItsTrueSizeInEitherDirection) {
  // The plate has 40 * 24 - 10 * 8 = 880 pixels of 0.5 by 0.25, an area of 110. Its left edge is
  // at 1000 + 9.5 * 0.5 = 1004.75. Eight rows are split by the hole, giving 32 runs of 880 / 32 =
  // 27.5 pixels on average; the 50 runs down the columns average 17.6.
  const TestImage plate = GeneratedImage<PixelU8>(60, 40, [](int x, int y) {
    const bool hole = x >= 20 && x < 30 && y >= 10 && y < 18;
    return x >= 10 && x < 50 && y >= 5 && y < 29 && !hole;
  });
  for (const double yStep : {0.25, -0.25}) {
    const ScaledCalibration calibration(0.5, yStep);
    Calibrate(plate, calibration);
    EXPECT_THAT(
        Calibrated(plate, {35, 36, 38, 20, 22, 16, 17, 39, 4, 2, 3, 41, 42, 30, 31}),
        Pointwise(DoubleNear(1e-9),
                  std::vector<double>{110, 10, 120, 52, std::hypot(20, 6), 20, 6, 300, 1004.75,
                                      1005, 5 * yStep, 1, 32, 27.5 * 0.5, 17.6 * 0.25}));
  }
}

// Pixels in a grid from the bottom right to the top left, and where `toReal` puts them.
void LearnFromPoints(GRImage_struct* image, uint32_t kind, auto toReal) {
  std::vector<PointFloat> pixels, real;
  for (float y = 90; y >= 30; y -= 20) {
    for (float x = 90; x >= 10; x -= 20) pixels.push_back({x, y}), real.push_back(toReal(x, y));
  }
  const PointPairs pairs{pixels.data(), real.data(), int32_t(pixels.size())};
  const CalibrationLearnOptions options{kind, 0, OVRA_REGION_CALIBRATION, 0, 0};
  ASSERT_TRUE(ovraLearnCalibrationPoints(image, &pairs, nullptr, &options, {}, {}, nullptr));
}

TEST(CalibratedParticles, LearntCalibrationsGivePositiveAreasWhereverTheyEnd) {
  // 199 pixels and a hole of one. The plane doubles x, which gives 398 and 2. Under the tilt the
  // scale is 1 at row 55, where the hole lies, so its area stays about 1.
  const TestImage frame = GeneratedImage<PixelU8>(100, 100, [](int x, int y) {
    return x >= 40 && x < 60 && y >= 50 && y < 60 && !(x == 50 && y == 55);
  });
  for (const float sense : {1.f, -1.f}) {
    LearnFromPoints(frame, OVRA_CALIBRATION_MICROPLANE, [&](float x, float y) {
      return PointFloat{2 * x, sense * y};
    });
    EXPECT_THAT(Calibrated(frame, {35, 36}), Pointwise(DoubleNear(1e-3), {398, 2})) << sense;

    LearnFromPoints(frame, OVRA_CALIBRATION_PERSPECTIVE, [&](float x, float y) {
      const float belowHorizon = (y - 10) / 45;
      return PointFloat{x / belowHorizon, sense * 45 / belowHorizon};
    });
    EXPECT_THAT(Calibrated(frame, {35, 36}), Pointwise(DoubleNear(1), {211, 1})) << sense;
  }
}

TEST(CalibratedParticles, MeanRunsAreLengthsUnderATilt) {
  const auto width = [](int y) { return y < 80 ? 10 : 80; };
  // The runs are 10 pixels wide far away and 80 near by, so an average in pixels with one common
  // scale would be off. Row 80, for example, adds 80 * 45 / 70, about 51.4.
  const TestImage boot = GeneratedImage<PixelU8>(
      100, 100, [&](int x, int y) { return y >= 30 && y < 90 && x >= 10 && x < 10 + width(y); });
  const auto scale = [](float y) { return 45 / (y - 10); };
  LearnFromPoints(boot, OVRA_CALIBRATION_PERSPECTIVE, [&](float x, float y) {
    return PointFloat{x * scale(y), 45 * scale(y)};
  });
  double length = 0;
  for (int y = 30; y < 90; ++y) length += width(y) * scale(float(y));
  EXPECT_NEAR(Calibrated(boot, {OVRA_PARTICLE_MEAN_HORIZONTAL_RUN})[0], length / 60, 1e-2);
}

TEST(CalibratedParticles, ALevelShapeDoesNotRoundToHalfATurn) {
  // The arc is symmetric about row 230, so its mixed second moment is 0 but for rounding. An angle
  // a hair below 0 would wrap to nearly 180, the same axis but the wrong number.
  const TestImage arc = GeneratedImage<PixelU8>(
      105, 270, [](int x, int y) { return std::abs(std::hypot(x - 90, y - 230) - 30) < 5; });
  for (const uint32_t direction : {0, 1}) {
    const CalibrationGrid grid{0.3f, 0.1f, 0};
    const CoordinateSystem system{{17.3f, 41.7f}, 0, direction};
    ASSERT_TRUE(ovraSetSimpleCalibration(arc, 0, 0, &grid, &system));
    EXPECT_NEAR(Calibrated(arc, {OVRA_PARTICLE_ORIENTATION})[0], 0, 1e-9) << direction;
  }
}

// A pixel is a unit square, whose own second moments are 1/12 and whose third are 0.
TEST(CalibratedParticles, MomentsAreThoseOfThePixelsAsSquares) {
  const TestImage shape = Drawn({"...##..", "#####..", ".##.###", "####..."});
  const ShiftedCalibration identity({0, 0});
  Calibrate(shape, identity);
  const std::vector<uint32_t> ids{35, 0,  1,  58, 59, 60, 61, 62, 63, 64, 65,
                                  66, 68, 69, 70, 71, 72, 73, 74, 19, 21};
  std::vector<double> m = CountAndMeasure(shape, ids)[0];
  // Turns moments of pixel centres into those of squares. Averaging (x + u)^3 over a pixel gives
  // x^3 + 3x / 12, hence a quarter of the x sum, while x^2 * y gains y / 12.
  for (const int second : {5, 7, 12, 14}) m[second] += m[0] / 12;
  m[8] += m[3] / 4, m[9] += m[4] / 12, m[10] += m[3] / 12, m[11] += m[4] / 4;
  EXPECT_THAT(Calibrated(shape, ids), Pointwise(DoubleNear(1e-9), m));

  const TestImage dot = Drawn({"#"});
  Calibrate(dot, identity);
  // Both diagonals of a pixel are equally long; the one from the top right corner (0.5, -0.5) to
  // the bottom left is reported.
  EXPECT_THAT(Calibrated(dot, {8, 9, 10, 11, 46, 38}), ElementsAre(0.5, -0.5, -0.5, 0.5, 45, 1));
}

TEST(CalibratedParticles, TheImagesEdgeExcusesOnlyItsOwnCorners) {
  const TestImage image = Drawn({"#.#####", "#......", ".......", "..#...#"}), kept;
  ScaledCalibration calibration(1, 1);
  // The particle along the top row reaches past column 5, so it is invalid although it also
  // touches the edge. The one in the top left corner has outside corners only at the edge and
  // stays valid.
  calibration.validBelowX = 5;
  Calibrate(image, calibration);
  const CallerResult<ParticleSummaryReport_struct> report(ovraHighLevelParticleAnalysis(image, 1));
  EXPECT_THAT(std::vector(report->valid, report->valid + 4), ElementsAre(1, 0, 1, 0));
  EXPECT_EQ(report->calibrated[3].centreX, 1006);

  // Neither valid particle is smaller than 0.5, so rejecting matches keeps both; the two invalid
  // ones are dropped all the same.
  const ParticleRangeCriterion2_struct tiny{OVRA_PARTICLE_AREA, 0, 0.5, 1, 0};
  ASSERT_TRUE(ovraParticleFilter2(kept, image, &tiny, 1, /*rejectMatches=*/1, 1, nullptr));
  EXPECT_TRUE(SamePixels(kept, Drawn({"#......", "#......", ".......", "..#...."})));
}

TEST(CalibratedParticles, KeptParticlesFollowTheCalibrationOfTheImageThatHoldsThem) {
  const ScaledCalibration fine(0.5, 0.5), coarse(2, 2);
  const TestImage kept;
  {
    // Goes out of scope before the measuring, so the kept particles must not depend on the source.
    // Two pixels of 0.25 give 0.5, and later, at 4 each, 8.
    const TestImage source = Drawn({"....", ".##.", "...."});
    Calibrate(source, fine);
    const ParticleRangeCriterion2_struct half{OVRA_PARTICLE_AREA, 0.4, 0.6, 1, 0};
    ASSERT_TRUE(ovraParticleFilter2(kept, source, &half, 1, 0, 1, nullptr));
  }
  EXPECT_EQ(MeasureKept(kept, {35, 39}, /*calibrated=*/true), (ParticleTable{{0.5, 3}}));
  Calibrate(kept, coarse);
  EXPECT_EQ(MeasureKept(kept, {35, 39}, /*calibrated=*/true), (ParticleTable{{8, 48}}));
}

TEST(CalibratedParticles, PointsThatAreNoNumbersGiveNoNumbers) {
  const TestImage image = Drawn({"###", "#.#", "###"});
  const ScaledCalibration broken(NAN, 1);
  Calibrate(image, broken);
  // No values are checked here; measuring everything just has to come to an end.
  Calibrated(image, AllParticleMeasurements());
  EXPECT_THAT(Calibrated(image, {35, 20, 22, 38}), testing::Each(testing::IsNan()));
}

}  // namespace
