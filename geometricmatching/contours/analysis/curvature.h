// The curvature of the contour of an image; ovra/contour_analysis.h describes it.
//
// Both replace the image's contour by one with the curvature. The image is locked for writing and
// keeps what it has learnt. Failures are thrown.
#pragma once

#include <tuple>

#include "geometricmatching/contours/contour.h"

namespace GeometricMatching {

// GW_CurvatureClassSegment as the engines see it.
struct CurvatureClassSegment {
  double pixelLength, realWorldLength, pixelCurvature, realWorldCurvature;
  uint32_t label;
  TypedArray1D<PointDouble> points;

  auto Arrays() { return std::tie(points); }
};

std::shared_ptr<const Contour> ComputeContourCurvature(GRImage_struct* image, uint32_t kernelSize);

void ClassifyContourCurvature(GRImage_struct* image, uint32_t kernelSize,
                              std::span<const CurvatureRange> ranges,
                              TypedArray1D<CurvatureClassSegment>& segments);

}  // namespace GeometricMatching
