// The exact pose of each finalist, and the right turn of a part that looks alike in several.
#include "geometricmatching/matching/finalists.h"
#include "geometricmatching/matching/turn_search.h"
#include "geometricmatching/scoring/match_lists.h"
#include "geometricmatching/scoring/pose_refinement.h"

namespace GeometricMatching {
namespace {

class Refinement {
 public:
  Refinement(const MatchState& state, const TargetModelData& target)
      : state_(state), target_(target), edge_(state.model.edge), edges_(target.EdgePoints()) {}

  void Run(std::span<const Finalist> candidates, std::vector<Finalist>& finalists) const {
    RefineAll(finalists);
    if (HasEnough(finalists)) return;
    if (state_.options.OcclusionInvariant() && !candidates.empty()) {
      ChooseAgain(candidates, finalists);
      if (HasEnough(finalists)) return;
    }
    // Discs turn about the middle of their circle. On other parts a circle may be just a mark.
    constexpr double kSameMiddle = 3;  // pixels
    const auto& round = state_.model.roundPart;
    const PointsAboutMiddle& whole = edge_.aboutMiddle;
    const bool isDisc = round && PointLength(round->exact.middle - whole.middle) <= kSameMiddle;
    const PointsAboutMiddle& part = isDisc ? round->exact : whole;
    ForEachInParallel(finalists, Work(), [&](Finalist& finalist) {
      if (finalist.shown >= kLeastShown) SeekBetterTurns(part, finalist);
    });
    std::erase_if(finalists, &Finalist::isOutside);
  }

 private:
  static constexpr double kLeastShown = 0.3;  // of a part that is there at all

  bool IsInside(const Finalist& finalist) const {
    return IsTurnAdmitted(state_.options, -ToRadians(finalist.match.angle));
  }
  // Whether it shows nearly the whole edge at an angle that may be reported.
  bool IsComplete(const Finalist& finalist) const {
    constexpr double kNearlyAll = 0.98;
    return finalist.shown >= kNearlyAll && IsInside(finalist);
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

  // Returns the share of the edge that the pose meets.
  double Refine(GeometricMatch& match) const {
    constexpr int kIterationsWithoutSubpixel = 3;
    const GPMMatchOptions& options = state_.options.options;
    return RefinePose(
        edges_, edge_.points, edge_.across, PartnerRule::kNearest,
        state_.options.subpixel ? options.refinementIterations : kIterationsWithoutSubpixel,
        options.refinementConvergence, match);
  }

  // All turns of a small hexagon meet the edge within the reach of the refinement, and a small hole
  // is no feature. So the turn that fits most closely is sought, about the middle of the outline in
  // the image: a match that is half a turn off lies beside it.
  void TurnSmallPart(const SmallPart& part, Finalist& finalist) const {
    constexpr double kGoodFit = 0.96, kLeastGain = 0.01;
    const double fit = part.FitOf(finalist.match, edges_);
    if (fit >= kGoodFit) return;
    const OutlinePlace place = part.PlaceUnder(finalist.match, target_, state_.options);
    GeometricMatch turned = finalist.match;
    turned.scale = place.scale;
    finalist.isOutside = !TurnAbout(place.middle, part, edges_, state_.options, turned);
    if (finalist.isOutside || part.FitOf(turned, edges_) < fit + kLeastGain) return;
    finalist.match = turned, finalist.shown = Refine(finalist.match);
  }

  // A gear that lacks a tooth, or a plate with a keyway, agrees with its own turns in most features
  // and most of its edge. What hides a disc moves its circle, and may look like its notch from
  // there. One turn may lead to a better place, and so to the next.
  void SeekBetterTurns(const PointsAboutMiddle& part, Finalist& finalist) const {
    constexpr int kMostTurns = 3;
    for (int i = 0; i < kMostTurns && !IsComplete(finalist); ++i) {
      GeometricMatch turned = finalist.match;
      finalist.isOutside =
          !TurnAbout(Placement(turned)(part.middle), part, edges_, state_.options, turned);
      if (finalist.isOutside) return;
      const double shown = Refine(turned);
      const double before = IsInside(finalist) ? finalist.shown : 0;
      if (shown < before) return;
      finalist.match = turned, finalist.shown = shown;
      if (shown == before) return;
    }
  }

  const MatchState& state_;
  const TargetModelData& target_;
  const TemplateEdge& edge_;
  const EdgePointIndex& edges_;
};

}  // namespace

void FindExactPoses(const MatchState& state, const TargetModelData& target,
                    std::span<const Finalist> candidates, std::vector<Finalist>& finalists) {
  Refinement(state, target).Run(candidates, finalists);
}

}  // namespace GeometricMatching
