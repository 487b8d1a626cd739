/*
 * Checks the derived measures on drawn shapes small enough to work out by hand. ReportOf builds a
 * report straight from the pixels, so these tests do not depend on how particles are found, and
 * MeasureOf passes it to ComputeParticleCoefficient. The later tests call the contour function,
 * then CalcCoeffImpl with lists and tables, and last the exported ovraCalcCoeff with its own form
 * of the report.
 */
#include "particles/reports/particle_measures.h"

#include <cmath>
#include <numbers>

#include "ovra/particle_reports.h"
#include "particles/reports/particle_diameter.h"
#include "testing/checks.h"

namespace {

using enum ParticleMeasure;
using std::numbers::pi;

// Of all non-zero pixels as one particle, with the perimeter of its box.
ComplexParticleReport ReportOf(const TestImage& image) {
  // Holes and segment counts stay 0, so the mean segment lengths cannot be tested with this
  // report.
  ComplexParticleReport p{};
  // An inverted box, which the first pixel found replaces on all four sides.
  p.bounds = {image->width, image->height, 0, 0};
  for (int y = 0; y < image->height; ++y) {
    for (int x = 0; x < image->width; ++x) {
      if (!image.at<PixelU8>(x, y)) continue;
      ++p.area, p.sumX += x, p.sumY += y, p.sumXX += x * x, p.sumYY += y * y, p.sumXY += x * y;
      // Rows are visited downwards, so the bottom needs no maximum.
      p.bounds = {std::min(p.bounds.left, x), std::min(p.bounds.top, y),
                  std::max(p.bounds.right, x + 1), y + 1};
    }
  }
  p.calibratedArea = p.area;
  p.perimeter = 2 * (p.bounds.right - p.bounds.left + p.bounds.bottom - p.bounds.top);
  p.connectivity = 8;
  return p;
}

float MeasureOf(const TestImage& image, ParticleMeasure measure) {
  // NaN equals nothing, so a value that is never written fails the comparisons.
  float value = NAN;
  EXPECT_EQ(ComputeParticleCoefficient(image, ReportOf(image), uint32_t(measure), value), kSuccess);
  return value;
}

TestImage Block() { return Drawn({"........", "..#####.", "..#####.", "..#####.", "........"}); }

TEST(ParticleMeasures, OfABlock) {
  const double diameter = std::hypot(5, 3);
  // The block has 15 of the image's 40 pixels, which is 37.5 percent. Its xx is 3 * (4 + 1 + 0 + 1
  // + 4) = 30. The diameter spans whole pixels, 5 by 3, but the hull joins pixel centres, 4 by 2,
  // and so has an area of 8. The moment circularity would be about 1.03 and is cut to 1.
  const std::pair<ParticleMeasure, double> cases[] = {{kCalibratedImageArea, 40},
                                                      {kPercentOfImageArea, 37.5},
                                                      {kCentreOfMassX, 4},
                                                      {kCalibratedHeight, 3},
                                                      {kMomentXX, 30},
                                                      {kMomentYY, 10},
                                                      {kMaxDiameter, diameter},
                                                      {kHullAreaByDiameter, 8 / diameter},
                                                      {kEllipseBreadth, 60 / (pi * diameter)},
                                                      {kRectangleLongSide, 5},
                                                      {kRectangleRatio, 5 / 3.0},
                                                      {kElongation, 34 / 8.0},
                                                      {kBoxFillRatio, 1},
                                                      {kMomentCircularity, 1},
                                                      {kRectangleDiagonal, diameter}};
  for (const auto& [measure, expected] : cases)
    EXPECT_NEAR(MeasureOf(Block(), measure), expected, 1e-5) << int(measure);
  // Whatever the two axes are, their ellipse must have the block's area of 15.
  EXPECT_NEAR(
      MeasureOf(Block(), kEllipseMajorAxis) * MeasureOf(Block(), kEllipseMinorAxis) * pi / 4, 15,
      1e-4);
}

TEST(ParticleMeasures, OrientationAndDiameterOfThinShapes) {
  EXPECT_EQ(MeasureOf(Drawn({"####"}), kOrientation), 180);
  EXPECT_EQ(MeasureOf(Drawn({"#", "#"}), kOrientation), 90);
  // The y axis points down, so the shape that falls to the right is the one at 135 degrees.
  EXPECT_EQ(MeasureOf(Drawn({"#.", ".#"}), kOrientation), 135);
  EXPECT_EQ(MeasureOf(Drawn({".#", "#."}), kOrientation), 45);
  EXPECT_FLOAT_EQ(MeasureOf(Drawn({"#"}), kMaxDiameter), std::sqrt(2));
  // The hull of a single row has no area, so the result is the diameter itself, hypot(7, 1).
  EXPECT_FLOAT_EQ(MeasureOf(Drawn({"#######"}), kElongation), std::sqrt(50));
  // The contour starts at the top pixel, from which both legs hang. A walk that ended on its first
  // return would see one leg, 4 by 4 pixels, and give sqrt(32).
  const TestImage roof = Drawn({"...#...", "..#.#..", ".#...#.", "#.....#"});
  EXPECT_FLOAT_EQ(MeasureOf(roof, kMaxDiameter), std::sqrt(50)) << "passes through its start";
}

TEST(ParticleMeasures, ContourSkipsNeighboursAndStaysInTheImage) {
  const TestImage image = Drawn({"##..#", "....#", "#####"});
  // The pair at the top left comes first in the box but does not fill it; the contour has to be
  // that of the other particle.
  EXPECT_FLOAT_EQ(MaxDiameterAndHullArea(image, {0, 0, 5, 3}, false).diameter, std::hypot(5, 3));
  // The box reaches far below the image, which gives 0 instead of a walk outside the pixels.
  EXPECT_EQ(MaxDiameterAndHullArea(image, {0, 0, 5, 4000}, true).diameter, 0);
}

TEST(ParticleMeasures, ListsAndTables) {
  const TestImage image = Block();
  std::vector reports(3, ReportOf(image));
  // A different area in the middle report shows whether the rows keep their order.
  reports[1].area = 7;
  std::vector<uint32_t> measures{0, 12};
  TypedArray1D<float> list;
  TypedArray2D<float> table;
  // No list of measures is given, so the single measure 0 applies to all three reports, and the
  // null report is not needed.
  ASSERT_EQ(CalcCoeffImpl(image, nullptr, reports, 0, {}, nullptr, &list, &table), kSuccess);
  EXPECT_EQ(std::vector(list.begin(), list.end()), (std::vector<float>{15, 7, 15}));
  ASSERT_EQ(CalcCoeffImpl(image, nullptr, reports, 0, measures, nullptr, &list, &table), kSuccess);
  // The unused output is emptied too, so the earlier list does not linger.
  EXPECT_TRUE(list.empty());
  EXPECT_EQ(table.rows(), 3u);
  EXPECT_EQ(std::vector(table.data(), table.data() + 6), (std::vector<float>{15, 7, 7, 7, 15, 7}));
  // One past the last measure, 49. The first area is computed before the failure, yet no part of
  // the table may remain.
  measures[1] = 50;
  EXPECT_EQ(CalcCoeffImpl(image, nullptr, reports, 0, measures, nullptr, &list, &table),
            kUnknownParticleMeasure);
  EXPECT_TRUE(table.empty());
}

TEST(ParticleMeasures, ExportConvertsTheBox) {
  ComplexParticleReport_struct report{};
  // The exported box has a size instead of far edges: right is 2 + 5 = 7 and bottom 1 + 3 = 4.
  report.bounds = {.top = 1, .left = 2, .height = 3, .width = 5};
  float value = 0;
  for (const auto& [measure, expected] : {std::pair{10, 2}, {11, 1}, {12, 7}, {13, 4}}) {
    ASSERT_EQ(Outcome(ovraCalcCoeff(Block(), &report, measure, &value)), kSuccess);
    EXPECT_EQ(value, expected);
  }
  EXPECT_EQ(Outcome(ovraCalcCoeff(TestImage(OVRA_IMAGE_I16, 8, 5), &report, 0, &value)),
            kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraCalcCoeff(TestImage(), &report, 0, &value)), kSizesDiffer);
}

}  // namespace
