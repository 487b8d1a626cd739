// Verified hypotheses on their way to matches.
#pragma once

#include "geometricmatching/matching/search.h"

namespace GeometricMatching {

struct Finalist {
  GeometricMatch match;
  const HypothesisNode* leaf;  // null for a small part that was found by its outline
  double shown = 0;            // the share of the template's edge that the exact pose meets
  bool isOutside = false;      // the part lies in a turn that the angle ranges do not admit
};

void SetCorners(GeometricMatch& match, PointDouble templateSize);

// A plate with a hole and its own half turn may agree in every feature that was matched, but not in
// the whole edge. So that counts twice.
double ScoreOfWholeEdge(const Finalist& finalist);

bool IsScaleAdmitted(const MatchOptions& options, const GeometricMatch& match);

// Whether the two repeat each other. Both have their corners.
bool ShareAPlace(const MatchState& state, const Finalist& kept, const Finalist& tested);

// With their rough poses, the best first.
std::vector<Finalist> CandidateMatches(const MatchState& state, const TargetModelData& target,
                                       std::span<const HypothesisSlot> verified);

// Of those that share features or a place the first stays.
std::vector<Finalist> DistinctMatches(const MatchState& state, std::vector<Finalist> finalists);

// Finds the exact poses of `finalists`, the distinct ones of the candidates, and drops those
// outside the ranges. What hides a part may have made the choice a wrong one; then it chooses anew.
// Without candidates it does not.
void FindExactPoses(const MatchState& state, const TargetModelData& target,
                    std::span<const Finalist> candidates, std::vector<Finalist>& finalists);

}  // namespace GeometricMatching
