// Finds straight line segments without a learnt template.
#pragma once

#include <vector>

#include "ovra/curves.h"
#include "platform/services/images/images.h"

struct DetectedLine {
  PointFloat start, end;
  double length;
  double angle;  // degrees
  double score;  // 0 to 1000
};

struct LineLengthLimits {
  double minimum, maximum;  // pixels, from 3 on
};

struct ShapeDetectionOptions {
  bool rotationEnabled = false, scaleEnabled = false, occlusionEnabled = false;
};

// A U8 image; `roi` may be null.
Status DetectLinesCore(const GRImage_struct* image, const LineLengthLimits& limits,
                       const ShapeDetectionOptions& options, const CurveOptions& curveOptions,
                       double minimumScore, const ROI_struct* roi,
                       std::vector<DetectedLine>& lines);
