/*
 * Turns verified hypotheses into finalists and weeds out those that lean on the same features or
 * cover the same place. Candidates get their corners, round parts are turned to what the image
 * shows, and the list is sorted by score and edge fit. The choice of distinct ones relies on that
 * order, as whoever comes first keeps its features and its place. Later steps use the same
 * helpers, and must set the corners again after they move a pose and before they compare it.
 */
#include "geometricmatching/matching/finalists.h"

#include <unordered_set>

#include "geometricmatching/matching/turn_search.h"
#include "geometricmatching/scoring/match_lists.h"

namespace GeometricMatching {
namespace {

// Lines belong to no match alone. With occlusion, half of the other features may be taken.
bool ClaimFeatures(const HypothesisNode* leaf, bool occlusion,
                   std::unordered_set<const Feature*>& claimed) {
  FeatureList counted;
  for (const HypothesisNode* node = leaf; node; node = node->parent) {
    const FeatureKind kind = node->target->kind;
    if (kind != FeatureKind::kLine && kind != FeatureKind::kParallelLines &&
        kind != FeatureKind::kPairOfParallelLines)
      counted.push_back(node->target);
  }
  const size_t taken = std::ranges::count_if(counted, [&](auto* f) { return claimed.contains(f); });
  // With occlusion, five counted features allow two that are taken and a single one allows none,
  // as the division rounds down. Without it, one taken feature is enough to refuse. A refused
  // hypothesis leaves before it claims anything.
  if (taken > (occlusion ? counted.size() / 2 : 0)) return false;
  claimed.insert(counted.begin(), counted.end());
  return true;
}

void SortByScoreAndEdge(const ImageTemplateModelData& data, const TargetModelData& target,
                        std::vector<Finalist>& finalists) {
  constexpr size_t kWorkOfAPoint = 500;
  if (finalists.size() < 2) return;
  const CoverageScorer scorer(target.EdgeImage(), data.finalScoreData);
  ForEachInParallel(finalists, kWorkOfAPoint * data.curveSignature.size(), [&](Finalist& finalist) {
    finalist.match.edgeFitScore = scorer.EdgeFitScore(finalist.match);
  });
  // The edge fit must have been set for all finalists by now, since the score multiplies by it.
  std::ranges::stable_sort(finalists, std::greater(), ScoreOfWholeEdge);
}

// For each with a circle, finds the turn that the image shows. Those outside the ranges go.
void TurnRoundParts(const MatchState& state, const TargetModelData& target,
                    std::vector<Finalist>& finalists) {
  constexpr size_t kWorkOfATurn = 20'000;
  const RoundPart& part = *state.model.roundPart;
  if (finalists.empty()) return;
  const EdgePointIndex& edges = target.EdgePoints();
  ForEachInParallel(finalists, kWorkOfATurn, [&](Finalist& finalist) {
    const HypothesisNode* circle = part.CircleIn(finalist.leaf);
    // A hypothesis that took in no circle has no middle to turn about and keeps its pose.
    if (!circle) return;
    // Only flagged here, as the other threads still use the list; the erasing follows after the
    // loop.
    finalist.isOutside =
        !TurnAbout(circle->target->location, part.rough, edges, state.options, finalist.match);
    SetCorners(finalist.match, state.model.data->templateSize);
  });
  std::erase_if(finalists, &Finalist::isOutside);
}

}  // namespace

// The template's origin is its middle, so a size of 100 by 40 gives corners at 50 and 20 to either
// side before the pose is applied. The first corner is repeated to close the outline.
void SetCorners(GeometricMatch& match, PointDouble size) {
  const Placement place(match);
  const auto at = [&](double x, double y) { return ToFloat(place({x * size.x, y * size.y})); };
  match.corners = {at(-0.5, -0.5), at(0.5, -0.5), at(0.5, 0.5), at(-0.5, 0.5), at(-0.5, -0.5)};
}

// A score of 0.8 with an edge fit of 0.95 gives 0.722 and beats 0.9 with a fit of 0.85, which
// gives 0.650.
double ScoreOfWholeEdge(const Finalist& finalist) {
  const GeometricMatch& match = finalist.match;
  return double(match.score) * match.edgeFitScore * match.edgeFitScore;
}

// With a fixed scale the measured one may still stray a little, hence the slack; a range given by
// the caller is taken as it is.
bool IsScaleAdmitted(const MatchOptions& options, const GeometricMatch& match) {
  return ScaleAdmitted(options, match.scale, options.ScaleInvariant() ? 0 : kScaleSlack);
}

bool ShareAPlace(const MatchState& state, const Finalist& kept, const Finalist& tested) {
  // The sign of the area depends on the direction in which the corners run, so only its size is
  // used.
  return IsOverlappingMatch(kept.match, tested.match, state.options.options.duplicates,
                            std::abs(SignedPolygonArea(kept.match.corners)));
}

std::vector<Finalist> CandidateMatches(const MatchState& state, const TargetModelData& target,
                                       std::span<const HypothesisSlot> verified) {
  std::vector<Finalist> candidates;
  for (const HypothesisSlot& slot : verified) {
    const MatchHypothesis& h = slot.leaf->hypothesis;
    GeometricMatch match{ToFloat(h.centre), ReportedAngle(-ToDegrees(h.angle)), float(h.scale),
                         float(h.score)};
    SetCorners(match, state.model.data->templateSize);
    candidates.push_back({match, slot.leaf});
  }
  // Before the sort, because a turn changes how well the edge fits.
  if (state.model.roundPart) TurnRoundParts(state, target, candidates);
  SortByScoreAndEdge(*state.model.data, target, candidates);
  return candidates;
}

std::vector<Finalist> DistinctMatches(const MatchState& state, std::vector<Finalist> distinct) {
  std::unordered_set<const Feature*> claimed;
  // Each finalist that stays claims its features for good, so the list must come with the best
  // first.
  std::erase_if(distinct, [&](const Finalist& finalist) {
    return !ClaimFeatures(finalist.leaf, state.options.OcclusionInvariant(), claimed);
  });
  DropRepeats(distinct, [&](const Finalist& kept, const Finalist& tested) {
    return ShareAPlace(state, kept, tested);
  });
  // Lines have put the hypotheses in an order that can be trusted.
  const bool comparedByLines = !state.model.verificationLists[0].salientLines.empty();
  // Twice the number wanted leaves spares for those that refinement drops: for 3 matches, 6 stay.
  const size_t most = size_t{2} * state.options.matchCount;
  if (comparedByLines && state.model.data->HasSeveralDistinctiveFeatures() &&
      distinct.size() > most)
    distinct.resize(most);
  return distinct;
}

}  // namespace GeometricMatching
