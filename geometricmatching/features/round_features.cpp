/*
 * Pairs learnt circles, ellipses and arcs with those of a target and turns the pairs into pose
 * candidates. Matching scores each pair by eccentricity or by angular span, takes the scale from
 * the ratio of diameters, and appends what the options admit. The region lookup then has to accept
 * the same kinds of partner as the matching, so the two must change together. Nothing is kept
 * between calls: results go only into the caller's containers.
 */
#include "geometricmatching/features/round_features.h"

#include "geometricmatching/features/target_features.h"

namespace GeometricMatching {
namespace {

double SquaredEccentricity(const Circle& circle) {
  const double ratio = circle.semiMinor / circle.semiMajor, squared = 1 - ratio * ratio;
  // Rounding can leave a nearly round shape slightly below 0, which would make the square root
  // NaN, so tiny values of either sign become 0.
  return std::abs(squared) < 0x1p-13 ? 0 : squared;
}
double Eccentricity(const Circle& circle) { return std::sqrt(SquaredEccentricity(circle)); }

// Against a true circle.
double Roundness(const Circle& circle) {
  const double roundness = 1 - Eccentricity(circle);
  // Softens the penalty for ellipses: radii 10 and 8 give eccentricity 0.6, roundness 0.4 and a
  // result of 0.89. Eccentricities up to 0.5 reach the cap of 1.
  return circle.isEllipse ? std::min(1.0, std::sqrt(2 * roundness)) : roundness;
}

double ShapeScore(const Circle& learnt, const Circle& target) {
  if (!learnt.isEllipse) return Roundness(target);
  if (!target.isEllipse) return Roundness(learnt);
  // Relative to the learnt shape: 0.6 against 0.75 is a change of 0.25 and scores 0.75. The
  // divisor must not be 0; extraction sets `isEllipse` only for axis ratios below 0.9.
  const double change =
      std::abs(Eccentricity(target) - Eccentricity(learnt)) / Eccentricity(learnt);
  // It rises again for changes above 1, odd as that is; which parts are found depends on it.
  return 1 - (change > 1 ? 1 / change : change);
}

// A shorter arc scores less, one that is a little longer does not.
double SpanScore(const ConstCurve& learnt, const ConstCurve& target) {
  const double difference =
      (learnt.endAngle - learnt.startAngle) - (target.endAngle - target.startAngle);
  if (std::abs(SignedRadians(difference)) >= 3 * std::numbers::pi / 4) return 0;
  // Learnt coverage 0.5 against 0.4 gives 0.8.
  return std::min(1.0, 1 - (learnt.coverage - target.coverage) / learnt.coverage);
}

}  // namespace

// The mean diameter is a quadratic mean: equal radii r give 2r, while 5 and 3 give 8.25. An
// ellipse's flag and angle are left for the caller to set.
Circle::Circle(PointDouble centre, double major, double minor, double ofStrength)
    : Feature(FeatureKind::kCircle),
      semiMajor(major),
      semiMinor(minor),
      meanDiameter(std::sqrt(2 * (major * major + minor * minor))) {
  location = centre, strength = ofStrength;
}

void Circle::UpdateSizeRanges(SizeRanges& ranges) const {
  ranges.circleDiameters.Widen(meanDiameter);
}

FeatureReport Circle::Report() const {
  if (!isEllipse) return {CircleReportData{ToFloat(location), semiMajor}};
  return {EllipseReportData{ToFloat(location), ReportedRotation(angle), semiMinor, semiMajor}};
}

void Circle::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                             MatchCandidates& candidates) const {
  const auto propose = [&](const Feature& other, double diameter, double score) {
    MatchCandidate candidate = CandidateWith(other);
    candidate.scale = diameter / meanDiameter, candidate.score = score;
    if (score > options.circleMinScore && ScaleAdmitted(options, candidate.scale))
      candidates.push_back(candidate);
  };
  for (const Circle& other : target.features.circles)
    propose(other, other.meanDiameter, ShapeScore(*this, other));
  if (!options.OcclusionInvariant()) return;
  // With an upper occlusion limit of 40 percent, an arc must cover at least 0.3 of its circle.
  const double leastCoverage = (1 - options.occlusionRange.second / 100.0) * 0.5;
  // An arc has no eccentricity of its own, so the score rests on how round the learnt shape is.
  for (const ConstCurve& arc : target.features.arcs)
    if (arc.coverage >= leastCoverage) propose(arc, 2 * arc.radius, Roundness(*this));
}

void Circle::CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions& options,
                                    const MatchRegion& region, FeatureList& found) const {
  target.CollectInBox(kind, region.box, found);
  if (options.OcclusionInvariant()) target.CollectInBox(FeatureKind::kArc, region.box, found);
}

void ConstCurve::UpdateSizeRanges(SizeRanges& ranges) const {
  ranges.arcDiameters.Widen(2 * radius);
}

FeatureReport ConstCurve::Report() const {
  return {ArcReportData{ToFloat(location), radius, ReportedRotation(startAngle),
                        ReportedRotation(endAngle)}};
}

void ConstCurve::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                                 MatchCandidates& candidates) const {
  const auto propose = [&](const Feature& other, double diameter, double score, double angle) {
    MatchCandidate candidate = CandidateWith(other);
    candidate.scale = diameter / (2 * radius), candidate.score = score, candidate.angle = angle;
    if (ScaleAdmitted(options, candidate.scale)) candidates.push_back(candidate);
  };
  for (const ConstCurve& arc : target.features.arcs) {
    // Turning the middle of the learnt arc onto that of the target gives the angle, so differing
    // lengths shift both ends evenly.
    if (const double score = SpanScore(*this, arc); score > 0.1)
      propose(arc, 2 * arc.radius, score, SignedRadians(arc.MiddleAngle() - MiddleAngle()));
  }
  for (const Circle& circle : target.features.circles) {
    // Admits axis ratios above about 0.84. A whole circle shows no direction, hence the unset
    // angle.
    if (SquaredEccentricity(circle) < 0.3)
      propose(circle, circle.meanDiameter, 1 - Eccentricity(circle), kUnset);
  }
}

// Circles are collected whatever the occlusion options say, as in `GenerateMatches`.
void ConstCurve::CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions&,
                                        const MatchRegion& region, FeatureList& found) const {
  target.CollectInBox(kind, region.box, found);
  target.CollectInBox(FeatureKind::kCircle, region.box, found);
}

}  // namespace GeometricMatching
