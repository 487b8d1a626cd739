// The ideal shapes that detection matches, each of the least size that the limits allow.
#pragma once

#include "geometricmatching/detection/shape_detection.h"
#include "geometricmatching/features/feature_extraction.h"

namespace GeometricMatching {

struct ShapeTemplate {
  FeatureContainers features;
  LearnOptions learnOptions;
  const Feature* shape = nullptr;  // one of `features`
};

// The last two throw kInternalError for sizes from which no feature can be made.
ShapeTemplate CreateEllipseTemplate(double semiMajor, double semiMinor);
ShapeTemplate CreateLineTemplate(const LineLengthLimits& limits);
ShapeTemplate CreateRectangleTemplate(const RectangleSizeLimits& limits);

}  // namespace GeometricMatching
