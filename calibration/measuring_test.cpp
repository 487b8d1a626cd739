// Other subsystems on an image with a real calibration.
#include "geometry/sampling/path_profile.h"
#include "geometry/sampling/quadrilateral.h"
#include "geometry/sampling/unwrap.h"
#include "ovra/find.h"
#include "ovra/quantify.h"
#include "ovra/threshold.h"
#include "particles/measurement/measure.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/regions.h"

namespace {

// A disc, off the middle of a slanted target behind a lens.
struct CalibratedDisc : testing::Test {
  static constexpr TargetScene kScene = {.tiltX = 0.5, .barrel = 0.05};
  static constexpr PointDouble kCentre = {28, 32};
  static constexpr double kRadius = 20;

  // The image is learnt in place, so the view is taken afterwards. EXPECT stands here because
  // ASSERT returns from the function, which does not compile in a constructor.
  CalibratedDisc() {
    EXPECT_TRUE(ovraLearnDistortionModel2(image, image, SceneView(kScene).points(), nullptr, 1));
    view = ImageCalibrationView(image);
  }
  PointFloat Corrected(PointDouble real) const {
    return ToFloat(UnscalePointByMapping(view.GetCorrectionMapping(), real));
  }
  // The scale is in real units per corrected pixel, so dividing gives pixels.
  double CorrectedRadius() const { return kRadius / view.GetCorrectionMapping().scale.x; }

  const TestImage image = kScene.Picture({&kCentre, 1}, kRadius);
  const PointDouble middle = kScene.ToPixel(kCentre);
  ImageCalibrationView view;
};

TEST_F(CalibratedDisc, HasItsAreaAndItsRadius) {
  const TestImage labels;
  // The grey 130 lies halfway between the disc's 40 and the 220 around it, so the mask ends where
  // a pixel is half covered.
  ASSERT_TRUE(ovraThreshold(labels, image, 0, 130, 1, 1));
  const CallerResult<RegionStatisticsReport2_struct> report(ovraQuantify2(image, labels));
  EXPECT_NEAR(report->global.area / (std::numbers::pi * kRadius * kRadius), 1, 0.002);
  // The middle is cut to whole pixels; a ring from 35 to 80 leaves room for the edge all round
  // even so.
  const AutoROI ring =
      RegionOf({{OVRA_CONTOUR_ANNULUS, {int(middle.x), int(middle.y), 35, 80, 0, 0}}});
  const CallerResult<CircularEdgeReport> circle(
      ovraFindCircularEdge2(image, ring, nullptr, nullptr, nullptr, nullptr));
  EXPECT_NEAR(circle->result.realRadius, kRadius, 0.1 / 3);
}

TEST_F(CalibratedDisc, StepsOverALensDoNotMakeItLinear) {
  // Doubling both steps makes the area four times as large, and the tolerance grows alike from
  // 0.002 to 0.008. A ratio near 4 needs the lens correction to outlast this call.
  const CalibrationGrid twice = {2, 2, 0};
  ASSERT_TRUE(ovraSetSimpleCalibration2(image, &twice));
  const TestImage labels;
  ASSERT_TRUE(ovraThreshold(labels, image, 0, 130, 1, 1));
  const CallerResult<RegionStatisticsReport2_struct> report(ovraQuantify2(image, labels));
  EXPECT_NEAR(report->global.area / (std::numbers::pi * kRadius * kRadius), 4, 0.008);
}

TEST_F(CalibratedDisc, RegionAreasAreThoseOfTheirParticles) {
  const CorrectionLearnSetup setup = {0, OVRA_REGION_USER, 0};
  ASSERT_TRUE(ovraCalibrationCorrectionLearnSetup(image, &setup,
                                                  RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 6, 9}}})));
  // Label 2 lies in columns 6 and 7, past the six columns of the learnt rectangle, so it alone is
  // expected to lack a valid calibration. Label 3 fills a hole in label 1, which must not count
  // it.
  const TestImage labels = Drawn({".........", ".111..2..", ".13144.2.", ".111.....", "..1......"});
  const CallerResult<RegionStatisticsReport2_struct> report(ovraQuantify2(image, labels));
  for (int label = 1; label <= 4; ++label) {
    const TestImage one;
    ASSERT_TRUE(ovraThreshold(one, labels, float(label), float(label), 1, 1));
    const uint32_t id = OVRA_PARTICLE_AREA;
    double area;
    uint16_t valid;
    // The fixture's view was taken before this setup was learnt, hence a new one.
    MeasureParticles(ParticleEncoding(one, {}), ImageCalibrationView(image), {&id, 1}, &area,
                     &valid);
    EXPECT_FLOAT_EQ(report->regions[label - 1].area, float(area));
    EXPECT_EQ(report->regions[label - 1].calibrationValid, label != 2);
    EXPECT_EQ(valid, label != 2);
  }
}

TEST_F(CalibratedDisc, AreasEndWithTheImage) {
  const uint8_t one = 1;
  const TestImage same(OVRA_IMAGE_U8, image->width, image->height);
  const TestImage wider(OVRA_IMAGE_U8, image->width + 90, image->height + 50);
  ThrowIfError(FillImage(same, &one));
  ThrowIfError(FillImage(wider, &one));
  // The image lies wholly inside: 40 columns to the left and 50 to the right, 30 rows above and 20
  // below are left over and must not count.
  ThrowIfError(SetOffset(wider, -40, -30));
  const uint32_t id = OVRA_PARTICLE_AREA;
  double area;
  uint16_t valid;
  MeasureParticles(ParticleEncoding(same, {}), view, {&id, 1}, &area, &valid);
  // The cast gives the list a single type, without which it could not be deduced.
  for (const GRImage_struct* labels :
       {static_cast<GRImage_struct*>(nullptr), same.get(), wider.get()}) {
    const CallerResult<RegionStatisticsReport2_struct> report(ovraQuantify2(image, labels));
    EXPECT_FLOAT_EQ(report->global.area, float(area));
  }
}

TEST_F(CalibratedDisc, IsRoundToTheSamplers) {
  const auto inkOf = [](double grey) { return (220 - grey) / 180; };
  const TestImage square, strip;
  const PointFloat corners[] = {
      Corrected(kCentre + PointDouble{-25, -25}), Corrected(kCentre + PointDouble{25, -25}),
      Corrected(kCentre + PointDouble{25, 25}), Corrected(kCentre + PointDouble{-25, 25})};
  // The square is 50 real units wide and takes 101 samples a side, so they lie half a unit apart
  // and the radius of 20 becomes 40 samples.
  ASSERT_EQ(ResampleQuadrilateral(image, square, corners, 1, 101, 101, 0, 0, view), kSuccess);
  double ink = 0;
  for (const uint8_t grey : AllPixels<PixelU8>(square)) ink += inkOf(grey);
  EXPECT_NEAR(std::sqrt(ink / std::numbers::pi), 2 * kRadius, 0.5);

  std::vector<PointFloat> path;
  for (int y = -75; y <= 75; ++y)
    path.push_back({Corrected(kCentre).x, Corrected(kCentre).y + float(y)});
  std::vector<float> profile;
  bool converted = true;
  ASSERT_EQ(ExtractPathProfileF32(image, profile, path, 1, 1, 0, view, &converted, false),
            kSuccess);
  ink = 0;
  for (const float grey : profile) ink += inkOf(grey);
  // The path crosses the middle with one sample a pixel, so its ink adds up to the diameter.
  EXPECT_NEAR(ink / 2, CorrectedRadius(), 0.3);

  // The ring is centred to a pixel or two; in the image's own pixels its width would swing.
  const Annulus ring = {{int(middle.x), int(middle.y)}, 40, 75, 0, 0};
  ASSERT_EQ(UnwrapImageImpl(image, strip, ring, 1, 1, /*calibrated=*/true), kSuccess);
  std::vector<double> depths(strip->width);
  for (int x = 0; x < strip->width; ++x) {
    for (int y = 0; y < strip->height; ++y) depths[x] += inkOf(strip.at<PixelU8>(x, y));
  }
  std::vector<double> diameters;
  // Columns half a turn apart are paired: with the ring a pixel off, depths of 16 and 14 add up to
  // the same 30 as 15 and 15. The part within radius 40 is missing from each sum and cancels in
  // the spread.
  for (int x = 0; x < strip->width / 2; ++x)
    diameters.push_back(depths[x] + depths[x + strip->width / 2]);
  EXPECT_LT(std::ranges::max(diameters) - std::ranges::min(diameters), 1);
}

}  // namespace
