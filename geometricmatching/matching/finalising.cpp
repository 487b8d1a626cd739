// From verified hypotheses to matches: the exact pose, the scores, and the choice.
#include <unordered_set>

#include "geometricmatching/matching/search.h"
#include "geometricmatching/matching/turn_search.h"
#include "geometricmatching/scoring/match_lists.h"
#include "geometricmatching/scoring/pose_refinement.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

constexpr int kIterationsWithoutSubpixel = 3;

struct Finalist {
  GeometricMatch match;
  const HypothesisNode* leaf;
  double shown = 0;  // the share of the template's edge that the exact pose meets
  bool isOutside = false;
};

void SetCorners(GeometricMatch& match, PointDouble size) {
  const Placement place(match);
  const auto at = [&](double x, double y) { return ToFloat(place({x * size.x, y * size.y})); };
  match.corners = {at(-0.5, -0.5), at(0.5, -0.5), at(0.5, 0.5), at(-0.5, 0.5), at(-0.5, -0.5)};
}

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
  if (taken > (occlusion ? counted.size() / 2 : 0)) return false;
  claimed.insert(counted.begin(), counted.end());
  return true;
}

// A plate with a hole and its own half turn may agree in every feature that was matched, but not in
// the whole edge. So that counts twice.
double ScoreOfWholeEdge(const Finalist& finalist) {
  const GeometricMatch& match = finalist.match;
  return double(match.score) * match.edgeFitScore * match.edgeFitScore;
}

void SortByScoreAndEdge(const ImageTemplateModelData& data, const TargetModelData& target,
                        std::vector<Finalist>& finalists) {
  constexpr size_t kWorkOfAPoint = 500;
  if (finalists.size() < 2) return;
  const CoverageScorer scorer(target.EdgeImage(), data.finalScoreData);
  ForEachInParallel(finalists, kWorkOfAPoint * data.curveSignature.size(), [&](Finalist& finalist) {
    GeometricMatch seen = finalist.match;
    scorer.Score(seen);
    finalist.match.edgeFitScore = seen.edgeFitScore;
  });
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
    if (!circle) return;
    finalist.isOutside = !TurnAbout(circle->target->location, part.rough.middle, part.rough.points,
                                    edges, state.options, finalist.match);
    SetCorners(finalist.match, state.model.data->templateSize);
  });
  std::erase_if(finalists, &Finalist::isOutside);
}

// With their rough poses, the best first.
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
  if (state.model.roundPart) TurnRoundParts(state, target, candidates);
  SortByScoreAndEdge(*state.model.data, target, candidates);
  return candidates;
}

bool ShareAPlace(const MatchState& state, const Finalist& kept, const Finalist& tested) {
  return IsOverlappingMatch(kept.match, tested.match, state.options.options.duplicates,
                            std::abs(SignedPolygonArea(kept.match.corners)));
}

// Of those that share features or a place the first stays.
std::vector<Finalist> DistinctMatches(const MatchState& state, std::vector<Finalist> distinct) {
  std::unordered_set<const Feature*> claimed;
  std::erase_if(distinct, [&](const Finalist& finalist) {
    return !ClaimFeatures(finalist.leaf, state.options.OcclusionInvariant(), claimed);
  });
  DropRepeats(distinct, [&](const Finalist& kept, const Finalist& tested) {
    return ShareAPlace(state, kept, tested);
  });
  // Lines have put the hypotheses in an order that can be trusted.
  const bool comparedByLines = !state.model.verificationLists[0].salientLines.empty();
  const size_t most = size_t{2} * state.options.matchCount;
  if (comparedByLines && state.model.data->HasSeveralDistinctiveFeatures() &&
      distinct.size() > most)
    distinct.resize(most);
  return distinct;
}

bool IsScaleAdmitted(const MatchOptions& options, const GeometricMatch& match) {
  return ScaleAdmitted(options, match.scale, options.ScaleInvariant() ? 0 : kScaleSlack);
}

// Finds the exact poses.
class Refinement {
 public:
  Refinement(const MatchState& state, const TargetModelData& target)
      : state_(state), edge_(state.model.edge), edges_(target.EdgePoints()) {}

  // `finalists` are the distinct ones of the candidates. Without candidates they are all there is.
  void Run(std::span<const Finalist> candidates, std::vector<Finalist>& finalists) const {
    RefineAll(finalists);
    if (HasEnough(finalists)) return;
    if (state_.options.OcclusionInvariant() && !candidates.empty()) {
      ChooseAgain(candidates, finalists);
      if (HasEnough(finalists)) return;
    }
    // The circle may also be a mark on a gear, which turns about its own middle.
    constexpr double kSameMiddle = 3;  // pixels
    const auto& round = state_.model.roundPart;
    const bool isWholeRound =
        round && PointLength(round->exact.middle - edge_.middle) <= kSameMiddle;
    ForEachInParallel(finalists, Work(), [&](Finalist& finalist) {
      if (finalist.shown < kLeastShown || IsComplete(finalist)) return;
      if (isWholeRound) {
        SeekBetterTurns(round->exact.middle, round->exact.points, finalist);
      } else {
        SeekBetterTurns(edge_.middle, edge_.fromMiddle, finalist);
      }
    });
  }

 private:
  static constexpr double kLeastShown = 0.3;  // of a part that is there at all

  bool IsInside(const Finalist& finalist) const {
    return IsTurnAdmitted(state_.options, -ToRadians(finalist.match.angle));
  }
  // Whether it shows nearly the whole edge at an angle that may be reported.
  bool IsComplete(const Finalist& finalist) const {
    return finalist.shown >= 0.98 && IsInside(finalist);
  }

  bool HasEnough(std::span<const Finalist> finalists) const {
    const auto isComplete = [&](const Finalist& f) { return IsComplete(f); };
    return std::ranges::count_if(finalists, isComplete) >= ptrdiff_t(state_.options.matchCount);
  }

  size_t Work() const {
    constexpr size_t kWorkOfAPoint = 10'000;
    return kWorkOfAPoint * edge_.points.size();
  }

  // Those outside the ranges go, before they take the place of others.
  void RefineAll(std::vector<Finalist>& finalists) const {
    ForEachInParallel(finalists, Work(), [&](Finalist& f) {
      f.shown = Refine(f.match);
      if (state_.model.smallPart) TurnSmallPart(*state_.model.smallPart, f);
    });
    std::erase_if(finalists, &Finalist::isOutside);
  }

  // What hides a part may pass for its own edge. A smaller pose, or one beside the right one, then
  // looks better until all are exact.
  void ChooseAgain(std::span<const Finalist> candidates, std::vector<Finalist>& finalists) const {
    const auto [least, most] = state_.options.scaleRange;
    std::erase_if(finalists, [&](const Finalist& f) { return !IsComplete(f); });
    std::vector<Finalist> others;
    for (Finalist other : candidates) {
      const auto takesItsPlace = [&](const Finalist& f) { return ShareAPlace(state_, f, other); };
      if (std::ranges::any_of(finalists, takesItsPlace)) continue;
      other.match.scale = std::clamp(other.match.scale, least, most);
      others.push_back(other);
    }
    RefineAll(others);
    for (Finalist& other : others) {
      if (other.shown < kLeastShown || !IsScaleAdmitted(state_.options, other.match)) continue;
      SetCorners(other.match, state_.model.data->templateSize);
      finalists.push_back(other);
    }
    std::ranges::stable_sort(finalists, std::greater(),
                             [](const Finalist& f) { return f.shown * ScoreOfWholeEdge(f); });
    finalists = DistinctMatches(state_, std::move(finalists));
  }

  double Refine(GeometricMatch& match) const {
    const GPMMatchOptions& options = state_.options.options;
    return RefinePose(
        edges_, edge_.points, edge_.across, PartnerRule::kNearest,
        state_.options.subpixel ? options.refinementIterations : kIterationsWithoutSubpixel,
        options.refinementConvergence, match);
  }

  // All turns of a small hexagon meet the edge within the reach of the refinement, and a small hole
  // is no feature. So the turn that fits most closely is sought.
  void TurnSmallPart(const SmallPart& part, Finalist& finalist) const {
    constexpr double kGoodFit = 0.96, kLeastGain = 0.01;
    const double fit = part.FitOf(finalist.match, edges_);
    if (fit >= kGoodFit) return;
    GeometricMatch turned = finalist.match;
    finalist.isOutside = !TurnAbout(Placement(turned)(part.middle), part.middle, part.points,
                                    edges_, state_.options, turned);
    if (finalist.isOutside || part.FitOf(turned, edges_) < fit + kLeastGain) return;
    finalist.match = turned, finalist.shown = Refine(finalist.match);
  }

  // A gear that lacks a tooth, or a plate with a keyway, agrees with its own turns in most features
  // and most of its edge. What hides a disc moves its circle, and may look like its notch from
  // there. One turn may lead to a better place, and so to the next.
  void SeekBetterTurns(PointDouble middle, std::span<const PolarPoint> points,
                       Finalist& finalist) const {
    constexpr int kMostTurns = 3;
    for (int i = 0; i < kMostTurns && !IsComplete(finalist); ++i) {
      GeometricMatch turned = finalist.match;
      finalist.isOutside =
          !TurnAbout(Placement(turned)(middle), middle, points, edges_, state_.options, turned);
      if (finalist.isOutside) return;
      const double shown = Refine(turned);
      const double before = IsInside(finalist) ? finalist.shown : 0;
      if (shown < before) return;
      finalist.match = turned, finalist.shown = shown;
      if (shown == before) return;
    }
  }

  const MatchState& state_;
  const TemplateEdge& edge_;
  const EdgePointIndex& edges_;
};

void RefineAndScore(const MatchState& state, const TargetModelData& target,
                    std::span<const Finalist> candidates, std::vector<Finalist>& finalists) {
  constexpr size_t kWorkOfAPoint = 1'000;
  if (finalists.empty()) return;
  if (!state.options.options.refinementDisabled)
    Refinement(state, target).Run(candidates, finalists);
  std::erase_if(finalists, &Finalist::isOutside);
  const ImageTemplateModelData& data = *state.model.data;
  const CoverageScorer scorer(target.EdgeImage(), data.finalScoreData);
  ForEachInParallel(finalists, kWorkOfAPoint * data.curveSignature.size(), [&](Finalist& finalist) {
    GeometricMatch& match = finalist.match;
    const float verifiedScore = match.score;
    if (!scorer.Score(match, MostAdmittedOcclusion(state.options))) match.occlusion = 100;
    match.score = std::max(match.score, verifiedScore);
  });
}

bool IsAdmitted(const MatchOptions& options, const GeometricMatch& match) {
  return match.score >= options.minScore && IsTurnAdmitted(options, -ToRadians(match.angle)) &&
         IsScaleAdmitted(options, match) && IsOcclusionAdmitted(options, match);
}

// By the outlines in the image, where the features have given too few matches. These have none.
void AddSmallParts(const MatchState& state, const TargetModelData& target,
                   std::vector<Finalist>& finalists) {
  // The least of the outline, and of all edges: a hole of 9 pixels may be missing in the image.
  constexpr double kLeastShown = 0.95, kLeastFit = 0.7;
  const SmallPart& part = *state.model.smallPart;
  std::vector<PointDouble> found;
  for (const Finalist& f : finalists) found.push_back(Placement(f.match)(part.middle));
  std::vector<Finalist> more;
  for (const GeometricMatch& match : PlaceOnOutlines(part, found, target, state.options))
    more.push_back({match, /*leaf=*/nullptr});
  RefineAndScore(state, target, /*candidates=*/{}, more);
  for (Finalist& finalist : more) {
    if (finalist.shown < kLeastShown || !IsAdmitted(state.options, finalist.match) ||
        part.FitOf(finalist.match, target.EdgePoints()) < kLeastFit)
      continue;
    SetCorners(finalist.match, state.model.data->templateSize);
    finalists.push_back(finalist);
  }
  DropRepeats(finalists, [&](const Finalist& kept, const Finalist& tested) {
    return ShareAPlace(state, kept, tested);
  });
}

void AddFurtherScores(const MatchState& state, const TargetModelData& target,
                      std::span<Finalist> finalists) {
  constexpr size_t kWorkOfASample = 100, kWorkOfAPixel = 50;
  const ImageTemplateModelData& data = *state.model.data;
  const TemplateSize size{int(data.templateSize.x), int(data.templateSize.y)};
  if (state.options.options.edgeProximityScoreEnabled) {
    const EdgeMarks edges(size, data.features.curves);
    const GreyPlane edgeImage = target.EdgeImage();
    ForEachInParallel(finalists, kWorkOfAPixel * size.width * size.height, [&](Finalist& finalist) {
      finalist.match.edgeProximityScore = EdgeProximityScore(edgeImage, edges, finalist.match);
    });
  }
  if (state.options.options.correlationScoreEnabled && data.samples) {
    const Correlator correlator{PixelsOf<PixelU8>(target.searchImage), *data.samples, size,
                                target.calibration};
    ForEachInParallel(finalists, kWorkOfASample * data.samples->points.size(),
                      [&](Finalist& finalist) { correlator.Score(finalist.match); });
  }
}

FeatureReports MatchedFeatures(const TemplateModel& model, const HypothesisNode* leaf) {
  FeatureReports reports;
  for (const size_t feature : model.ReportOrder()) {
    const HypothesisNode* node = leaf;
    while (node && node->feature != feature) node = node->parent;
    reports.push_back(node ? node->target->Report() : FeatureReport{});
  }
  return reports;
}

}  // namespace

FeatureMatches FinaliseMatches(const MatchState& state, const TargetModelData& target,
                               std::span<const HypothesisSlot> verified) {
  const ImageTemplateModelData& data = *state.model.data;
  const std::vector<Finalist> candidates = CandidateMatches(state, target, verified);
  std::vector<Finalist> finalists = DistinctMatches(state, candidates);
  RefineAndScore(state, target, candidates, finalists);
  std::erase_if(finalists, [&](const Finalist& f) { return !IsAdmitted(state.options, f.match); });
  if (state.model.smallPart && !state.options.options.refinementDisabled &&
      finalists.size() < size_t(state.options.matchCount))
    AddSmallParts(state, target, finalists);
  std::ranges::stable_sort(finalists, std::greater(), ScoreOfWholeEdge);
  finalists.resize(std::min(size_t(state.options.matchCount), finalists.size()));
  std::ranges::stable_sort(finalists, std::greater(), [](auto& f) { return f.match.score; });
  AddFurtherScores(state, target, finalists);

  FeatureMatches matches;
  for (Finalist& finalist : finalists) {
    GeometricMatch& match = finalist.match;
    SetCorners(match, data.templateSize);
    ApplyTemplateOffsets(match, data.originOffset, /*angleOffset=*/0);
    MapMatchFromCorrectedPixels(match, target.calibration);
    matches.push_back({match, ConvertMatchToRealWorld(match, target.calibration),
                       MatchedFeatures(state.model, finalist.leaf)});
  }
  return matches;
}

}  // namespace GeometricMatching
