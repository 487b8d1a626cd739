// Which features are extracted: all that are large enough to learn, or those that a template's
// features could be matched with.
#pragma once

#include "geometricmatching/features/closed_curve.h"
#include "geometricmatching/features/linear/linear_options.h"
#include "geometricmatching/features/match_options.h"
#include "geometricmatching/features/polyline.h"

namespace GeometricMatching {

// Of the features that a template uses.
struct SizeRanges {
  SizeRange circleDiameters, arcDiameters, lineLengths, closedCurveLengths;
  RectangleStatistics rectangles;
  LegStatistics legs;
  ParallelLinesStatistics parallelLines;
  PairOfParallelLinesStatistics pairs;
};

// A kind without an entry is not extracted.
struct ExtractionOptionsTable {
  bool learning = false;
  bool corners = true;  // whether they are matched; some are also parts of other features
  PolylineExtractionOptions polylines{};
  std::optional<ExtractionOptionsWithMinFeatureStrength> circles, arcs, closedCurves;
  std::optional<SymmetrySearch> symmetry;
  std::optional<RectangleOptions> rectangles;
  std::optional<LegOptions> legs;
  std::optional<LineOptions> lines;
  std::optional<ParallelLinesOptions> parallelLines;
  std::optional<PairOfParallelLinesOptions> pairs;

  // From now on it also admits what `other` does. Both are tables for matching.
  void Merge(const ExtractionOptionsTable& other);
};

ExtractionOptionsTable LearnExtractionOptions(const LearnOptions& options);
// `options` holds the template's learn options.
ExtractionOptionsTable MatchExtractionOptions(const SizeRanges& ranges,
                                              const MatchOptions& options);

}  // namespace GeometricMatching
