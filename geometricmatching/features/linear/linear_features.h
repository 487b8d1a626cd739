// The features that are made of straight segments.
#pragma once

#include "geometricmatching/features/feature.h"
#include "geometricmatching/features/linear/segment_geometry.h"

namespace GeometricMatching {

// Its location is the middle of `segment`.
struct Line final : Feature {
  explicit Line(const PolylineSegmentData& of);

  const PolylineSegmentData* segment;
  double angle;  // the segment's, undirected
  // The segment's, until these and the strength change with RefineLineByFit.
  PointDouble start{}, end{}, centre{};
  double fittedAngle, length = 0;

  bool IsRefined() const { return strength >= 0; }
  // How long one of the target's lines must be at least to match it.
  double ShortestPartner(const MatchOptions& options) const;

  // Whether the options admit the turn to one of the target's lines, in either direction.
  bool AdmitsTurn(const Line& other, const MatchOptions& options) const;

  double Size() const override { return length; }
  PointDouble ReferencePoint(const Feature& other) const override;
  bool IsDistinctive() const override { return false; }
  const ModelCurve* ScoredCurve() const override { return segment->curve; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

// Fits the line to its curve points, unless it is refined. Learning does so at once, a search only
// for the lines that it scores (TargetFeatures::RefineLine).
void RefineLineByFit(Line& line);

// Where a pose puts a template's line. It turns about `reference`; `fallbackAngle` stands in when
// it has no angle.
struct ExpectedLine {
  ExpectedLine(const Line& learnt, const MatchResult& pose, PointDouble reference,
               double fallbackAngle);

  double angle, scale;
  LineSegment ends{};  // unless the scale is unset
};

struct LineCorrespondence {
  double score = 0, coverage = 0, agreement = 0, projectedLength = 0;
};
// How well `target` lies there. The two feet are those of the perpendiculars on the lines, as seen
// from the feature that they are related to. A score that cannot exceed `toBeat` is not worked out.
LineCorrespondence ScoreLineCorrespondence(const ExpectedLine& expected, PolarPoint learntFoot,
                                           const Line& target, PolarPoint targetFoot,
                                           bool ignoreAngle, double toBeat = -1);

struct LinearPair : Feature {
  double angle = 0;  // undirected
  double separation = 0, overlapRatio = 0;
  bool overlaps = false;

  virtual LineSegment FirstLine() const = 0;
  virtual LineSegment SecondLine() const = 0;
  LineSegment Midline() const { return MidlineOf(FirstLine(), SecondLine()); }

  double Size() const override;
  PointDouble ReferencePoint(const Feature& other) const override;
  bool IsDistinctive() const override { return false; }
  void CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;

 protected:
  using Feature::Feature;
  ~LinearPair() = default;
};

struct ParallelLines final : LinearPair {
  ParallelLines() : LinearPair(FeatureKind::kParallelLines) {}

  const PolylineSegmentData *first = nullptr, *second = nullptr;
  bool reversed = false;  // `second` is the twin of the segment that was found
  double shortestLength = 0;

  LineSegment FirstLine() const override { return EndsOf(*first); }
  LineSegment SecondLine() const override { return EndsOf(*second); }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
};

struct PairOfParallelLines final : LinearPair {
  PairOfParallelLines() : LinearPair(FeatureKind::kPairOfParallelLines) {}

  const ParallelLines *first = nullptr, *second = nullptr;  // the narrower one first
  LineSegment firstMidline{}, secondMidline{};

  LineSegment FirstLine() const override { return firstMidline; }
  LineSegment SecondLine() const override { return secondMidline; }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
};

// Travels with the pose of a PairOfParallelLines: the poses of its two members alone.
struct AdditionalResults {
  MatchCandidate first, second;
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
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
};

struct Rectangle final : Feature {
  Rectangle() : Feature(FeatureKind::kRectangle) {}

  Quadrilateral corners{};  // clockwise on the screen, from the right of the centre on
  double shortSide = 0, longSide = 0;
  double orientation = 0;                             // of a long side
  std::array<const ParallelLines*, 2> sourcePairs{};  // null for a virtual one

  bool IsVirtual() const { return !sourcePairs[0]; }
  // Side 0 runs from corner 1 to corner 2.
  LineSegment Side(int k) const { return {corners[(k + 1) % 4], corners[(k + 2) % 4]}; }
  Quadrilateral EdgeMidpoints() const {
    return {Side(0).Middle(), Side(1).Middle(), Side(2).Middle(), Side(3).Middle()};
  }

  double Size() const override { return 2 * (shortSide + longSide); }
  void UpdateSizeRanges(SizeRanges& ranges) const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
  void CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions& options,
                              const MatchRegion& region, FeatureList& found) const override;
};

}  // namespace GeometricMatching
