// Finds shapes without a learnt template; ovra/shape_detection.h describes limits and results.
#pragma once

#include <span>
#include <vector>

#include "ovra/contour_templates.h"
#include "ovra/shape_detection.h"
#include "platform/services/images/images.h"

using DetectedCircle = DetectedCircleShape_struct;
using DetectedEllipse = DetectedEllipse_struct;
using DetectedLine = DetectedLine_struct;
using DetectedRectangle = DetectedRectangle_struct;

using CircleSizeLimits = CircleSizeRange_struct;
using EllipseSizeLimits = EllipseSizeRange_struct;
using LineLengthLimits = LineLengthRange_struct;
using RectangleSizeLimits = RectangleSizeRange_struct;

struct ShapeDetectionOptions {
  bool rotationEnabled = false, scaleEnabled = false, occlusionEnabled = false;
  // Held by value, so copying the options copies the list of entries too.
  std::vector<MatchRangeEntry> ranges = {};
};

// Bundles what the four detectors share, so that each takes just its own size limits and result
// list besides. The image and the region are borrowed by pointer and must stay alive until the
// detector returns. `image` and `minimumScore` have no initialiser, so a caller has to set both.
struct ShapeSearch {
  const GRImage_struct* image;
  ShapeDetectionOptions options;
  CurveOptions curveOptions;
  double minimumScore;
  const ROI_struct* roi = nullptr;
};

// The shapes come back through the last parameter; the return value carries the Status alone, as
// in the three detectors below.
Status DetectCirclesImpl(const ShapeSearch& search, const CircleSizeLimits& limits,
                         std::vector<DetectedCircle>& circles);
Status DetectEllipsesImpl(const ShapeSearch& search, const EllipseSizeLimits& limits,
                          std::vector<DetectedEllipse>& ellipses);
Status DetectLinesCore(const ShapeSearch& search, const LineLengthLimits& limits,
                       std::vector<DetectedLine>& lines);
Status DetectRectanglesImpl(const ShapeSearch& search, const RectangleSizeLimits& limits,
                            std::vector<DetectedRectangle>& rectangles);
