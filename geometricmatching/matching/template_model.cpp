/*
 * Works out, once for a learnt template, what a search later reads without changing it. For a
 * usable feature taken as the root of a hypothesis, it relates the root to the used features,
 * ranks these by how much they tell, and keeps the ranking as a verification list. The template's
 * edge is turned into points with their ways across. List 0 belongs to the anchor and also gives
 * the order of feature reports.
 */
#include "geometricmatching/matching/template_model.h"

#include "geometricmatching/features/linear/linear_extraction.h"
#include "geometricmatching/scoring/pose_refinement.h"

namespace GeometricMatching {
namespace {

// The sort compares these values, so their order here is the order of verification.
enum class Rank { kTelling, kPair, kParallelLines, kSalientLine, kCorner, kUnrelated, kWeak };

Rank RankOf(const Relationship& relationship, double minimumStrength) {
  const Feature& feature = *relationship.related;
  const bool strong = feature.strength >= minimumStrength;
  const Feature& root = *relationship.root->feature;
  const double distance = PointLength(feature.ReferencePoint(root) - root.location);
  // A line counts by its salience alone, even if it is weak or near the root; other features need
  // both strength and distance.
  const bool isRelated = feature.kind == FeatureKind::kLine
                             ? IsSalientLine(static_cast<const Line&>(feature))
                             : strong && MatchHypothesis::IsFar(distance);
  if (!isRelated) return strong ? Rank::kUnrelated : Rank::kWeak;
  switch (feature.kind) {
    case FeatureKind::kPairOfParallelLines:
      return Rank::kPair;
    case FeatureKind::kParallelLines:
      return Rank::kParallelLines;
    case FeatureKind::kLine:
      return Rank::kSalientLine;
    case FeatureKind::kCorner:
      return static_cast<const Corner&>(feature).cornerType == CornerType::kRightAngle
                 ? Rank::kTelling
                 : Rank::kCorner;
    default:
      return Rank::kTelling;
  }
}

VerificationList OrderFeaturesForVerification(const ImageTemplateModelData& data, size_t root) {
  VerificationList list;
  const auto rank = [&](size_t i) {
    return RankOf(list.relationships[i], data.learnOptions.block.minFeatureStrength);
  };
  for (size_t i = 0; i < data.usedFeatureCount; ++i) {
    // The root is related to itself too, so that a position in relationships equals the feature's
    // index. The entry must exist before rank(i) reads it.
    list.relationships.emplace_back(data.sortedFeatures[root], *data.sortedFeatures[i].feature);
    if (i != root) list.order.push_back(i);
    if (rank(i) == Rank::kSalientLine) list.salientLines.push_back(i);
  }
  std::ranges::stable_sort(list.order, {}, rank);
  return list;
}

}  // namespace

TemplateEdge::TemplateEdge(std::span<const PolarPoint> signature)
    : aboutMiddle(PointsAboutMiddle::Of(signature)) {
  for (const PolarPoint point : signature) points.push_back({point.Vector(), 0});
  across = WaysAcrossEdges(points, PartnerRule::kNearest);
}

// The members after data read *data, which works because data is declared first and so is
// initialized first.
TemplateModel::TemplateModel(std::unique_ptr<ImageTemplateModelData> built)
    : data(std::move(built)),
      roundPart(RoundPartOf(*data)),
      smallPart(SmallPartOf(*data)),
      edge(data->curveSignature) {
  for (size_t root = 0; root < data->usableFeatureCount; ++root)
    verificationLists.push_back(OrderFeaturesForVerification(*data, root));
}

std::vector<size_t> TemplateModel::ReportOrder() const {
  std::vector<size_t> order = verificationLists[0].order;
  order.insert(order.begin(), 0);
  return order;
}

}  // namespace GeometricMatching
