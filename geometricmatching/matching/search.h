// The search for feature-based templates, and its stages. Callers hold read locks on the images.
// Failures are thrown.
#pragma once

#include <deque>

#include "geometricmatching/matching/hypothesis_heap.h"
#include "geometricmatching/matching/target_model.h"
#include "geometricmatching/matching/template_model.h"

namespace GeometricMatching {

// One template and how it is looked for.
struct MatchState {
  MatchState(const TemplateModel& learnt, MatchOptions given);

  const TemplateModel& model;
  MatchOptions options;

  uint32_t RequiredFeatureCount() const {
    return options.options.requiredFeatureCount ? options.options.requiredFeatureCount : INT32_MAX;
  }
  const Relationship& Between(const HypothesisNode& root, size_t feature) const {
    return model.verificationLists[root.feature].relationships[feature];
  }
};

// With the features that any of the templates could match. `states` is not empty.
TargetModelData MakeTargetModel(const GRImage_struct* image, const ROI_struct* roi,
                                std::span<const MatchState> states);

struct Hypotheses {
  std::deque<HypothesisNode> nodes;
  HypothesisHeap open, complete;  // still growing, and deep enough
};
Hypotheses GrowHypotheses(const MatchState& state, TargetFeatures& target);

// The best that stand up to the template's lines and differ from each other, best first.
std::vector<HypothesisSlot> VerifyHypotheses(const MatchState& state, TargetFeatures& target,
                                             Hypotheses& hypotheses);

struct FeatureMatch {
  GeometricMatch pixel, calibrated = {};
  FeatureReports features = {};  // the target's, in the template's ReportOrder; empty where none
  size_t templateIndex = 0;
};
using FeatureMatches = std::vector<FeatureMatch>;

// Refines and scores the verified hypotheses, and keeps the best.
FeatureMatches FinaliseMatches(const MatchState& state, const TargetModelData& target,
                               std::span<const HypothesisSlot> verified);

// The matches of all the templates, best first. `roi` may be null.
FeatureMatches MatchGeometricTemplates(const GRImage_struct* image, const ROI_struct* roi,
                                       std::span<const MatchState> states);

}  // namespace GeometricMatching
