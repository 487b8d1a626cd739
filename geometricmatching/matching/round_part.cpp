#include "geometricmatching/matching/round_part.h"

namespace GeometricMatching {

double RadiusOfCircle(const Feature& feature) {
  if (feature.kind == FeatureKind::kCircle) {
    const Circle& circle = static_cast<const Circle&>(feature);
    return circle.isEllipse ? 0 : circle.semiMajor;
  }
  if (feature.kind != FeatureKind::kArc) return 0;
  const ConstCurve& arc = static_cast<const ConstCurve&>(feature);
  return arc.coverage > 0.5 ? arc.radius : 0;
}

const HypothesisNode* RoundPart::CircleIn(const HypothesisNode* leaf) const {
  while (leaf && !std::ranges::count(circles, leaf->feature)) leaf = leaf->parent;
  return leaf;
}

std::optional<RoundPart> RoundPartOf(const ImageTemplateModelData& data) {
  constexpr double kSameMiddle = 2, kTolerance = 1.5;  // pixels
  constexpr size_t kLeastPoints = 3;                   // of every fourth
  const auto usable = std::span(data.sortedFeatures).first(data.usableFeatureCount);
  const auto largest = std::ranges::max_element(
      usable, {}, [](const SortedFeature& entry) { return RadiusOfCircle(*entry.feature); });
  const double radius = RadiusOfCircle(*largest->feature);
  const PointDouble centre = largest->feature->location;
  // It is an ellipse here, and may be a rectangle in the next image.
  const auto isSlot = [&](const Feature& feature) {
    return feature.kind == FeatureKind::kCircle && RadiusOfCircle(feature) == 0 &&
           static_cast<const Circle&>(feature).semiMajor < radius;
  };
  // A corner's place is too rough for it, as those of a letter on a disc show.
  const auto tellsByPlace = [&](const SortedFeature& entry) {
    const FeatureKind kind = entry.feature->kind;
    return kind != FeatureKind::kArc && kind != FeatureKind::kCorner && !isSlot(*entry.feature) &&
           MatchHypothesis::IsFar(PointLength(entry.feature->location - centre));
  };
  if (radius == 0 || std::ranges::any_of(usable, tellsByPlace)) return std::nullopt;

  RoundPart part;
  for (size_t i = 0; i < usable.size(); ++i) {
    if (RadiusOfCircle(*usable[i].feature) > 0 &&
        PointLength(usable[i].feature->location - centre) <= kSameMiddle)
      part.circles.push_back(i);
  }
  part.middle = centre - data.templateSize / 2;
  for (const CoverageCurve& curve : data.finalScoreData) {
    for (const PolarPoint point : curve.points) {
      const PolarPoint arm = PolarPoint::Of(curve.centroid.Vector() + point.Vector() - part.middle);
      const auto isOn = [&](size_t circle) {
        return std::abs(arm.radius - RadiusOfCircle(*usable[circle].feature)) <= kTolerance;
      };
      if (std::ranges::none_of(part.circles, isOn)) part.offCircle.push_back(arm);
    }
  }
  if (part.offCircle.size() < kLeastPoints) return std::nullopt;
  return part;
}

}  // namespace GeometricMatching
