/*
 * Checks fits, curvature and distances of contours on calibrated images. Each test draws a disc,
 * calibrates its image at a quarter unit a pixel and extracts the contour before analysing it;
 * expected values come from the disc's pixel geometry.
 */
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/contours.h"
#include "testing/point_checks.h"

namespace {

constexpr DiscOutline kDisc{{70.3, 59.6}, 45};
constexpr double kScale = 0.25;  // units a pixel

TestImage CalibratedPart(double extraRadius) {
  TestImage image = PartImage(160, 130, DiscOutline{kDisc.centre, kDisc.radius + extraRadius});
  const CalibrationGrid grid{kScale, kScale, 0};
  const CoordinateSystem system{{20, 10}, 0, 1};
  EXPECT_TRUE(ovraSetSimpleCalibration(image, 0, 0, &grid, &system));
  return image;
}

TEST(CalibratedContour, IsFittedAndClassifiedInRealWorldUnits) {
  const TestImage master = CalibratedPart(0), part = CalibratedPart(2);
  for (GRImage_struct* image : {master.get(), part.get()})
    Extract(image, RingRegion({70, 60}, 30, 55), OVRA_CONTOUR_INWARDS);
  const auto circle = Owned(ovraContourFitCircle(master, 3, 1));
  EXPECT_NEAR(circle->radius, kScale * kDisc.radius, 0.02);
  EXPECT_NEAR(circle->centre.x, kScale * (kDisc.centre.x - 20), 0.02);
  const auto curvature = Owned(ovraContourComputeCurvature(master, 21));
  // Curvature is an inverse length, so it scales the other way: 1/45 a pixel is 1/11.25 a unit.
  EXPECT_NEAR(curvature->realWorld[50] * kScale, curvature->pixel[50], 1e-6);

  // The part's radius is 2 pixels larger, about 0.5 units, so this range only matches distances
  // taken in real-world units.
  const DistanceRange range{0.3, 0.7, 1};
  const auto classes = Owned(ovraContourClassifyDistances(part, master, nullptr, 0, &range, 1));
  ASSERT_EQ(classes->segmentCount, 1u);
  const DistanceClassSegment_struct& all = classes->segments[0];
  EXPECT_NEAR(all.maxRealWorldDistance, kScale * all.maxPixelDistance, 1e-6);
  EXPECT_NEAR(all.realWorldLength, kScale * all.pixelLength, 1e-3);
}

TEST(CalibratedContour, InAnImageOfItsOwnKeepsItsPlaceAndHasDistancesThatStartOnIt) {
  for (const int outerRadius : {55, 65}) {  // the second box reaches above the image
    const TestImage part;
    const auto points = Extract(CalibratedPart(0), RingRegion({70, 60}, 30, outerRadius),
                                OVRA_CONTOUR_INWARDS, OVRA_CONTOUR_NEAREST, {}, part);
    // The box corner relative to the calibration origin at (20, 10): radius 55 gives (-5, -5),
    // radius 65 gives (-15, -15).
    const PointDouble corner{70.0 - outerRadius - 20, 60.0 - outerRadius - 10};
    EXPECT_THAT(ToFloat(RealWorldOf(part, {0, 0})), NearPoint(kScale * corner));
    const auto circle = Owned(ovraContourFitCircle(part, 3, 0));
    EXPECT_NEAR(circle->centre.y, kScale * (outerRadius - 0.4), 0.02);
    // As its own template, an image with a fit is measured against that fit, here the circle, with
    // one record for each point.
    const auto distances = Owned(ovraContourComputeDistances(part, part, nullptr, 0));
    ASSERT_EQ(distances->pixelCount, points.size());
    EXPECT_LT(PointLength(distances->pixel[99].measured - points[99]), 1e-3);
    EXPECT_NEAR(distances->realWorld[99].length, kScale * distances->pixel[99].length, 1e-4);
  }
}

}  // namespace
