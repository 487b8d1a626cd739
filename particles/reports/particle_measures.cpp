/*
 * Derives single numbers, such as axes, ratios and moments, from the report of a particle. Both
 * public functions end in MeasureAll, which calls Measure for each pair of report and measure, and
 * Measure picks the formula in one switch. Most formulas need just the report, but those based on
 * the diameter or the hull go back to the image, which must therefore still hold the particle. An
 * unknown measure is thrown by Measure and becomes a returned code in StatusOf.
 */
#include "particles/reports/particle_measures.h"

#include <cmath>
#include <numbers>

#include "particles/reports/particle_diameter.h"
#include "platform/services/images/pixel_types.h"

namespace {

using std::numbers::pi;

// Keeps the solvers below from giving NaN when rounding, or a perimeter too short for the area,
// makes the value negative.
float RootOrZero(float value) { return value > 0 ? std::sqrt(value) : 0; }

// Sums over the pixels of squared distances from the centre of mass, not divided by the area.
struct CentralMoments {
  float xx, yy, xy;
};

// Shifts the raw sums to the centre of mass without visiting the pixels again. A row at x = 2, 3,
// 4 has sumX 9 and sumXX 29, so xx = 29 - 3 * 3 * 3 = 2. An area of 0 gives NaN.
CentralMoments MomentsOf(const ComplexParticleReport& p) {
  const float area = float(p.area), x = p.sumX / area, y = p.sumY / area;
  return {p.sumXX - x * area * x, p.sumYY - y * area * y, p.sumXY - x * area * y};
}

float MomentOrientation(const ComplexParticleReport& p) {
  const auto [xx, yy, xy] = MomentsOf(p);
  // Half the arc tangent, in degrees, hence 90 / pi; it lies between -45 and 45. Equal moments
  // would divide by zero, so they get 45.
  const float tilt = xx == yy ? 45 : float(std::atan(2.0 * xy / (xx - yy)) * (90 / pi));
  // Steep shapes are measured from the upright: xx = 1, yy = 3, xy = 1 gives a tilt of -22.5 and
  // so 112.5.
  if (yy > xx) return 90 - tilt;
  // Since y grows downwards, a positive xy means a shape that falls to the right. A square, with
  // equal moments and xy = 0, also ends here, with 135.
  if (xy >= 0) return std::max(0.0f, 180 - tilt);
  // With NaN moments std::max returns its first argument, so a report without area gives 0.
  return std::max(0.0f, xx > yy ? -tilt : tilt);
}

// Compares the area with that of an ellipse having the same moments along the axes; a filled
// upright ellipse gives 1.
float MomentCircularity(const ComplexParticleReport& p) {
  const auto [xx, yy, xy] = MomentsOf(p);
  // A single row or column has no spread in one direction and would divide by zero.
  if (xx * yy <= 0) return 0;
  const float area = float(p.area);
  // Small blocks can exceed 1: 5 by 3 pixels give 225 / (sqrt(30 * 10) * 4 * pi), about 1.03.
  return std::min(1.0f, area * area / float(std::sqrt(double(xx * yy)) * (4 * pi)));
}

// Of a shape with the particle's perimeter and calibrated area; equal if none has both.
struct Extents {
  float longer, shorter;
};

// Solves for the half axes a and b from the perimeter, taken as 2 * pi * sqrt((a^2 + b^2) / 2),
// and the area pi * a * b. The roots are a + b and a - b, so the results are full axes. A disc of
// radius 5 has 50 for both terms, and both axes are 10.
Extents EquivalentEllipse(const ComplexParticleReport& p) {
  const float squares = float(p.perimeter * p.perimeter / (2 * pi * pi));  // a^2 + b^2
  const float product = float(2 * p.calibratedArea / pi);                  // 2 a b
  const float sum = RootOrZero(squares + product), difference = RootOrZero(squares - product);
  return {sum + difference, sum - difference};
}

// The sides solve 2 * (l + s) = perimeter and l * s = area. For 16 and 15 the root is sqrt(256 -
// 240) = 4, and the sides are 5 and 3. A disc has too short a perimeter for any such rectangle, so
// both sides become a quarter of it.
Extents EquivalentRectangle(const ComplexParticleReport& p) {
  const float root = RootOrZero(p.perimeter * p.perimeter - 16 * p.calibratedArea);
  return {(p.perimeter + root) / 4, (p.perimeter - root) / 4};
}

// The value is rounded to single precision by the caller.
double Measure(const GRImage_struct* image, const ComplexParticleReport& p, uint32_t measure) {
  // A step of 0 counts as 1, which also keeps percentOf from dividing by zero.
  const float xStep = image->xStep != 0 ? image->xStep : 1;
  const float yStep = image->yStep != 0 ? image->yStep : 1;
  const float area = float(p.area);
  // Widened before the arithmetic, as the sum or the product may not fit in 32 bits.
  const int64_t totalArea = int64_t{p.area} + p.holeArea;
  const int64_t imageArea = int64_t{image->width} * image->height;
  // The right and bottom bounds lie one past the last pixel, so the difference needs no + 1.
  const double width = double(p.bounds.right) - p.bounds.left;
  const double height = double(p.bounds.bottom) - p.bounds.top;
  const auto calibrated = [&](int64_t pixels) { return float(pixels) * xStep * yStep; };
  // The report's area is already calibrated, so its steps must be those of this image for the
  // percentage to hold.
  const auto percentOf = [&](int64_t pixels) {
    return 100.0 * p.calibratedArea / (double(pixels) * xStep * yStep);
  };
  // A lambda, so that the contour is followed just for the measures that ask for it. It needs the
  // connectivity with which the particle was found, or its outline could take in a neighbour that
  // touches at a corner.
  const auto outline = [&] { return MaxDiameterAndHullArea(image, p.bounds, p.connectivity != 0); };

  // clang-format off
  switch (ParticleMeasure(measure)) {
    using enum ParticleMeasure;
    case kArea:                   return p.area;
    case kCalibratedArea:         return p.calibratedArea;
    case kHoleCount:              return p.holeCount;
    case kCalibratedHoleArea:     return calibrated(p.holeArea);
    case kCalibratedTotalArea:    return calibrated(totalArea);
    case kCalibratedImageArea:    return calibrated(imageArea);
    case kPercentOfImageArea:     return percentOf(imageArea);
    case kPercentOfTotalArea:     return percentOf(totalArea);
    case kCentreOfMassX:          return p.sumX / area;
    case kCentreOfMassY:          return p.sumY / area;
    case kLeft:                   return p.bounds.left;
    case kTop:                    return p.bounds.top;
    case kRight:                  return p.bounds.right;
    case kBottom:                 return p.bounds.bottom;
    case kCalibratedWidth:        return width * xStep;
    case kCalibratedHeight:       return height * yStep;
    case kLongestSegmentLength:   return p.longestSegmentLength;
    case kLongestSegmentX:        return p.longestSegmentX;
    case kLongestSegmentY:        return p.longestSegmentY;
    case kPerimeter:              return p.perimeter;
    case kHolePerimeter:          return p.holePerimeter;
    case kSumX:                   return p.sumX;
    case kSumY:                   return p.sumY;
    case kSumXX:                  return p.sumXX;
    case kSumYY:                  return p.sumYY;
    case kSumXY:                  return p.sumXY;
    case kVerticalSegmentCount:   return p.verticalSegmentCount;
    case kHorizontalSegmentCount: return p.horizontalSegmentCount;
    case kMomentXX:               return MomentsOf(p).xx;
    case kMomentYY:               return MomentsOf(p).yy;
    case kMomentXY:               return MomentsOf(p).xy;
    // Mean length of the runs: 9 pixels in 5 horizontal runs give 1.8.
    case kMeanHorizontalSegment:  return area / float(p.horizontalSegmentCount);
    case kMeanVerticalSegment:    return area / float(p.verticalSegmentCount);
    case kMaxDiameter:            return outline().diameter;
    case kOrientation:            return MomentOrientation(p);
    case kEllipseMajorAxis:       return EquivalentEllipse(p).longer;
    case kEllipseMinorAxis:       return EquivalentEllipse(p).shorter;
    case kRectangleLongSide:      return EquivalentRectangle(p).longer;
    case kRectangleShortSide:     return EquivalentRectangle(p).shorter;
    case kBoxFillRatio:           return area / (width * height);
    // Is 1 for a disc and grows as the outline gets longer for its area.
    case kCircularityFactor:      return p.perimeter / (2 * std::sqrt(pi * p.calibratedArea));
    case kMomentCircularity:      return MomentCircularity(p);
    case kHydraulicRadius:        return p.calibratedArea / p.perimeter;
    case kCircleDiameter:         return 2 * std::sqrt(p.calibratedArea / pi);
    // clang-format on
    case kHullAreaByDiameter: {
      const auto [diameter, hullArea] = outline();
      // A box that reaches out of the image, for one, comes back with diameter 0.
      return diameter == 0 ? 0 : hullArea / diameter;
    }
    case kEllipseBreadth: {
      const float diameter = outline().diameter;
      // The breadth of an ellipse that has this diameter as its long axis and the particle's area
      // in pixels.
      return diameter == 0 ? 0 : 4.0 * p.area / (pi * diameter);
    }
    case kElongation: {
      const auto [diameter, hullArea] = outline();
      // A straight line of pixels has a hull without area, and its diameter then stands for the
      // ratio.
      return hullArea == 0 ? diameter : diameter * (diameter / hullArea);
    }
    case kEllipseRatio: {
      const auto [longer, shorter] = EquivalentEllipse(p);
      return shorter == 0 ? longer : longer / shorter;
    }
    case kRectangleRatio: {
      const auto [longer, shorter] = EquivalentRectangle(p);
      return longer / shorter;
    }
    case kRectangleDiagonal: {
      const auto [longer, shorter] = EquivalentRectangle(p);
      return std::sqrt(longer * longer + shorter * shorter);
    }
  }
  // Reached by values without an enumerator, such as 50. With no default label, compilers can warn
  // about a measure that lacks its case.
  throw kUnknownParticleMeasure;
}

// A row for each report.
Status MeasureAll(const GRImage_struct* image, std::span<const ComplexParticleReport> reports,
                  std::span<const uint32_t> measures, float* results) {
  return StatusOf([&] {
    for (const ComplexParticleReport& report : reports) {
      // `results` needs room for reports times measures. A throw leaves the earlier results
      // written and the current one untouched.
      for (const uint32_t measure : measures) *results++ = float(Measure(image, report, measure));
    }
  });
}

}  // namespace

Status ComputeParticleCoefficient(const GRImage_struct* image, const ComplexParticleReport& report,
                                  uint32_t measure, float& coefficient) {
  return MeasureAll(image, {&report, 1}, {&measure, 1}, &coefficient);
}

Status CalcCoeffImpl(const GRImage_struct* image, const ComplexParticleReport* report,
                     std::span<const ComplexParticleReport> reports, uint32_t measure,
                     std::span<const uint32_t> measures, float* coefficient,
                     TypedArray1D<float>* list, TypedArray2D<float>* table) {
  // Returns before the outputs are emptied, so after these two codes they keep their contents.
  if (image->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  if (!HasPixels(image)) return kSizesDiffer;
  // Counted before the single values are wrapped as lists of one below, which would hide which
  // output is wanted.
  const int listsGiven = !reports.empty() + !measures.empty();
  if (reports.empty() && report) reports = {report, 1};
  if (measures.empty()) measures = {&measure, 1};

  const auto emptyOutputs = [&] {
    if (list) list->Reset();
    if (table) table->Reset();
  };
  const Status status = StatusOf([&] {
    emptyOutputs();
    // Comes before the check for null, so a call that asks for nothing succeeds even without a
    // report.
    if (listsGiven == 0 && !coefficient) return kSuccess;
    if (reports.empty() || (listsGiven == 1 && !list) || (listsGiven == 2 && !table))
      return kNullPointer;
    if (listsGiven == 0) return MeasureAll(image, reports, measures, coefficient);
    if (listsGiven == 1) {
      // One factor is 1 here, so this is the length of the list that was given.
      list->Resize(reports.size() * measures.size());
      return MeasureAll(image, reports, measures, list->data());
    }
    // One row for each report and one column for each measure, the order in which MeasureAll
    // writes.
    table->Resize(reports.size(), measures.size());
    return MeasureAll(image, reports, measures, table->data());
  });
  // Drops results that were partly written. The outcome of emptying is ignored, so the first
  // failure is the one returned.
  if (status != kSuccess) (void)StatusOf(emptyOutputs);
  return status;
}
