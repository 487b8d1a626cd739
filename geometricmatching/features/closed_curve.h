// A whole closed curve, matched by its shape. Its location is the centroid.
#pragma once

#include "geometricmatching/features/feature.h"
#include "geometricmatching/features/normalized_curve.h"

namespace GeometricMatching {

struct ClosedCurveFeature final : Feature {
  static constexpr size_t kSampleCount = 50;

  explicit ClosedCurveFeature(const ModelCurve& closed);

  NormalizedCurve curve;  // of kSampleCount points
  const ModelCurve* source;
  double length;  // PolylineLength
  double size;    // the root mean square of the outline's distance from the centroid
  int32_t symmetryOrder = 1;

  const ModelCurve* ScoredCurve() const override { return source; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
};

struct SymmetrySearch {
  int32_t correlationThreshold;  // of the squared correlation, in thousandths
  int32_t sampleCount, minOrder, maxOrder;
};
// In how many turns the curve looks the same.
int32_t SymmetryOrder(const ModelCurve& curve, const SymmetrySearch& search);

}  // namespace GeometricMatching
