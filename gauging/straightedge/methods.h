// The three ways to find straight edges, and what they share. Scores are grey levels here, and
// failures are thrown.
#pragma once

#include <vector>

#include "gauging/edgesearch/segments.h"
#include "gauging/straightedge/straight_edges.h"
#include "platform/services/regions/angles.h"

// A method gives `realAngle` for the plane in which it worked, and leaves `angle` and the
// real-world ends to its caller.
struct FoundLine {
  StraightEdge line;
  std::vector<EdgeInfo> usedEdges;
};
using FoundLines = std::vector<FoundLine>;

// What a method measures of a line, with nothing for its caller's fields.
struct LineMeasures {
  LineFloat segment;
  double realAngle, score, fitError, averageSNR;

  StraightEdge Line() const {
    return {.start = segment.start,
            .end = segment.end,
            .realStart = {},
            .realEnd = {},
            .angle = 0,
            .realAngle = realAngle,
            .score = score,
            .fitError = fitError,
            .averageSNR = averageSNR,
            .conversionOk = 1};
  }
};

// These two work on the lines of a rake that reports all edges.
FoundLines FitLineThroughRakeEdges(const GRImage_struct* image, const ROI_struct* roi,
                                   const StraightEdgeSearch& search,
                                   const TypedArray1D<SearchLineReport>& rake);
FoundLines FindStraightEdgesByVoting(const GRImage_struct* image, const ROI_struct* roi,
                                     const StraightEdgeSearch& search,
                                     const TypedArray1D<SearchLineReport>& rake);
FoundLines FindStraightEdgesByProjection(const GRImage_struct* image, const ROI_struct* roi,
                                         const StraightEdgeSearch& search,
                                         TypedArray1D<SearchLineReport>& searchLines);

// The plane in which edges are straight: the corrected image under a calibration that is not
// linear, otherwise the image itself.
class StraightPlane {
 public:
  explicit StraightPlane(const ImageCalibrationView& view)
      : view_(view), corrected_(ConvertsEachPoint(view)) {}

  PointFloat PointOf(const EdgeInfo& edge) const {
    if (!corrected_) return edge.point;
    return ToFloat(
        UnscalePointByMapping(view_.GetCorrectionMapping(), ToDouble(edge.realWorldPoint)));
  }
  LineFloat FromPixels(const LineFloat& line) const {
    return corrected_ ? PointConverter{view_}.ToCorrected(line) : line;
  }
  LineFloat ToPixels(const LineFloat& line) const {
    return corrected_ ? PointConverter{view_}.FromCorrected(line) : line;
  }

 private:
  const ImageCalibrationView& view_;
  bool corrected_;
};

// Degrees, clockwise on the screen; 90 for an upright segment of either direction.
double SegmentAngle(const LineFloat& segment);

// By how much a line at `lineAngle`, as SegmentAngle gives it, is turned counter-clockwise from the
// perpendicular to the search line: -90 to 90.
double RelativeEdgeAngle(double lineAngle, const SearchLine& searchLine, uint32_t direction);

// Up to 0 dB, spares nearly all edges the logarithm.
inline bool ReachesSignalToNoise(const EdgeInfo& edge, double decibels) {
  return (decibels <= 0 && edge.strength > edge.noise + kLeastNoise) ||
         EdgeSignalToNoise(edge) >= decibels;
}

inline bool IsInScoreWindow(double score, const StraightEdgeOptions& options) {
  return score >= options.minScore && score <= options.maxScore;
}

// The steps that fit into the range on one side of the orientation. Beyond half a turn there is
// nothing new.
inline int AngleStepsToEachSide(const StraightEdgeOptions& options, double step) {
  return Saturate<int>(std::min(options.angleRange, 180.0) / step);
}
