// The best hypotheses are held against the template's lines and against each other.
#include <set>

#include "geometricmatching/matching/search.h"

namespace GeometricMatching {
namespace {

// How many hypotheses are looked at closely. Those of a template that may be hidden, or has no more
// than one distinctive feature, come in an order that says less, so it takes more of them.
size_t VerificationBudget(const MatchState& state, size_t open, size_t complete) {
  constexpr size_t kForManyComplete = 100;
  const MatchOptions& options = state.options;
  // A part that looks much the same in several turns, as a hexagon does, takes up one for each.
  const size_t count = options.matchCount;
  size_t budget = options.OcclusionInvariant() ? 10 * count : 6 * count + 4;
  if (state.model.data->HasSeveralDistinctiveFeatures()) {
    if (options.OcclusionInvariant()) budget *= 2;
  } else {
    budget *= options.ScaleInvariant() ? 6 : 3;
    if (complete > budget) budget = std::min(complete, kForManyComplete);
  }
  return std::min(budget, open + complete);
}

// Of a part that looks the same in every turn: one that the options admit, and 0 if they do.
double TurnOfDisc(const MatchOptions& options) {
  if (AngleAdmittedRadians(options, 0, /*tolerance=*/0)) return 0;
  const auto [low, high] = options.angleRanges[0];
  return SignedRadians(ToRadians((low + high) / 2));
}

// From the last pair of ellipses, which tell it but for half a turn; without one it is a disc.
double TurnOfEllipses(const MatchState& state, const HypothesisNode* leaf) {
  const auto ellipse = [](const Feature& feature) {
    const auto* circle =
        feature.kind == FeatureKind::kCircle ? static_cast<const Circle*>(&feature) : nullptr;
    return circle && circle->isEllipse ? circle : nullptr;
  };
  for (const HypothesisNode* node = leaf; node; node = node->parent) {
    const Circle *learnt = ellipse(state.model.FeatureAt(node->feature)),
                 *found = ellipse(*node->target);
    if (!learnt || !found) continue;
    const double turn = SignedRadians(found->angle - learnt->angle);
    return AngleAdmittedRadians(state.options, turn) ? turn
                                                     : SignedRadians(turn + std::numbers::pi);
  }
  return TurnOfDisc(state.options);
}

// By the largest outline in the chain, or 0. The corners of a round part may lie anywhere on it.
double ScaleOfRoundPart(const MatchState& state, const HypothesisNode* leaf) {
  constexpr double kClosedCurve = 0.45;  // what hides a part changes it more than a circle
  const auto radius = [](const Feature& feature) {
    return feature.kind == FeatureKind::kClosedCurve
               ? kClosedCurve * static_cast<const ClosedCurveFeature&>(feature).size
               : RadiusOfCircle(feature);
  };
  double largest = 0, scale = 0;
  for (const HypothesisNode* node = leaf; node; node = node->parent) {
    const double learnt = radius(state.model.FeatureAt(node->feature));
    const double found = radius(*node->target);
    if (learnt > largest && found > 0) largest = learnt, scale = found / learnt;
  }
  return scale;
}

// What features near the root have left unknown. Those on the root itself, as in a ring, have no
// direction or distance but that of the noise.
void CompletePose(const MatchState& state, const HypothesisSlot& slot) {
  constexpr double kLeastSpan = 2;
  MatchHypothesis& pose = slot.leaf->hypothesis;
  const Relationship& relationship = state.Between(*slot.root, slot.leaf->feature);
  const Feature& root = *slot.root->target;
  const PointDouble offset = slot.leaf->target->ReferencePoint(root) - root.location;
  const bool apart = relationship.span >= kLeastSpan;
  if (!pose.HasAngle())
    pose.angle = apart ? SignedRadians(FeatureAngle(offset) - relationship.bearing)
                       : TurnOfEllipses(state, slot.leaf);
  if (!pose.HasScale()) pose.scale = apart ? PointLength(offset) / relationship.span : 1;
  pose.PlaceCorners(relationship.root->cornerVectors);
}

// The scale of a round part is rough, by up to 7 percent at a keyed hole. Where parts keep theirs,
// that of the options is nearer.
void KeepWithinScales(const MatchState& state, const HypothesisSlot& slot) {
  MatchHypothesis& pose = slot.leaf->hypothesis;
  const auto [least, most] = state.options.scaleRange;
  pose.scale = std::clamp(pose.scale, double(least), double(most));
  pose.PlaceCorners(state.model.data->sortedFeatures[slot.root->feature].cornerVectors);
}

// Turns the sums of the hypothesis into a score of up to 1000.
void VerifyMatch(const MatchState& state, TargetFeatures& target, const HypothesisSlot& slot) {
  MatchHypothesis& h = slot.leaf->hypothesis;
  const double baseScore = h.score / state.RequiredFeatureCount();
  const auto& lines = state.model.verificationLists[slot.root->feature].salientLines;
  if (lines.empty()) {
    h.score = baseScore * 1000;
    return;
  }
  int farLines = 0;
  for (const size_t line : lines) {
    const Relationship& relationship = state.Between(*slot.root, line);
    relationship.Refine(h, *slot.root->target, target, state.options);
    farLines += MatchHypothesis::IsFar(relationship.span);
  }
  const double covered = h.projectedLength > 0 ? h.coveredLength / h.projectedLength : 0;
  const double lineScore = farLines ? (h.lineScoreSum / farLines + covered) / 2 : covered;
  h.score = (lineScore * 0.8 + baseScore * 0.2) * 1000;
}

using CirclePairs = std::set<std::pair<size_t, const Feature*>>;

// A hypothesis that repeats another costs nothing of the budget. A round part's turn is found
// later, so one is enough for each of its circles and a partner of that, which then are in
// `verified`.
void VerifyList(const MatchState& state, TargetFeatures& target, HypothesisHeap& list,
                size_t& budget, CirclePairs& verified, HypothesisHeap& final) {
  constexpr double kUnrefinedScaleSlack = 0.1;
  const std::vector<HypothesisSlot> slots = list.TakeBestFirst();
  for (auto next = slots.begin(); budget > 0 && next != slots.end();) {
    HypothesisHeap batch(slots.size());
    for (; budget > 0 && next != slots.end(); ++next) {
      CompletePose(state, *next);
      MatchHypothesis& pose = next->leaf->hypothesis;
      const auto& roundPart = state.model.roundPart;
      const HypothesisNode* circle = roundPart ? roundPart->CircleIn(next->leaf) : nullptr;
      if (const double scale = circle ? ScaleOfRoundPart(state, next->leaf) : 0) pose.scale = scale;
      if (circle ? verified.contains({circle->feature, circle->target})
                 : !AngleAdmittedRadians(state.options, pose.angle))
        continue;
      if (!ScaleAdmitted(state.options, pose.scale, kUnrefinedScaleSlack) || !(pose.scale > 0))
        continue;
      if (circle) KeepWithinScales(state, *next);
      VerifyMatch(state, target, *next);
      if (!std::isfinite(pose.score)) continue;
      batch.Push(*next), --budget;
      if (circle) verified.insert({circle->feature, circle->target});
    }
    for (const HypothesisSlot& slot : batch.TakeBestFirst()) {
      const auto twin = std::ranges::find_if(final.slots(), [&](const HypothesisSlot& other) {
        return !other.removed && OutlinesCoincide(slot.leaf->hypothesis, other.leaf->hypothesis,
                                                  state.model.data->templateSize);
      });
      if (twin != final.slots().end()) {
        ++budget;
        if (slot.Score() <= twin->Score()) continue;
        twin->removed = true;
      }
      final.Push(slot);
    }
  }
}

}  // namespace

std::vector<HypothesisSlot> VerifyHypotheses(const MatchState& state, TargetFeatures& target,
                                             Hypotheses& hypotheses) {
  size_t budget =
      VerificationBudget(state, hypotheses.open.slots().size(), hypotheses.complete.slots().size());
  HypothesisHeap final(budget);
  CirclePairs verified;
  VerifyList(state, target, hypotheses.complete, budget, verified, final);
  VerifyList(state, target, hypotheses.open, budget, verified, final);
  return final.TakeBestFirst();
}

}  // namespace GeometricMatching
