// The measures that are derived from a particle's report.
#pragma once

#include <span>

#include "particles/reports/particle_info.h"

// In pixels, unless the name says calibrated. The perimeters, what follows from them and the
// diameter of the circle are calibrated too.
enum class ParticleMeasure : uint32_t {
  kArea = 0,
  kCalibratedArea,
  kHoleCount,
  kCalibratedHoleArea,
  kCalibratedTotalArea,
  kCalibratedImageArea,
  kPercentOfImageArea,
  kPercentOfTotalArea,
  kCentreOfMassX,
  kCentreOfMassY,
  kLeft = 10,
  kTop,
  kRight,
  kBottom,
  kCalibratedWidth,
  kCalibratedHeight,
  kLongestSegmentLength,
  kLongestSegmentX,
  kLongestSegmentY,
  kPerimeter,
  kHolePerimeter = 20,
  kSumX,
  kSumY,
  kSumXX,
  kSumYY,
  kSumXY,
  kVerticalSegmentCount,
  kHorizontalSegmentCount,
  kMomentXX,
  kMomentYY,
  kMomentXY = 30,
  kMeanHorizontalSegment,
  kMeanVerticalSegment,
  kMaxDiameter,
  kHullAreaByDiameter,
  kOrientation,  // degrees counter-clockwise on the screen; level is 180, or by rounding near 0
  kEllipseBreadth,
  kEllipseMajorAxis,
  kEllipseMinorAxis,
  kEllipseRatio,
  kRectangleLongSide = 40,
  kRectangleShortSide,
  kRectangleRatio,
  kElongation,
  kBoxFillRatio,
  kCircularityFactor,
  kMomentCircularity,
  kHydraulicRadius,
  kCircleDiameter,
  kRectangleDiagonal,
};

// `image` is the U8 image of the particle. Fails with kUnknownParticleMeasure. A report without
// area may give infinities or NaN.
Status ComputeParticleCoefficient(const GRImage_struct* image, const ComplexParticleReport& report,
                                  uint32_t measure, float& coefficient);

// `reports` and `measures` replace `report` and `measure` unless they are empty. With neither list
// the result is `coefficient`, with one `list`, with both `table`. Unused outputs may be null.
Status CalcCoeffImpl(const GRImage_struct* image, const ComplexParticleReport* report,
                     std::span<const ComplexParticleReport> reports, uint32_t measure,
                     std::span<const uint32_t> measures, float* coefficient,
                     TypedArray1D<float>* list, TypedArray2D<float>* table);
