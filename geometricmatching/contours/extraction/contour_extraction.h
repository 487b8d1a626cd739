// One contour within a region of a U8 image; ovra/contours.h describes it. Failures are thrown.
#pragma once

#include "geometricmatching/contours/contour.h"
#include "geometricmatching/contours/extraction/collector.h"

namespace GeometricMatching {

inline constexpr CurveParameters kDefaultCurveParameters{.mode = OVRA_CURVES_EDGE,
                                                         .edgeThreshold = 75,
                                                         .filterSize = OVRA_CURVE_FILTER_NORMAL,
                                                         .minimumLength = 25,
                                                         .searchStep = 15,
                                                         .maximumEndGap = 10,
                                                         .subpixel = 1};

CurveOptions CurveOptionsOf(const CurveParameters& parameters);

// Shows the curves on the way, and switches steps.
struct DetailGatherer {
  TypedArray1D<CurveDetail>* details = nullptr;
  bool afterConnecting = false;
  bool removeOverlaps = true;
  std::optional<std::span<const PointDouble>> selectionPoints = {};
};

// In the coordinates of the image, without its region; attached to nothing.
Contour TraceContour(const GRImage_struct* image, const ROI_struct* roi,
                     const ContourSearch& search, const DetailGatherer& gatherer = {});

// Moves the region's box to the top left corner, where it lies in the destination. Needs no memory.
void MoveToCorner(ROI_struct* roi);

struct ExtractedContour {
  std::shared_ptr<const Contour> contour;
  std::vector<PointDouble> sourcePoints;
};

// Attaches the contour to `source` or, if given, to `destination`, which then gets the box of the
// region. Callers lock both images for writing.
ExtractedContour ExtractContourImpl(GRImage_struct* source, GRImage_struct* destination,
                                    const ROI_struct* roi, const ContourSearch& search,
                                    const DetailGatherer& gatherer = {});

}  // namespace GeometricMatching
