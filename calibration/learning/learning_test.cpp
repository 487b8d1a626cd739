/*
 * Calibration learning is checked from end to end against drawn targets whose true geometry is
 * known. A `TargetScene` draws dots under a chosen tilt, turn or barrel distortion, the library
 * learns from the picture or from lists of matching points, and `scene.Miss` then tells how far
 * the learnt mapping strays from the scene's own. Small helpers turn a call into a status, so that
 * refusals can be compared as well as successes. Other checks look at the region, the error map,
 * the size of the table and the points found on a target.
 */
#include "gw/calibration_learning.h"
#include "ovra/threshold.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/point_checks.h"
#include "testing/regions.h"

namespace {

// The scenes' dots lie 10 real-world units apart in rows and columns. The 3 is the unit, which the
// last test reads back from the image.
constexpr CalibrationGrid kSteps = {10, 10, 3};
// Grey values that count as a dot. The speck and the blemishes drawn below have 0 and 40, so they
// become particles too, or run into a dot.
constexpr DotRange kDark = {0, 130};

Status LearnGrid(GRImage_struct* image, CalibrationLearnOptions options,
                 const ROI_struct* roi = nullptr, float* quality = nullptr) {
  return Outcome(
      ovraLearnCalibrationGrid(image, roi, &options, &kSteps, &kAtFirstDot, &kDark, quality));
}

Status LearnPoints(GRImage_struct* image, uint32_t mode, const std::vector<PointFloat>& pixels,
                   const std::vector<PointFloat>& real) {
  // The count comes from `pixels` alone, so `real` must be at least as long. The struct only
  // points into both vectors.
  const PointPairs pairs = {pixels.data(), real.data(), int32_t(pixels.size())};
  const CalibrationLearnOptions options = {mode, 0, 0, 1, 1};
  return Outcome(
      ovraLearnCalibrationPoints(image, &pairs, nullptr, &options, nullptr, &kAtFirstDot, nullptr));
}

std::vector<PointFloat> Narrowed(const std::vector<PointDouble>& points) {
  std::vector<PointFloat> narrow(points.size());
  std::ranges::transform(points, narrow.begin(), ToFloat);
  return narrow;
}

CallerResult<CalibrationPoints_struct> PointsOf(const GRImage_struct* picture, float step = 10,
                                                DotWindow window = {}) {
  const TestImage dots;
  EXPECT_TRUE(ovraThreshold(dots, picture, 0, 130, 1, 1));
  const CalibrationGrid grid = {step, step, 3};
  return CallerResult<CalibrationPoints_struct>(
      ovraCalibrationTargetToPoints2(dots, picture, AutoROI(), &grid, &window));
}

TEST(GridLearning, APerspectiveDespiteSpecksAndCutDots) {
  const TargetScene scene;
  std::vector<PointDouble> dots = scene.RealDots();
  dots.push_back({40, -10});
  const TestImage image = scene.Picture(dots, 2.5, 3);
  image.at<PixelU8>(145, 120) = 0;
  float quality = 0;
  ASSERT_EQ(LearnGrid(image, {0, 0, 2, 1, 0}, nullptr, &quality), kSuccess);
  EXPECT_LT(scene.Miss(image), 0.05);
  EXPECT_GT(quality, 999.9);
  const CallerResult<CalibrationReport> info(ovraGetCalibrationInfo2(image));
  ASSERT_EQ(info->errorMapColumns * info->errorMapRows, 320 * 240);
  // The map is stored row after row, so this entry is the pixel at column 160 of row 120, the
  // middle, and entry 0 is the top left corner. The interval widens away from the learnt dots. An
  // entry of -1, for a pixel outside the region, would fail both checks.
  EXPECT_THAT(info->errorMap[120 * 320 + 160],
              testing::AllOf(testing::Gt(0.003), testing::Lt(0.05)));
  EXPECT_GT(info->errorMap[0], info->errorMap[120 * 320 + 160]);
}

TEST(GridLearning, MicroplanesFollowALensWithinTheirRegion) {
  const TargetScene scene = {.barrel = 0.05};
  const TestImage image = scene.Picture(3);
  ASSERT_EQ(LearnGrid(image, {1, 0, OVRA_REGION_CALIBRATION, 1, 0}), kSuccess);
  EXPECT_LT(scene.Miss(image), 0.3);
  const ImageCalibrationView view(image);
  // Steps of 1.3 land on and between the dots, so a seam between the shapes that make up the
  // region would show. The point at x = -3 below lies just left of the first column, where the
  // region must have ended.
  for (double x = 5; x < 80; x += 1.3)
    EXPECT_TRUE(view.IsPointInCalibratedRegion(scene.ToPixel({x, x / 2 + 3})));
  EXPECT_FALSE(view.IsPointInCalibratedRegion(scene.ToPixel({-3, 30})));
  EXPECT_EQ(CallerResult<CalibrationReport>(ovraGetCalibrationInfo2(image))->errorMap[0], -1);

  // Moves the origin to the dot at {20, 30}. Real-world positions then count from there, which is
  // why the next check passes that dot as the origin.
  const CoordinateSystem system = {ToFloat(scene.ToPixel({20, 30})), 0, 1};
  ASSERT_TRUE(ovraSetCoordinateSystem(image, &system));
  EXPECT_LT(scene.Miss(image, {20, 30}), 0.3);
}

TEST(GridLearning, ARegionLimitsTheDotsAndRowsMayBeFarApart) {
  const TargetScene scene = {.tiltX = 0, .tiltY = 0, .turn = 0.1};
  std::vector<PointDouble> dots = scene.RealDots();
  std::erase_if(dots, [](PointDouble p) { return int(p.y) % 20 != 0; });
  const TestImage image = scene.Picture(dots, 2.5);
  const CalibrationGrid grid = {10, 20, 0};
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, {62, 0, 320, 240}}});
  ASSERT_TRUE(ovraLearnCalibrationGrid(image, roi, nullptr, &grid, nullptr, &kDark, nullptr));
  // The region cuts off dots on the left, so the origin may lie on another dot than the scene's. A
  // difference of two places does not depend on it: {70, 60} less {20, 0} is {50, 60}.
  const PointDouble across =
      RealWorldOf(image, scene.ToPixel({70, 60})) - RealWorldOf(image, scene.ToPixel({20, 0}));
  EXPECT_THAT(ToFloat(across), NearPoint({50, 60}, 0.05f));
  EXPECT_FALSE(ImageCalibrationView(image).IsPointInCalibratedRegion({50, 100}));
}

// A tilt skews the grid, so that its rows and columns do not cross at right angles. It fills the
// picture.
TEST(GridLearning, TellsTheNextDotOfATiltedOblongOrWornGrid) {
  struct Case {
    double tilt;
    int rowsApart;
    bool worn;  // dots are missing on both sides of some others, of the middle one too
  };
  for (const Case& c :
       {Case{0.55, 1, false}, {0.2, 3, false}, {0.4, 3, false}, {0.55, 1, true}, {0.2, 3, true}}) {
    // Gives 0.3, 1.9, 3.5 and 5.1 radians, one direction of tilt in each quadrant.
    for (double way = 0.3; way < 6; way += 1.6) {
      const TargetScene scene = {.columns = 31,
                                 .rows = 25,
                                 .pitch = 14,
                                 .tiltX = c.tilt * std::cos(way),
                                 .tiltY = c.tilt * std::sin(way)};
      std::vector<PointDouble> dots = scene.RealDots();
      // Of 31 columns and 25 rows the middle dot has column 15 and row 12. Row 12 is a multiple of
      // 6, and columns 14 and 16 leave 2 and 4 when divided by 6, so a worn grid lacks the dots on
      // both sides of it. Rows that are not a multiple of `rowsApart` go altogether.
      std::erase_if(dots, [&](PointDouble p) {
        const auto column = std::lround(p.x / 10), row = std::lround(p.y / 10);
        const bool isMissing = row % 6 == 0 && (column % 6 == 2 || column % 6 == 4);
        return row % c.rowsApart != 0 || (c.worn && isMissing);
      });
      const TestImage image = scene.Picture(dots, 2.5);
      const CalibrationGrid grid = {10, 10.f * c.rowsApart, 0};
      ASSERT_TRUE(
          ovraLearnCalibrationGrid(image, nullptr, nullptr, &grid, &kAtFirstDot, &kDark, nullptr));
      // Where the learnt origin lies in the scene, taken from the mapping itself. The miss at the
      // middle is therefore nought, and what is tested is whether the steps and the skew hold
      // everywhere else.
      const PointDouble origin = scene.middle() - RealWorldOf(image, scene.ToPixel(scene.middle()));
      EXPECT_LT(scene.Miss(image, origin), 0.2) << c.tilt << ", " << c.rowsApart << " at " << way;
    }
  }
}

// Drawn at each of the middle dots, one of which the others are numbered from.
TEST(GridLearning, ABlemishCostsNoMoreThanTheDotsThatItHides) {
  struct Blemish {
    const char* name;
    bool (*covers)(double x, double y);  // in pixels from a dot; the next ones are 24 away
  };
  // The ring surrounds a dot without touching its centre, the bridge is as long as the way to the
  // next dot and can join two into one particle, and the logo, 80 by 40 pixels, is wide enough to
  // hide neighbours too.
  const Blemish blemishes[] = {
      {"ring", [](double x, double y) { return std::abs(std::hypot(x, y) - 10) < 1.5; }},
      {"speck", [](double x, double y) { return std::hypot(x - 10, y - 9) < 4; }},
      {"bridge", [](double x, double y) { return std::abs(x) < 2 && y > 0 && y < 24; }},
      {"logo", [](double x, double y) { return std::abs(x) < 40 && std::abs(y) < 20; }},
  };
  const TargetScene scene = {.columns = 7, .rows = 9, .pitch = 24, .tiltX = 0, .tiltY = 0};
  const TestImage target = scene.Picture();
  for (const auto& [name, covers] : blemishes) {
    for (int dot = 0; dot < 9; ++dot) {
      // Columns 2 to 4 and rows 3 to 5 of a grid of 7 by 9, so dot 4 is the one in the very
      // middle, at column 3 and row 4.
      const PointDouble at = scene.ToPixel({10. * (2 + dot % 3), 10. * (3 + dot / 3)});
      const TestImage image = GeneratedImage<PixelU8>(320, 240, [&](int x, int y) {
        return covers(x - at.x, y - at.y) ? uint8_t{40} : target.at<PixelU8>(x, y);
      });
      EXPECT_EQ(LearnGrid(image, {}), kSuccess) << name << " at dot " << dot;
      EXPECT_LT(scene.Miss(image), 0.2) << name << " at dot " << dot;
    }
  }
}

TEST(PointLearning, MicroplanesBetweenRowsThatAreFarApart) {
  const TargetScene scene = {.columns = 25, .rows = 19, .pitch = 11, .tiltX = 0.1, .barrel = 0.02};
  SceneView all(scene, 0.05), rows = all;
  rows.pixels.clear(), rows.real.clear();
  for (size_t i = 0; i < all.real.size(); ++i) {
    // Keeps rows 0, 6, 12 and 18. Within a row the dots are 10 apart but the next row is 60 away,
    // so the nearest eight of a dot in mid-row all lie on its own line and the search has to
    // widen.
    if (std::lround(all.real[i].y) % 60 != 0) continue;
    rows.pixels.push_back(all.pixels[i]), rows.real.push_back(all.real[i]);
  }
  const TestImage image(OVRA_IMAGE_U8, 320, 240);
  ASSERT_TRUE(ovraLearnMicroPlaneCalibration(image, image, rows.points()));
  EXPECT_LT(scene.Miss(image), 0.5);
}

TEST(PointLearning, TakesEachPixelOnceAndRefusesWhatGivesNoPlane) {
  const TargetScene scene;
  const SceneView view(scene);
  const TestImage image(OVRA_IMAGE_U8, 320, 240);
  std::vector<PointFloat> pixels = Narrowed(view.pixels), real = Narrowed(view.real);
  // The first pair comes a second time, which must do no harm, and a pixel outside the image gets
  // an absurd place, which would spoil the fit if it were used.
  pixels.insert(pixels.end(), {pixels[0], {-1, 5}});
  real.insert(real.end(), {real[0], {999, 999}});
  for (const uint32_t mode : {1, 0}) {
    ASSERT_EQ(LearnPoints(image, mode, pixels, real), kSuccess);
    EXPECT_LT(scene.Miss(image), mode ? 0.4 : 1e-4);
    // The first nine points are a single row of the grid, and a line fixes neither a projection
    // nor a plane.
    EXPECT_EQ(LearnPoints(image, mode, {&pixels[0], &pixels[9]}, {&real[0], &real[9]}),
              kCalibrationTooFewPoints);
  }
  // The scene has 63 dots, so index 63 is the repeated first pair. Its pixel now has two different
  // real-world places.
  real[63].x += 1;
  EXPECT_EQ(LearnPoints(image, 0, pixels, real), kCalibrationConflictingPoints);
  EXPECT_EQ(LearnGrid(image, {2, 0, 0, 0, 0}), kCalibrationBadMode);
  EXPECT_EQ(LearnGrid(image, {0, 0, 5, 0, 0}), kCalibrationBadCorrectionRegion);
  EXPECT_EQ(LearnGrid(image, {}, RegionOf({{OVRA_CONTOUR_LINE, {1, 1, 9, 9}}})),
            kCalibrationBadRegion);
  EXPECT_EQ(LearnGrid(image, {}), kCalibrationTooFewPoints);
  // A call that fails must leave the earlier calibration as it was. The last success was mode 0,
  // hence the tight limit.
  EXPECT_LT(scene.Miss(image), 1e-4) << "after all these failures";
}

TEST(PointLearning, AHorizonInTheImageGivesABoundedTable) {
  const TestImage image(OVRA_IMAGE_U8, 64, 48);
  for (const float horizon : {-0.01f, 0.001f, 10.3f}) {
    const std::vector<PointFloat> pixels = {{10, 30}, {50, 30}, {10, 45}, {50, 45}};
    std::vector<PointFloat> real;
    // A perspective whose horizon is the row `horizon`, where the divisor is nought. Row 0 is only
    // 0.001 from the second one, which puts it 40 / 0.001 = 40000 units away.
    for (const auto [x, y] : pixels) real.push_back({(x - 32) / (y - horizon), 40 / (y - horizon)});
    ASSERT_EQ(LearnPoints(image, 0, pixels, real), kSuccess);
    const ImageCalibrationView view(image);
    // 112 is 64 + 48, so the limit is a square with sides of twice that, 50176 cells. The product
    // is taken in 64 bits so that a huge table cannot overflow and pass.
    EXPECT_LE(int64_t{view.GetImageWidth()} * view.GetImageHeight(), 4 * 112 * 112);
  }
}

TEST(PointLearning, AProjectionBothWays) {
  const PointFloat first[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}},
                   second[] = {{0, 0}, {2, 0}, {2, 4}, {0, 4}};
  const PointPairs pairs = {first, second, 4};
  double matrices[18];
  ASSERT_TRUE(ovraEstimatePerspectiveProjection(&pairs, matrices));
  // The two 3 by 3 matrices follow each other, row by row. Entry 4 stretches y by 4 on the way
  // there, and entry 9, the first of the second matrix, shrinks x by half on the way back.
  EXPECT_NEAR(matrices[4], 4, 1e-12);
  EXPECT_NEAR(matrices[9], 0.5, 1e-12);
}

TEST(TargetToPoints, NumbersAllDotsAndPlacesThemByTheirEdges) {
  const TargetScene scene = {.barrel = 0.05};
  const auto points = PointsOf(scene.Picture(3));
  ASSERT_EQ(points->pixelCount, 63);
  double sum = 0;
  // A dot with the wrong number would be compared with the place of another dot, so this root mean
  // square checks the numbering as well as the centres.
  for (int i = 0; i < 63; ++i)
    sum += SquaredLength(points->pixels[i] - scene.ToPixel(points->realWorld[i]));
  EXPECT_LT(std::sqrt(sum / 63), 0.05);
}

TEST(TargetToPoints, AWindowCountsStepsInAnyUnit) {
  const TestImage picture = TargetScene().Picture();
  // The window is 3 by 5 dots whatever the step, so both steps must give 15 points.
  for (const float step : {1.f, 0.01f}) EXPECT_EQ(PointsOf(picture, step, {3, 5})->pixelCount, 15);
  EXPECT_EQ(Outcome(bool(PointsOf(picture, 0))), kCalibrationBadGridStep);
}

TEST(TargetToPoints, FeedsTheLearnersOfTheEnvironment) {
  const TargetScene scene;
  const TestImage image = scene.Picture(), dots;
  ASSERT_TRUE(ovraThreshold(dots, image, 0, 130, 1, 1));
  HostArray<PointDouble> pixels, real;
  GW_CalibrationPoints points = {pixels, real, 0, 0, 0};
  GW_GRImage_struct none = {};
  HostError error;
  GW_CalibrationTargetToPoints2(dots.ref(), image.ref(), nullptr, &kSteps, nullptr, &points,
                                &error);
  GW_LearnPerspectiveCalibration(image.ref(), &none, &points, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_LT(scene.Miss(image), 0.05);
  EXPECT_EQ(image->unit, 3u);

  // With no points given, the dots have to be found in the picture by the grey range in `grid`.
  const GW_ReferencePoints noPoints = {};
  const GW_CalibrationLearnOptions options = {0, 1, 2, 0, 1};
  const GW_CalibrationGrid grid = {kSteps, kDark};
  GW_LearnCalibrationTemplate(image.ref(), nullptr, &noPoints, &kAtFirstDot, &options, &grid,
                              nullptr, &error);
  GW_CalibrationLearnOptions kept = {};
  GW_CalibrationGrid keptGrid = {};
  GW_GetCalibrationInfo(image.ref(), nullptr, nullptr, nullptr, &kept, &keptGrid, nullptr, nullptr,
                        &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_LT(scene.Miss(image), 0.05);
  EXPECT_TRUE(kept.scalingMethod == 1 && kept.learnTable && keptGrid.range.maximum == 130);
}

}  // namespace
