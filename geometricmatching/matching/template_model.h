// A learnt feature-based template with the tables that a search walks through.
#pragma once

#include "geometricmatching/matching/relationship.h"
#include "geometricmatching/matching/round_part.h"
#include "geometricmatching/matching/small_part.h"
#include "geometricmatching/matching/template_data.h"
#include "geometricmatching/scoring/position_index.h"

namespace GeometricMatching {

// What confirms a hypothesis that starts from one feature. Indices count the sorted features.
struct VerificationList {
  std::vector<Relationship> relationships;  // to each used feature, by index
  std::vector<size_t> order;                // all others, the most telling first
  std::vector<size_t> salientLines;         // a part of those
};

// The template's edge, as the search for the exact pose needs it.
struct TemplateEdge {
  explicit TemplateEdge(std::span<const PolarPoint> signature);

  std::vector<DirectedPoint> points;  // from the reference point
  std::vector<PointDouble> across;    // at each point, the way across the edge
  PointsAboutMiddle aboutMiddle;      // the points
};

// It never changes, so any number of searches may share it.
struct TemplateModel {
  // `built` has its features.
  explicit TemplateModel(std::unique_ptr<ImageTemplateModelData> built);

  const Feature& FeatureAt(size_t index) const { return *data->sortedFeatures[index].feature; }
  // The indices in the order of feature reports: the anchor, then its verification list.
  std::vector<size_t> ReportOrder() const;

  std::unique_ptr<const ImageTemplateModelData> data;
  std::vector<VerificationList> verificationLists;  // of the usable features; 0 is the anchor
  std::optional<const RoundPart> roundPart;
  std::optional<const SmallPart> smallPart;
  TemplateEdge edge;
};

}  // namespace GeometricMatching
