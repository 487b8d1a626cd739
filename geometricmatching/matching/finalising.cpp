// From verified hypotheses to matches: the scores and the choice.
#include "geometricmatching/matching/finalists.h"
#include "geometricmatching/matching/turn_search.h"
#include "geometricmatching/scoring/edge_marks.h"
#include "geometricmatching/scoring/match_lists.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

// The angle is negated because a match reports the opposite sign of the turn that the ranges
// describe; CandidateMatches negates it on the way in. Score and occlusion must be final before
// this is asked.
bool IsAdmitted(const MatchOptions& options, const GeometricMatch& match) {
  return match.score >= options.minScore && IsTurnAdmitted(options, -ToRadians(match.angle)) &&
         IsScaleAdmitted(options, match) && IsOcclusionAdmitted(options, match);
}

// Those that the options do not admit go.
void RefineAndScore(const MatchState& state, const TargetModelData& target,
                    std::span<const Finalist> candidates, std::vector<Finalist>& finalists) {
  constexpr size_t kWorkOfAPoint = 1'000;
  // An empty list leaves before the scorer is set up.
  if (finalists.empty()) return;
  // Without refinement the rough poses are scored as they are, and `shown` stays 0.
  if (!state.options.options.refinementDisabled)
    FindExactPoses(state, target, candidates, finalists);
  const ImageTemplateModelData& data = *state.model.data;
  const CoverageScorer scorer(target.EdgeImage(), data.finalScoreData);
  ForEachInParallel(finalists, kWorkOfAPoint * data.curveSignature.size(), [&](Finalist& finalist) {
    GeometricMatch& match = finalist.match;
    // Read before the scorer runs, and used afterwards as a lower bound: if verification gave 80
    // and the coverage comes to 75, the match keeps 80.
    const float verifiedScore = match.score;
    // A pose that can't be scored counts as wholly hidden, which leaves the decision to the
    // occlusion limits in IsAdmitted.
    if (!scorer.Score(match, MostAdmittedOcclusion(state.options))) match.occlusion = 100;
    match.score = std::max(match.score, verifiedScore);
    SetCorners(match, data.templateSize);
  });
  // Erased only after the parallel loop, as erasing moves the elements that other threads work on.
  std::erase_if(finalists, [&](const Finalist& f) { return !IsAdmitted(state.options, f.match); });
}

// Those that refinement has brought to one pose count once, or they would take the places of
// others: a wrong turn of a small part lies beside it, and comes to the right one. So they do even
// where the caller has set no limits.
void KeepBestOfEachPart(const MatchState& state, std::vector<Finalist>& finalists) {
  constexpr DuplicateLimits kSamePose{.distance = 1, .angle = 1, .scale = 1, .overlap = -1};
  // DropRepeats compares a kept finalist with a later one, so the order decides which of two
  // repeats stays. Equal scores keep the order they had.
  std::ranges::stable_sort(finalists, std::greater(), ScoreOfWholeEdge);
  DropRepeats(finalists, [&](const Finalist& kept, const Finalist& tested) {
    return ShareAPlace(state, kept, tested) ||
           IsOverlappingMatch(kept.match, tested.match, kSamePose, /*keptArea=*/1);
  });
}

// By the outlines in the image, where the features have given too few matches.
void AddSmallParts(const MatchState& state, const TargetModelData& target,
                   std::vector<Finalist>& finalists) {
  // Of the outline, and of all edges: a hole of 9 pixels may be missing in the image.
  constexpr double kLeastShown = 0.9, kLeastFit = 0.8;
  const SmallPart& part = *state.model.smallPart;
  std::vector<PointDouble> found;
  // The middle of the outline under each pose found so far, in image pixels, for PlaceOnOutlines
  // to take into account.
  for (const Finalist& f : finalists) found.push_back(Placement(f.match)(part.middle));
  std::vector<Finalist> more;
  for (const GeometricMatch& match : PlaceOnOutlines(part, found, target, state.options))
    more.push_back({match, /*leaf=*/nullptr});
  // The loop below needs `shown`, which only the refinement sets. With no candidates given, these
  // places are refined but not chosen anew.
  RefineAndScore(state, target, /*candidates=*/{}, more);
  for (Finalist& finalist : more) {
    // Both limits must hold: a pose that shows 0.95 of the outline but fits all edges by only 0.75
    // is dropped.
    if (finalist.shown < kLeastShown || part.FitOf(finalist.match, target.EdgePoints()) < kLeastFit)
      continue;
    finalists.push_back(finalist);
  }
  // Old and new finalists are sorted together, so a new one may also displace an old one at the
  // same place.
  KeepBestOfEachPart(state, finalists);
}

// Runs on the matches that are already chosen and ordered, so these scores cost time only for what
// is reported and change neither choice nor order.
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
  // A template without samples is passed over, and its matches keep the correlation score they
  // had.
  if (state.options.options.correlationScoreEnabled && data.samples) {
    const Correlator correlator{PixelsOf<PixelU8>(target.searchImage), *data.samples, size,
                                target.calibration};
    ForEachInParallel(finalists, kWorkOfASample * data.samples->points.size(),
                      [&](Finalist& finalist) { correlator.Score(finalist.match); });
  }
}

// Gives one report for each entry of the report order, so that positions agree between matches. A
// template feature that the hypothesis never took in gets an empty report: with the order 2, 0, 5
// and a chain of 0 and 2, the third is empty. A null leaf gives only empty ones.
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
  // Works on a copy. The whole list of candidates is kept, since the refinement may choose from it
  // again when parts can be hidden.
  std::vector<Finalist> finalists = DistinctMatches(state, candidates);
  RefineAndScore(state, target, candidates, finalists);
  KeepBestOfEachPart(state, finalists);
  // Only when places are still free. AddSmallParts relies on the share of the edge that refinement
  // measures, so it can't run with refinement disabled.
  if (state.model.smallPart && !state.options.options.refinementDisabled &&
      finalists.size() < size_t(state.options.matchCount))
    AddSmallParts(state, target, finalists);
  // The cut follows the score of the whole edge, by which KeepBestOfEachPart has sorted; only then
  // are the remaining ones ordered by their plain score. Sorting first could drop a pose that fits
  // the edge better.
  finalists.resize(std::min(size_t(state.options.matchCount), finalists.size()));
  std::ranges::stable_sort(finalists, std::greater(), [](auto& f) { return f.match.score; });
  AddFurtherScores(state, target, finalists);

  FeatureMatches matches;
  for (Finalist& finalist : finalists) {
    GeometricMatch& match = finalist.match;
    // The offset and the mapping come last, because all steps before work with the template's
    // middle and in corrected pixels. The conversion to the real world takes the match as these
    // two leave it.
    ApplyTemplateOffsets(match, data.originOffset, /*angleOffset=*/0);
    MapMatchFromCorrectedPixels(match, target.calibration);
    matches.push_back({match, ConvertMatchToRealWorld(match, target.calibration),
                       MatchedFeatures(state.model, finalist.leaf)});
  }
  return matches;
}

}  // namespace GeometricMatching
