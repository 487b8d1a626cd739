/*
 * Recognises a template made of circles about one middle, whose turn shows only in the edge points
 * that lie off those circles. RoundPartOf starts from the largest circle, gives up if some other
 * feature's place would already tell the turn, and gathers the circles that share its centre. The
 * remaining edge points are then collected as marks in polar form, once about the features'
 * circles and once about circles refitted to the edge. CircleIn later finds such a circle among a
 * hypothesis' ancestors.
 */
#include "geometricmatching/matching/round_part.h"

#include "geometry/fits/circle_fit.h"
#include "geometry/fits/circle_model.h"

namespace GeometricMatching {
namespace {

constexpr size_t kLeastCirclePoints = 10, kLeastMarkPoints = 3;  // of every fourth

// That of the edge alone: a feature also gives way to a notch or a keyway, by up to 2 pixels.
CircleModel ExactCircle(CircleModel circle, const ImageTemplateModelData& data) {
  // Each pass refits to the points near the last circle. The wide start reaches an edge up to 3
  // pixels off, and the narrowing then sheds the points of a notch.
  for (const double reach : {3.0, 2.0, 1.5, 1.0, 1.0}) {
    std::vector<PointFloat> near;
    for (const PolarPoint point : data.curveSignature) {
      if (circle.Distance(point.Vector()) <= reach) near.push_back(ToFloat(point.Vector()));
    }
    CircleFitBasicReport fit;
    // Too few points or a failed fit keeps the circle of the last good pass, or the one passed in.
    if (near.size() < kLeastCirclePoints || FitCircleAlgebraic(near, fit) != kSuccess) break;
    circle = {ToDouble(fit.centre), fit.radius};
  }
  return circle;
}

PointsAboutMiddle MarksAbout(PointDouble middle, std::span<const CircleModel> circles,
                             const ImageTemplateModelData& data) {
  constexpr double kTolerance = 1.5;  // pixels
  PointsAboutMiddle marks{middle, {}};
  for (const CoverageCurve& curve : data.finalScoreData) {
    for (const PolarPoint point : curve.points) {
      const PolarPoint arm = PolarPoint::Of(curve.centroid.Vector() + point.Vector() - middle);
      const auto isOn = [&](const CircleModel& circle) {
        // Compares distances from `middle` alone and ignores the circles' own centres. With radii
        // of 20 and 40, a point at 41.2 belongs to a circle and one at 43 is a mark.
        return std::abs(arm.radius - circle.radius) <= kTolerance;
      };
      if (std::ranges::none_of(circles, isOn)) marks.points.push_back(arm);
    }
  }
  return marks;
}

}  // namespace

double RadiusOfCircle(const Feature& feature) {
  if (feature.kind == FeatureKind::kCircle) {
    const Circle& circle = static_cast<const Circle&>(feature);
    // 0 means no circle to rely on, as also for arcs with a coverage of half or less.
    return circle.isEllipse ? 0 : circle.semiMajor;
  }
  if (feature.kind != FeatureKind::kArc) return 0;
  const ConstCurve& arc = static_cast<const ConstCurve&>(feature);
  return arc.coverage > 0.5 ? arc.radius : 0;
}

const HypothesisNode* RoundPart::CircleIn(const HypothesisNode* leaf) const {
  while (leaf && !std::ranges::count(circles, leaf->feature)) leaf = leaf->parent;
  // Null if neither the leaf nor an ancestor is one of the circles.
  return leaf;
}

std::optional<RoundPart> RoundPartOf(const ImageTemplateModelData& data) {
  constexpr double kSameMiddle = 2;  // pixels
  const auto usable = std::span(data.sortedFeatures).first(data.usableFeatureCount);
  const auto largest = std::ranges::max_element(
      usable, {}, [](const SortedFeature& entry) { return RadiusOfCircle(*entry.feature); });
  // Relies on at least one usable feature. A radius of 0 means that none of them is a circle.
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
  // A far feature of another kind, such as a line or a second circle off the middle, fixes the
  // turn by its place, so the part isn't treated as round.
  if (radius == 0 || std::ranges::any_of(usable, tellsByPlace)) return std::nullopt;

  RoundPart part;
  // Moves the origin to the template's middle, which the edge points are measured from.
  const PointDouble middle = centre - data.templateSize / 2;
  std::vector<CircleModel> rough, exact;
  for (size_t i = 0; i < usable.size(); ++i) {
    const Feature& feature = *usable[i].feature;
    if (RadiusOfCircle(feature) == 0 || PointLength(feature.location - centre) > kSameMiddle)
      continue;
    // `usable` is the front of sortedFeatures, so the index holds for both.
    part.circles.push_back(i);
    rough.push_back({middle, RadiusOfCircle(feature)});
    exact.push_back(ExactCircle(rough.back(), data));
  }
  part.rough = MarksAbout(middle, rough, data);
  // The largest refitted circle gives the middle for them all. There is at least one, since the
  // largest feature passes the test above against its own centre.
  part.exact = MarksAbout(std::ranges::max(exact, {}, &CircleModel::radius).centre, exact, data);
  // A plain disc ends here: without marks nothing shows its turn.
  if (std::min(part.rough.points.size(), part.exact.points.size()) < kLeastMarkPoints)
    return std::nullopt;
  return part;
}

}  // namespace GeometricMatching
