#include "geometricmatching/matching/search.h"

#include "frame/parallel.h"

namespace GeometricMatching {
namespace {

ExtractionOptionsTable TableOf(const MatchState& state) {
  return MatchExtractionOptions(state.model.data->sizeRanges, state.options);
}

// What a search costs, in the units of ParallelRows.
size_t WorkOfSearch(const TargetModelData& target) {
  constexpr size_t kWorkOfAPoint = 64;
  size_t points = 0;
  for (const ModelCurve& curve : target.features.curves) points += curve.points.size();
  return kWorkOfAPoint * points;
}

// For one template. Hypotheses point into `target`, and the verified ones to the others.
struct TemplateSearch {
  TemplateSearch(const MatchState& state, const TargetModelData& image)
      : target(image),
        hypotheses(GrowHypotheses(state, target)),
        verified(VerifyHypotheses(state, target, hypotheses)) {}

  TargetFeatures target;
  Hypotheses hypotheses;
  std::vector<HypothesisSlot> verified;
};

// Whether the image has anything like the template's first feature, and matches are refined.
bool NeedsEdges(const MatchState& state, const TargetModelData& target) {
  if (state.options.options.refinementDisabled) return false;
  MatchCandidates candidates;
  state.model.FeatureAt(0).GenerateMatches(TargetFeatures(target), state.options, candidates);
  return !candidates.empty();
}

}  // namespace

MatchState::MatchState(const TemplateModel& learnt, MatchOptions given)
    : model(learnt), options(std::move(given)) {
  options.SetLearnOptions(model.data->learnOptions);
}

TargetModelData MakeTargetModel(const GRImage_struct* image, const ROI_struct* roi,
                                std::span<const MatchState> states) {
  GPMMatchOptions all = states[0].options.options;
  ExtractionOptionsTable table = TableOf(states[0]);
  for (const MatchState& state : states.subspan(1)) {
    const GPMMatchOptions& own = state.options.options;
    table.Merge(TableOf(state));
    CombineCurveOptions(all.curveOptions, own.curveOptions);
    ThrowUnless(own.useCalibration == all.useCalibration, kGeometricCalibrationDiffers);
    ThrowUnless(own.smoothCurves == all.smoothCurves, kGeometricSmoothingDiffers);
  }
  return {image, all.curveOptions, roi, table, all.useCalibration != 0, all.smoothCurves != 0};
}

FeatureMatches MatchGeometricTemplates(const GRImage_struct* image, const ROI_struct* roi,
                                       std::span<const MatchState> states) {
  const TargetModelData target = MakeTargetModel(image, roi, states);
  std::vector<std::optional<TemplateSearch>> searches(states.size());
  const int templates = int(states.size());
  const size_t work = WorkOfSearch(target);
  // A search leaves cores idle, as verification goes in turn. They locate the edges meanwhile, if a
  // match is likely; one core alone waits until there is something to refine.
  const bool edgesAhead = GetNumCores() > 1 && IsWorthSpreading(templates + 1, work);
  const auto search = [&](int begin, int end) {
    for (int i = begin; i < end; ++i) {
      if (i < templates) {
        searches[i].emplace(states[i], target);
      } else if (std::ranges::any_of(states, [&](auto& s) { return NeedsEdges(s, target); })) {
        target.LocateEdges();
      }
    }
  };
  ParallelRows(templates + edgesAhead, work, search, WorkClass::kMatching);

  FeatureMatches all;
  for (size_t i = 0; i < states.size(); ++i) {
    for (FeatureMatch& match : FinaliseMatches(states[i], target, searches[i]->verified))
      all.emplace_back(std::move(match)).templateIndex = i;
  }
  std::ranges::stable_sort(all, std::greater(), [](auto& match) { return match.pixel.score; });
  return all;
}

}  // namespace GeometricMatching
