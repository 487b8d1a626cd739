// What feature-based learning and matching are told.
#pragma once

#include "geometricmatching/setup/setups.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {

struct KindSwitches {
  bool circles = true, arcs = true, closedCurves = true, legs = true, lines = true;
  bool pairsOfParallelLines = true, parallelLines = true, rectangles = true;

  static constexpr KindSwitches None() { return {0, 0, 0, 0, 0, 0, 0, 0}; }
};

// Only the block is stored with a template. There `option9` is the least size of legs and
// rectangles, `option10` their least aspect ratio, `option11` the least size of circles and arcs
// and `option12` the least length of lines.
struct LearnOptions {
  GPMLearnOptions block = kDefaultOptions<GPMLearnOptions>;
  double minimumSeparation = 5;  // of parallel lines
  KindSwitches kinds{};
};

// By this much a feature's scale and angle may miss the ranges of the options.
inline constexpr double kFeatureScaleTolerance = 0.3;
inline constexpr double kFeatureAngleTolerance = ToRadians(5);

// The setup's `options`, `angleRanges`, `scaleRange` and the rest, and what no setup holds.
struct MatchOptions : GPM_MatchSetupData {
  // Throws the codes for a count below 1 and a score outside 0 to 1000.
  MatchOptions(GPM_MatchSetupData setup, int64_t matchCount, double minScore);

  // Also takes the curve options that the caller has not set.
  void SetLearnOptions(const LearnOptions& learnt);

  uint32_t matchCount;
  float minScore;
  LearnOptions learnOptions{};       // the template's
  bool curveProcessingFlag = false;  // PolylineExtractionOptions::mergeNearStraight
  double parallelLinesAngleTolerance = ToRadians(10);
  double rectangleAngleTolerance = ToRadians(7.5);
  double rectangleSideRatio = 0.8;
  bool rectangleOcclusionFlag = true;
  double circleRatioThreshold = 0.7, rectangleRatioThreshold = 0.5;
};

// Both compare in single precision.
bool AngleAdmittedRadians(const MatchOptions& options, double angle,
                          double tolerance = kFeatureAngleTolerance);
bool ScaleAdmitted(const MatchOptions& options, double scale,
                   double tolerance = kFeatureScaleTolerance);

}  // namespace GeometricMatching
