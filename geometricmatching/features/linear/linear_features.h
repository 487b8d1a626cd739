// The features that are made of straight segments.
#pragma once

#include "geometricmatching/features/feature.h"

namespace GeometricMatching {

struct LineSegment {
  PointDouble start, end;
};

// Its location is the middle of `segment`.
struct Line final : Feature {
  Line() : Feature(FeatureKind::kLine) {}

  const PolylineSegmentData* segment = nullptr;
  double angle = 0;  // the segment's, undirected
  // These and the strength, which is -1 until then, change with the fit.
  PointDouble start{}, end{}, center{};
  double fittedAngle = 0, length = 0;

  double Size() const override { return length; }
  PointDouble ReferencePoint(const Feature& other) const override;
  bool IsDistinctive() const override { return false; }
  const ModelCurve* ScoredCurve() const override { return segment->curve; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetModelData& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetModelData& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

struct LinearPair : Feature {
  double angle = 0;  // undirected
  double separation = 0, overlapRatio = 0;
  bool overlaps = false;

  virtual LineSegment FirstLine() const = 0;
  virtual LineSegment SecondLine() const = 0;

  double Size() const override;
  PointDouble ReferencePoint(const Feature& other) const override;
  bool IsDistinctive() const override { return false; }

 protected:
  using Feature::Feature;
  ~LinearPair() = default;
};

struct ParallelLines final : LinearPair {
  ParallelLines() : LinearPair(FeatureKind::kParallelLines) {}

  const PolylineSegmentData *first = nullptr, *second = nullptr;
  bool reversed = false;  // `second` is the twin of the segment that was found
  double shortestLength = 0;

  LineSegment FirstLine() const override { return {*first->start, *first->end}; }
  LineSegment SecondLine() const override { return {*second->start, *second->end}; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetModelData& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetModelData& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

struct PairOfParallelLines final : LinearPair {
  PairOfParallelLines() : LinearPair(FeatureKind::kPairOfParallelLines) {}

  const ParallelLines *first = nullptr, *second = nullptr;  // the narrower one first
  LineSegment firstMidline{}, secondMidline{};

  LineSegment FirstLine() const override { return firstMidline; }
  LineSegment SecondLine() const override { return secondMidline; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetModelData& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetModelData& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

// The end of a bar. Its location lies midway between the crossings.
struct Leg final : Feature {
  Leg() : Feature(FeatureKind::kLeg) {}

  PointDouble farEnd1{}, crossing1{}, crossing2{}, farEnd2{};
  double width = 0, length = 0;
  double angle = 0;  // towards the far ends
  const ParallelLines* parallelLines = nullptr;

  double Size() const override { return 2 * width + length; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetModelData& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetModelData& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

struct Rectangle final : Feature {
  Rectangle() : Feature(FeatureKind::kRectangle) {}

  std::array<PointDouble, 4> corners{};
  double shortSide = 0, longSide = 0;
  double orientation = 0;                             // of a long side
  std::array<const ParallelLines*, 2> sourcePairs{};  // null for a virtual one

  double Size() const override { return 2 * (shortSide + longSide); }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetModelData& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetModelData& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

}  // namespace GeometricMatching
