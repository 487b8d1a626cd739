// The features of a searched image, and the ways in which a template's features look for them.
#pragma once

#include <unordered_map>

#include "geometricmatching/features/angle_index.h"
#include "geometricmatching/features/feature_extraction.h"
#include "geometricmatching/scoring/position_index.h"

namespace GeometricMatching {

// It serves one call. The first search for a kind makes an index; from then on several threads may
// search for that kind, as long as none refines a line.
class TargetFeatures {
 public:
  explicit TargetFeatures(TemplateSize size) : imageSize(size) {}

  FeatureContainers features;
  TemplateSize imageSize;  // of the image in whose pixels they count

  // Appends the features of that kind whose location lies in the box.
  void CollectInBox(FeatureKind kind, const SearchBox& box, FeatureList& found) const;
  // Appends the lines within 11 degrees, or the parallel lines or their pairs within 22, of `angle`
  // turned as the region is; all of them if it has no angle.
  void CollectByProjectedAngle(FeatureKind kind, const MatchRegion& region, double angle,
                               FeatureList& found) const;

  // Fits one of the lines to its curve points. That is done for those that a search scores: few of
  // them, and a fit is slow.
  void RefineLine(const Line& line);
  // Undoes it before the next template is searched for. The length of a line decides what it is
  // paired with, and changes with the fit: matches would depend on the templates before.
  void UndoLineFits();

 private:
  struct LocatedFeature {
    PointDouble at;
    const Feature* feature;
  };
  template <class Index>
  using IndexPerKind = std::array<std::optional<Index>, size_t(FeatureKind::kClosedCurve) + 1>;

  mutable IndexPerKind<PositionIndex<LocatedFeature>> byPosition_;
  mutable IndexPerKind<AngleIndex<Feature>> byAngle_;
  std::unordered_map<size_t, Line> lineFits_;  // by place; each is made once for all templates
};

}  // namespace GeometricMatching
