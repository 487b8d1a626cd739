// How far a contour lies from a master or from its fit; ovra/contour_analysis.h describes it.
// Failures are thrown.
#pragma once

#include <tuple>

#include "geometricmatching/contours/contour.h"

namespace GeometricMatching {

struct ContourDistances {
  std::vector<LineSegment> pixel;
  std::vector<LineSegment> realWorld;  // empty, or the same points
};

// Without a template image, or with the target itself if that has a fit, against the fit.
ContourDistances ComputeContourDistances(const GRImage_struct* target,
                                         const GRImage_struct* templateImage,
                                         std::span<const uint8_t> matchSetup,
                                         uint32_t smoothingKernel);

// Adds the records in real-world units to those in pixels, or the other way. `contour` has
// real-world points and hangs on `image`, whose calibration is used.
ContourDistances FromPixelDistances(std::vector<LineSegment> pixel, const Contour& contour,
                                    const GRImage_struct* image);
ContourDistances FromRealWorldDistances(std::vector<LineSegment> realWorld, const Contour& contour,
                                        const GRImage_struct* image);

// GW_DistanceClassSegment as the engines see it.
struct DistanceClassSegment {
  double pixelLength, realWorldLength, maxPixelDistance, maxRealWorldDistance;
  uint32_t label;
  TypedArray1D<PointDouble> templatePoints, targetPoints;

  auto Arrays() { return std::tie(templatePoints, targetPoints); }
};

// The ranges have passed CheckRanges.
void ClassifyContourDistances(const ContourDistances& distances,
                              std::span<const DistanceRange> ranges,
                              TypedArray1D<DistanceClassSegment>& segments);

}  // namespace GeometricMatching
