// Circles, ellipses and arcs of circles. Their location is the centre.
#pragma once

#include "geometricmatching/features/feature.h"

namespace GeometricMatching {

struct Circle final : Feature {
  Circle(PointDouble centre, double major, double minor, double ofStrength);

  double semiMajor, semiMinor;
  double meanDiameter;
  double angle = 0;  // of the major axis
  bool isEllipse = false;
  const ModelCurve* source = nullptr;

  double Size() const override { return std::numbers::pi * meanDiameter; }
  const ModelCurve* ScoredCurve() const override { return source; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

// An arc of a circle: a curve of constant curvature.
struct ConstCurve final : Feature {
  ConstCurve() : Feature(FeatureKind::kArc) {}

  double arcLength = 0, radius = 0;
  double startAngle = 0, endAngle = 0;  // the start in [0, 2 pi), the end up to a turn after it
  double coverage = 0;                  // of the full circle, 0 to 1
  const ModelCurve* source = nullptr;

  double MiddleAngle() const { return (startAngle + endAngle) / 2; }

  double Size() const override { return arcLength; }
  bool IsDistinctive() const override { return coverage > 0.1; }
  const ModelCurve* ScoredCurve() const override { return IsDistinctive() ? source : nullptr; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

}  // namespace GeometricMatching
