/*
 * Learns contour templates from drawn parts, finds them in scenes where the part is moved and
 * turned, and checks the distances that come back. Three tests use the C functions and the last
 * one the host functions. Each follows the same order: give the images their contours, learn the
 * master, then measure with a match setup or without one.
 */
#include "geometricmatching/contours/extraction/contour_extraction.h"
#include "gw/contours.h"
#include "gw/geometric_match.h"
#include "testing/brackets.h"
#include "testing/checks.h"
#include "testing/contours.h"

namespace {

TEST(ContourTemplates, AGoodPartLiesOnItsMasterAtAnyAngle) {
  // Odd sides, whose middle lies between two pixels.
  const TestImage master = WithContour(BracketScene(201, 171, {{{100, 85}}}, 7));
  // A zeroed record is an empty setup, so learning derives its setup from the master's contour.
  const SetupData_struct defaults{};
  ASSERT_TRUE(ovraContourLearn(master, &defaults, nullptr));
  // Without a mode or parameters the setup allows rotation only and takes the default curve
  // parameters.
  const auto setup = Owned(ovraContourSetupMatchPattern(nullptr, 1, nullptr, 1, nullptr, 0));
  // No rounds leave the pose just as the match gave it, which is held to a mean of 1 pixel; 20
  // rounds have to bring the mean below 0.2.
  for (const double iterations : {0, 20}) {
    const AdvancedSetupDataOption_struct options[] = {{22, 0}, {25, iterations}};
    ASSERT_TRUE(ovraContourAdvancedSetupMatchPattern(setup.get(), options, 2));
    for (const double angle : {0.0, 33.3, 141.0, 262.7}) {
      const TestImage part = WithContour(BracketScene(300, 290, {{{150.3, 140.6}, angle}}));
      const auto distances = Owned(ovraContourComputeDistances(part, master, setup.get(), 0));
      ASSERT_EQ(Outcome(bool(distances)), kSuccess) << angle;
      // Guards the mean below, which would divide by zero without distances and prove little with
      // a few.
      ASSERT_GT(distances->pixelCount, 300u);
      double sum = 0;
      for (const LineSegment& segment : std::span(distances->pixel, distances->pixelCount))
        sum += segment.length;
      EXPECT_LT(sum / distances->pixelCount, iterations ? 0.2 : 1) << angle << ", " << iterations;
    }
  }
  // The disc has a contour of its own, so what fails is the search for the bracket in it.
  const TestImage disc = WithContour(PartImage(300, 290, DiscOutline{{150, 150}, 40}));
  EXPECT_EQ(Outcome(ovraContourComputeDistances(disc, master, nullptr, 0)),
            kContourTemplateNotFound);
  EXPECT_EQ(Outcome(ovraContourLearn(BracketTemplate(), &defaults, nullptr)), kContourNotExtracted);
  // Here the disc serves as a mask of 300 by 290 pixels for a master of 201 by 171.
  EXPECT_EQ(Outcome(ovraContourLearn(master, &defaults, disc)), kSizesDiffer);
}

// The limit holds for each distance and not for their mean, because an error in angle shows at the
// far end of a long part: 1 degree moves a point 100 pixels away by about 1.7 pixels.
TEST(ContourTemplates, TheFitOfALongPartSettles) {
  const TestImage master = WithContour(PartImage(240, 120, LeverOutline{{60, 60}, 0}));
  const SetupData_struct defaults{};
  ASSERT_TRUE(ovraContourLearn(master, &defaults, nullptr));
  const auto setup = Owned(ovraContourSetupMatchPattern(nullptr, 1, nullptr, 1, nullptr, 0));
  const AdvancedSetupDataOption_struct options[] = {{22, 0}, {25, 20}};
  ASSERT_TRUE(ovraContourAdvancedSetupMatchPattern(setup.get(), options, 2));
  for (const double angle : {15.5, 105.5, 195.5, 210.5, 345.5}) {
    const TestImage part = WithContour(PartImage(380, 380, LeverOutline{{190, 190}, angle}));
    const auto distances = Owned(ovraContourComputeDistances(part, master, setup.get(), 0));
    ASSERT_EQ(Outcome(bool(distances)), kSuccess) << angle;
    for (const LineSegment& segment : std::span(distances->pixel, distances->pixelCount))
      ASSERT_LT(segment.length, 1) << angle;
  }
}

TEST(ContourTemplates, ACalibratedPartIsMeasuredInItsUnitsToo) {
  const TestImage master = WithContour(BracketTemplate());
  const AdvancedSetupDataOption_struct allEdgePoints{14, 1};
  const auto setup = Owned(ovraContourSetupLearnPattern(master, &allEdgePoints, 1));
  ASSERT_TRUE(ovraContourLearn(master, setup.get(), nullptr));
  TestImage scene = BracketScene(300, 290, {{{150.3, 140.6}, 33.3}});
  const CalibrationGrid grid{0.25, 0.25, 0};
  // Calibrated before the contour is taken, so that the contour can have real-world points as
  // well.
  ASSERT_TRUE(ovraSetSimpleCalibration2(scene, &grid));
  const TestImage part = WithContour(std::move(scene));
  const auto distances = Owned(ovraContourComputeDistances(part, master, nullptr, 0));
  ASSERT_EQ(Outcome(bool(distances)), kSuccess);
  ASSERT_GT(distances->pixelCount, 300u);
  ASSERT_EQ(distances->realWorldCount, distances->pixelCount);
  // With 0.25 units to a pixel, a distance of 2 pixels must read 0.5 units.
  for (uint32_t i = 0; i < distances->pixelCount; ++i)
    ASSERT_NEAR(distances->realWorld[i].length, distances->pixel[i].length / 4, 1e-3) << i;
}

TEST(ContourTemplates, TheHostLearnsWithTheSetupItGetsBackAndMeasures) {
  const TestImage master = WithContour(BracketTemplate());
  const TestImage part = WithContour(BracketScene(300, 290, {{{150.3, 140.6}, 33.3}}));
  const HostArray<uint8_t> used, derived, setup;
  HostError error;
  // `used` goes in empty and comes back with the setup that was chosen, which must equal the one
  // derived separately below, byte for byte.
  GW_ContourLearn(master.ref(), used, nullptr, &error);
  GW_ContourSetupLearnPattern(master.ref(), derived, nullptr, &error);
  EXPECT_EQ(used.elements(), derived.elements());
  const ContourMatchMode mode{1, 0, 0};
  GW_ContourSetupMatchPattern(&mode, 0, &GeometricMatching::kDefaultCurveParameters, 1, setup,
                              nullptr, &error);
  GW_ContourAdvancedSetupMatchPattern(
      setup, HostArray<AdvancedSetupDataOption_struct>{{22, 0}, {25, 20}}, &error);
  const HostArray<LineSegment> distances;
  GW_ComputeDistances(part.ref(), master.ref(), setup, 0, distances, nullptr, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  ASSERT_GT(distances.elements().size(), 300u);
  // The count is asserted first because the maximum of an empty list is undefined.
  EXPECT_LT(std::ranges::max(distances.elements(), {}, &LineSegment::length).length, 1.5);
}

}  // namespace
