// What all kinds of geometric features have in common.
#pragma once

#include <variant>

#include "geometricmatching/features/poses.h"
#include "ovra/geometric_features.h"

namespace GeometricMatching {

struct MatchOptions;
struct SizeRanges;
class TargetFeatures;

// Callers of the model information see these numbers.
enum class FeatureKind : int32_t {
  kCorner = 1,
  kLine,
  kCircle,
  kArc,
  kParallelLines,
  kPairOfParallelLines,
  kRectangle,
  kLeg,
  kClosedCurve
};

struct FeatureReport {
  std::variant<std::monostate, CircleReportData, EllipseReportData, ArcReportData,
               RectangleReportData, LegReportData, CornerReportData, ParallelLinesReportData,
               PairOfParallelLinesReportData, LineReportData, ClosedCurveReportData>
      record{};
  std::vector<PointFloat> contour{};

  FeatureReportType_enum Type() const { return FeatureReportType_enum(record.index()); }
};
using FeatureReports = std::vector<FeatureReport>;

using FeatureList = std::vector<const Feature*>;

// Features are values in the lists of a FeatureContainers, and point into its curves.
struct Feature {
  FeatureKind kind;
  double strength = 0;
  PointDouble location{};

  // Mostly a length of outline.
  virtual double Size() const { return strength; }
  // The point that stands for this feature as seen from `other`.
  virtual PointDouble ReferencePoint(const Feature& /*other*/) const { return location; }
  // Whether a search can start from it.
  virtual bool IsDistinctive() const { return true; }
  // The curve that counts for the final score when this feature is used, or null.
  virtual const ModelCurve* ScoredCurve() const { return nullptr; }
  virtual void UpdateSizeRanges(SizeRanges& /*ranges*/) const {}
  virtual FeatureReport Report() const = 0;

  // Of a template's feature; both append.
  virtual void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                               MatchCandidates& candidates) const = 0;
  // Unless overridden, those of its own kind in the region's box.
  virtual void CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions& options,
                                      const MatchRegion& region, FeatureList& found) const;

  // The position of `other`, its target, and the product of the strengths.
  MatchCandidate CandidateWith(const Feature& other) const {
    return {{.position = other.location, .candidateFactor = strength * other.strength}, &other};
  }

 protected:
  explicit Feature(FeatureKind ofKind) : kind(ofKind) {}
  ~Feature() = default;
};

}  // namespace GeometricMatching
