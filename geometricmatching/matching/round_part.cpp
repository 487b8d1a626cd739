#include "geometricmatching/matching/round_part.h"

#include "geometricmatching/features/match_options.h"
#include "platform/kernels/numbers.h"

namespace GeometricMatching {
namespace {

// Only gears with a keyway gain by more, and would take twice as long.
std::vector<PolarPoint> Thinned(std::span<const PolarPoint> points) {
  constexpr size_t kMostPoints = 64;
  std::vector<PolarPoint> kept;
  for (size_t i = 0, step = DivideRoundingUp(points.size(), kMostPoints); i < points.size();
       i += step)
    kept.push_back(points[i]);
  return kept;
}

}  // namespace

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

void RoundPart::Turn(const CoverageScorer& scorer, const MatchOptions& options, PointDouble middle,
                     GeometricMatch& match) const {
  constexpr double kStep = 3;  // pixels at the farthest point
  constexpr double kMostSteps = 720;
  const double reach = std::ranges::max(offCircle.points, {}, &PolarPoint::radius).radius;
  const int steps = int(std::min(std::ceil(kTwoPi * reach * match.scale / kStep), kMostSteps));
  GeometricMatch turned = match;
  float best = 0;
  for (int i = 0; i < steps; ++i) {
    turned.angle = float(360.0 * i / steps);
    if (!AngleAdmittedRadians(options, -ToRadians(turned.angle))) continue;
    turned.position = {};
    turned.position = ToFloat(middle - Placement(turned)(offCircle.centroid.Vector()));
    scorer.Score(turned);
    if (turned.edgeFitScore <= best) continue;
    best = turned.edgeFitScore;
    match.position = turned.position, match.angle = turned.angle;
  }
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
  const auto tellsByPlace = [&](const SortedFeature& entry) {
    return entry.feature->kind != FeatureKind::kArc && !isSlot(*entry.feature) &&
           MatchHypothesis::IsFar(PointLength(entry.feature->location - centre));
  };
  if (radius == 0 || std::ranges::any_of(usable, tellsByPlace)) return std::nullopt;

  RoundPart part;
  for (size_t i = 0; i < usable.size(); ++i) {
    if (RadiusOfCircle(*usable[i].feature) > 0 &&
        PointLength(usable[i].feature->location - centre) <= kSameMiddle)
      part.circles.push_back(i);
  }
  const PointDouble middle = centre - data.templateSize / 2;
  part.offCircle.centroid = PolarPoint::Of(middle);
  for (const CoverageCurve& curve : data.finalScoreData) {
    for (const PolarPoint point : curve.points) {
      const PolarPoint arm = PolarPoint::Of(curve.centroid.Vector() + point.Vector() - middle);
      const auto isOn = [&](size_t circle) {
        return std::abs(arm.radius - RadiusOfCircle(*usable[circle].feature)) <= kTolerance;
      };
      if (std::ranges::none_of(part.circles, isOn)) part.offCircle.points.push_back(arm);
    }
  }
  if (part.offCircle.points.size() < kLeastPoints) return std::nullopt;
  part.offCircle.points = Thinned(part.offCircle.points);
  part.offCircle.FindWays();
  return part;
}

}  // namespace GeometricMatching
