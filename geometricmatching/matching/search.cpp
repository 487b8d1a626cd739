#include "geometricmatching/matching/search.h"

namespace GeometricMatching {
namespace {

ExtractionOptionsTable TableOf(const MatchState& state) {
  return MatchExtractionOptions(state.model.data->sizeRanges, state.options);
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
  TargetModelData target = MakeTargetModel(image, roi, states);
  FeatureMatches all;
  for (size_t i = 0; i < states.size(); ++i) {
    target.UndoLineFits();
    Hypotheses hypotheses = GrowHypotheses(states[i], target);
    const auto verified = VerifyHypotheses(states[i], target, hypotheses);
    for (FeatureMatch& match : FinaliseMatches(states[i], target, verified))
      all.emplace_back(std::move(match)).templateIndex = i;
  }
  std::ranges::stable_sort(all, std::greater(), [](auto& match) { return match.pixel.score; });
  return all;
}

}  // namespace GeometricMatching
