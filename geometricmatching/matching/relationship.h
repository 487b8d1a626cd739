// How one feature of a template lies to another, and whether two of the target's lie the same way.
#pragma once

#include "geometricmatching/features/feature.h"
#include "geometricmatching/matching/hypothesis.h"

namespace GeometricMatching {

struct SortedFeature;

// From `root`, where hypotheses start, to `related`. Both must outlive it.
struct Relationship {
  Relationship(const SortedFeature& root, const Feature& related);

  const SortedFeature* root;
  const Feature* related;
  double span, bearing;  // to its location; to the nearest point of a line or of parallel ones
  // Of two circles or arcs: the box of one lies in the other's.
  bool nested = false, firstInside = false;
  // Of a line, or the middle line of parallel ones. The bearings run clockwise.
  std::pair<double, double> endDistances{}, endBearings{};
  std::array<PolarPoint, 4> sideMiddles{};  // of a rectangle

  // Appends the target's features that lie where the hypothesis expects the related one.
  void CollectCandidates(const MatchHypothesis& hypothesis, const TargetFeatures& target,
                         const MatchOptions& options, FeatureList& found) const;
  // The hypothesis with one more feature, if `pair` agrees with it.
  std::optional<MatchHypothesis> Extend(const MatchHypothesis& hypothesis,
                                        const Feature& rootTarget, const MatchCandidate& pair,
                                        TargetFeatures& target, const MatchOptions& options) const;
  // For a related line: adds how well the target's best line fits, and nudges the pose to it. The
  // hypothesis must have an angle and a scale.
  void Refine(MatchHypothesis& hypothesis, const Feature& rootTarget, TargetFeatures& target,
              const MatchOptions& options) const;
};

}  // namespace GeometricMatching
