/*
 * Grows a pose hypothesis by one template feature at a time, by testing whether a target feature
 * lies to the root's target as the learnt one lies to the root. The constructor stores the learnt
 * offset in polar form; Extend binds it to one hypothesis in an Extension and picks the test by
 * the learnt kind. A pair that passes has its evidence averaged by weight into a copy of the
 * hypothesis. Refine works on a finished pose instead: it looks for the best target line, adds its
 * fit to the hypothesis in place, and moves the pose only by small steps.
 */
#include "geometricmatching/matching/relationship.h"

#include "geometricmatching/features/target_features.h"
#include "geometricmatching/matching/template_data.h"
#include "geometry/turns.h"

namespace GeometricMatching {
namespace {

constexpr auto IsFar = MatchHypothesis::IsFar;

PolarPoint SignedPolar(PointDouble vector) { return {PointLength(vector), FeatureAngle(vector)}; }

// Of circles and arcs.
std::optional<double> RadiusOf(const Feature& feature) {
  // An ellipse gives its longer half axis here, so callers that need a true circle must also ask
  // IsEllipse.
  if (feature.kind == FeatureKind::kCircle) return static_cast<const Circle&>(feature).semiMajor;
  if (feature.kind == FeatureKind::kArc) return static_cast<const ConstCurve&>(feature).radius;
  return std::nullopt;
}

bool IsEllipse(const Feature& feature) {
  return feature.kind == FeatureKind::kCircle && static_cast<const Circle&>(feature).isEllipse;
}

// Whether the box of one round feature lies in the other's, and whether that is the first.
std::pair<bool, bool> Nesting(const Feature& a, const Feature& b) {
  // Both features must have a radius. Radii 10 and 4 with an offset of (5, -6) are nested, as 6 <=
  // 6, and the positive margin says that the second is the inner one. Equal radii at one place
  // count as nested with the first not inside.
  const double margin = *RadiusOf(a) - *RadiusOf(b);
  const auto [x, y] = b.location - a.location;
  const bool nested = std::max(std::abs(x), std::abs(y)) <= std::abs(margin);
  return {nested, nested && margin < 0};
}

// Of a line, or of parallel lines.
LineSegment AxisOf(const Feature& feature) {
  // Whatever isn't a line is cast to LinearPair unchecked, so the kind must be known before the
  // call.
  return feature.kind == FeatureKind::kLine ? EndsOf(*static_cast<const Line&>(feature).segment)
                                            : static_cast<const LinearPair&>(feature).Midline();
}

// A line's is the fitted one.
PointDouble PointSeenFrom(PointDouble from, const Feature& feature) {
  if (feature.kind == FeatureKind::kParallelLines) return AxisOf(feature).FootOf(from);
  if (feature.kind != FeatureKind::kLine) return feature.location;
  const Line& line = static_cast<const Line&>(feature);
  return ProjectPointOntoLine(line.start, line.end, from);
}

std::pair<double, double> EndBearings(PointDouble from, const LineSegment& line) {
  // Ordered so that the way from first to second is clockwise and under half a turn, also across
  // zero: ends at 10 and 350 degrees come out as (350, 10).
  const double a = FeatureAngle(line.start - from), b = FeatureAngle(line.end - from);
  return SignedRadians(b - a) < 0 ? std::pair{b, a} : std::pair{a, b};
}

// By more than a quarter of the shorter one.
bool ArcsOverlap(const ConstCurve& learnt, double turn, const ConstCurve& found) {
  const double a = learnt.endAngle - learnt.startAngle, b = found.endAngle - found.startAngle;
  // How far the found arc starts after the turned learnt one, from 0 up to a full turn.
  const double lead = PositiveRadians(found.startAngle - learnt.startAngle - turn);
  // The second term is the part of the found arc that runs past the full turn into the start of
  // the learnt one. With lengths of 90 and 60 degrees and a lead of 330, the first term is 0 and
  // the second 30, which is over a quarter of 60.
  const double shared = std::clamp(a - lead, 0.0, b) + std::clamp(lead + b - kTwoPi, 0.0, a);
  return shared > 0.25 * std::min(a, b);
}

// Either of angle and scale may be kUnset, while the position is always filled in.
struct Pose {
  double angle, scale;
  PointDouble position;
};

// One hypothesis, about to take in the related feature.
struct Extension {
  // Holds references, so it must not outlive the call that builds it. In Refine, `h` is the very
  // hypothesis being changed.
  const Relationship& relationship;
  const MatchHypothesis& h;
  const Feature& rootTarget;
  TargetFeatures& target;
  const MatchOptions& options;

  // The members from here on are initialised from those above, so they have to stay below them.
  const Feature& related = *relationship.related;
  const double span = relationship.span, bearing = relationship.bearing;
  const PointDouble origin = rootTarget.location;

  // `seen` is the target's point that corresponds to the related feature's reference point. The
  // pose so far counts by the weight `w1`, and what the new feature says by `w2`.
  Pose EstimatePose(const MatchCandidate& pair, PointDouble seen, double w1, double w2) const {
    // Measured from the hypothesis' position, which may have moved off the root's target.
    const bool far = IsFar(PointLength(seen - h.position));
    Pose pose{h.HasAngle() ? h.angle : pair.angle, EstimateScale(pair, far, w1, w2), h.position};
    if (far) {
      const double turn = SignedRadians(FeatureAngle(seen - h.position) - bearing);
      // Averaged as vectors, since plain numbers fail at the wrap: 359 and 1 degrees with equal
      // weights must give 0, not 180. With `w1` at 0 the new turn alone remains.
      pose.angle = h.HasAngle() ? FeatureAngle(PolarPoint{w1 / (w1 + w2), h.angle}.Vector() +
                                               PolarPoint{w2 / (w1 + w2), turn}.Vector())
                                : turn;
    }
    // Without both there is no telling where the related feature should be, so the position stays
    // as it was.
    if (pose.angle == kUnset || pose.scale == kUnset) return pose;
    // It moves away from `seen`, so that a wrong pairing drifts off instead of crowding out the
    // right one. The final refinement makes up for that.
    const PointDouble miss =
        origin + PolarPoint{pose.scale * span, pose.angle + bearing}.Vector() - seen;
    // With equal weights and the position still at the origin, a feature expected 100 to the right
    // but seen at 98 gives a miss of 2 and moves the position 1 to the right. It is then expected
    // at 101, 3 from where it was seen.
    pose.position = origin + (w2 * miss + w1 * (h.position - origin)) / (w1 + w2);
    return pose;
  }

  double EstimateScale(const MatchCandidate& pair, bool far, double w1, double w2) const {
    const bool parallel = related.kind == FeatureKind::kParallelLines;
    // For lines the scale so far keeps its full weight, even where the caller passed 0 to let the
    // root's pose give way.
    if (parallel || related.kind == FeatureKind::kLine) w1 = h.weight;
    // A feature that lies near tells the scale by its own size alone, and counts for less.
    const double scale = far && !parallel
                             ? PointLength(pair.target->ReferencePoint(rootTarget) - origin) / span
                             : pair.scale;
    // If just one of the two scales is known, it is taken as it is; if neither is, the result
    // stays kUnset.
    if (!h.HasScale() || scale == kUnset) return h.HasScale() ? h.scale : scale;
    // With both weights 1 and scales of 1.0 and 1.2, a near feature yields 1.24 / 1.2, about 1.03,
    // where a far one yields 1.1.
    if (!far && !parallel) w2 /= 5;
    return (h.scale * w1 + scale * w2) / (w1 + w2);
  }

  bool IsAdmitted(const Pose& pose) const {
    // What isn't known yet can't break a limit, so an unset angle or scale passes.
    return (pose.angle == kUnset || AngleAdmittedRadians(options, pose.angle)) &&
           (pose.scale == kUnset || ScaleAdmitted(options, pose.scale));
  }

  void TakeIn(MatchHypothesis& of, const Pose& pose, double weight) const {
    // `of` may be `h` itself, so the pose must be worked out in full before this. It also has to
    // be stored before PlaceCorners, which is handed nothing but the learnt vectors.
    of.angle = pose.angle, of.scale = pose.scale, of.position = pose.position;
    of.PlaceCorners(relationship.root->cornerVectors);
    of.weight += weight;
    ++of.matchedCount;
  }

  std::optional<MatchHypothesis> ExtendCandidate(const MatchCandidate& pair, double score,
                                                 PointDouble seen, double weight) const {
    // The root's own pose gives way to the one that two features have together.
    const Pose pose = EstimatePose(pair, seen, h.matchedCount ? h.weight : 0, weight);
    if (!IsAdmitted(pose)) return std::nullopt;
    // A copy, because the same hypothesis may be extended by other pairs too.
    MatchHypothesis extended = h;
    TakeIn(extended, pose, weight);
    // Keeps the score from before this feature, so it must be read from `h` and not after the
    // addition below.
    extended.carriedScore = h.score;
    extended.score += pair.target->strength * score;
    return extended;
  }

  bool KeepsNesting(const Feature& partner) const {
    // Unless the learnt two are both round, there is no nesting to keep.
    if (!RadiusOf(*relationship.root->feature) || !RadiusOf(related)) return true;
    // The learnt two are round but one of the target's is not, which only a learnt arc puts up
    // with. This also guards Nesting, which reads both radii unchecked.
    if (!RadiusOf(rootTarget) || !RadiusOf(partner)) return related.kind == FeatureKind::kArc;
    return !relationship.nested ||
           Nesting(rootTarget, partner) == std::pair{true, relationship.firstInside};
  }

  bool IsBearingConsistent(const MatchCandidate& pair, PointDouble offset) const {
    // Two arcs are compared by the stretch of the circle they cover, not by the direction in which
    // their centres lie.
    if (related.kind == FeatureKind::kArc && pair.target->kind == FeatureKind::kArc) {
      return !h.HasAngle() || ArcsOverlap(static_cast<const ConstCurve&>(related), h.angle,
                                          static_cast<const ConstCurve&>(*pair.target));
    }
    // The pair's own angle must match the turn that the offset shows. A near offset has no
    // reliable direction and passes.
    return !pair.HasAngle() || !IsFar(PointLength(offset)) ||
           DirectedDifference(pair.angle, FeatureAngle(offset) - bearing) < h.AngleTolerance();
  }

  bool IsDistanceConsistent(PointDouble offset) const {
    // Without a known scale the offset sets its own, so its length can't be wrong and only the
    // direction is left to test.
    const double scale = h.HasScale() ? h.scale : PointLength(offset) / span;
    // An angle that rests on a root arc alone counts as rough; then just the lengths are compared.
    // With a span of 100, a scale of 1.1 and an offset of 108, the error is 2 whatever the
    // direction.
    const bool roughAngle =
        !h.HasAngle() || (h.matchedCount == 0 && rootTarget.kind == FeatureKind::kArc);
    const double error =
        roughAngle ? std::abs(PointLength(offset) - span * scale)
                   : PointLength(offset - PolarPoint{span * scale, h.angle + bearing}.Vector());
    // The tolerance shrinks with the part only once two features agree on its scale.
    return error <= (h.matchedCount == 0 && scale < 1 ? 1 : scale) * h.DistanceTolerance(span);
  }

  std::optional<MatchHypothesis> ByLocation(const MatchCandidate& pair) const {
    const PointDouble seen = pair.target->location;
    // Scales are compared only if both sides have one.
    const bool scalesAgree = !h.HasScale() || !pair.HasScale() ||
                             1 - ScaleAgreement(h.scale, pair.scale) < h.ScaleTolerance();
    if (!scalesAgree || !KeepsNesting(*pair.target) || !IsDistanceConsistent(seen - h.position) ||
        !IsBearingConsistent(pair, seen - h.position))
      return std::nullopt;
    return ExtendCandidate(pair, pair.score, seen, related.strength);
  }

  bool LiesAsLearnt(const LineSegment& line) const {
    const PointDouble foot = line.FootOf(origin);
    // Written as a negated `<=` so that a distance that is not a number is turned down as well.
    if (h.HasScale() &&
        !(std::abs(PointLength(foot - origin) - h.scale * span) <= h.DistanceTolerance(span)))
      return false;
    const double direction = FeatureAngle(foot - origin);
    // The foot must lie in the expected direction, and in nearly the same one when seen from the
    // hypothesis' position instead of the origin.
    if ((h.HasAngle() && DirectedDifference(direction, h.angle + bearing) > h.AngleTolerance()) ||
        DirectedDifference(direction, FeatureAngle(foot - h.position)) > h.AngleTolerance())
      return false;
    const std::pair ends = EndBearings(origin, line);
    // Turns a learnt end's bearing along with the foot. Learnt at 90 with ends at 70 and 110 and
    // found at 100 degrees, the ends are expected at 80 and 120; a target line seen from 95 to 130
    // holds the second, and one is enough. Scale doesn't matter, as only bearings are compared.
    const auto isOnLine = [&](double end) {
      return AngleInRange(SignedRadians(direction - bearing + end), ends.first, ends.second,
                          kFeatureAngleTolerance);
    };
    return isOnLine(relationship.endBearings.first) || isOnLine(relationship.endBearings.second);
  }

  ExpectedLine Expected(double fallbackAngle) const {
    return {static_cast<const Line&>(related), h, relationship.root->feature->location,
            fallbackAngle};
  }

  // Also refines the target's line.
  LineCorrespondence ScoreLine(const ExpectedLine& expected, const Line& line,
                               double toBeat = -1) const {
    // Has to come first, since the foot and the score below are taken from the line it refines.
    target.RefineLine(line);
    const PointDouble foot = EndsOf(*line.segment).FootOf(origin) - origin;
    // The foot of a near line has no reliable direction, so a 0 stands in for it and the angle is
    // left out of the score.
    const bool near = !IsFar(span);
    return ScoreLineCorrespondence(expected, {span, bearing}, line,
                                   {PointLength(foot), near ? 0 : FeatureAngle(foot)},
                                   /*ignoreAngle=*/near, toBeat);
  }

  std::optional<MatchHypothesis> ByLine(const MatchCandidate& pair) const {
    // Tested before ScoreLine, so that lines in the wrong place aren't refined for nothing.
    if (!LiesAsLearnt(AxisOf(*pair.target))) return std::nullopt;
    const LineCorrespondence fit =
        ScoreLine(Expected(pair.angle), static_cast<const Line&>(*pair.target));
    // The score counts towards the hypothesis' score, the agreement as weight in the pose. The
    // foot is taken after ScoreLine has refined the line.
    return ExtendCandidate(pair, fit.score, PointSeenFrom(origin, *pair.target), fit.agreement);
  }

  bool OverlapsUnderPose(const LineSegment& line, double turn, double scale) const {
    const auto placed = [&](PointDouble p) {
      // Turns and scales the learnt point about the root's learnt place, then sets it down at the
      // root's target.
      return origin + scale * TurnedClockwise(p - relationship.root->feature->location, turn);
    };
    const LineSegment learnt = AxisOf(related);
    return line.CoverBy({placed(learnt.start), placed(learnt.end)}).IsCovered();
  }

  std::optional<MatchHypothesis> ByParallelLines(const MatchCandidate& pair) const {
    // One-sided: at a scale of 1.0, a pair at 0.75 is dropped here, while one at 1.5 goes on and
    // is judged by its score.
    if (h.HasScale() && pair.scale / h.scale < 0.8) return std::nullopt;
    const LineSegment line = AxisOf(*pair.target);
    const PointDouble foot = line.FootOf(origin);
    const double distance = PointLength(foot - origin);
    const bool far = IsFar(distance);
    if (far && !LiesAsLearnt(line)) return std::nullopt;
    // If the lines pass near the origin, the pair's own angle serves as the turn. The 10 degree
    // test below then holds by itself, and the overlap decides.
    const double turn = far ? SignedRadians(FeatureAngle(foot - origin) - bearing) : pair.angle;
    if (DirectedDifference(pair.angle, turn) > ToRadians(10) ||
        !OverlapsUnderPose(line, turn, far ? distance / span : pair.scale))
      return std::nullopt;
    return ExtendCandidate(pair, ScaleAgreement(h.scale, pair.scale), foot, related.strength);
  }

  bool IsSmallStep(const Pose& pose) const {
    // Needs an angle and a scale on both sides. A step of 1 degree, 0.1 in scale and 1.5 in
    // position passes; 3 degrees fail whatever the rest.
    return DirectedDifference(pose.angle, h.angle) <= ToRadians(2) &&
           std::abs(pose.scale - h.scale) <= 0.2 && PointLength(pose.position - h.position) <= 2;
  }
};

}  // namespace

Relationship::Relationship(const SortedFeature& from, const Feature& to)
    : root(&from), related(&to) {
  const Feature& first = *from.feature;
  const PointDouble offset = PointSeenFrom(first.location, to) - first.location;
  span = PointLength(offset), bearing = FeatureAngle(offset);
  if (to.kind == FeatureKind::kLine || to.kind == FeatureKind::kParallelLines) {
    const LineSegment line = AxisOf(to);
    // Sorted by distance, while the bearings below are sorted by direction, so the `first` of each
    // may belong to different ends.
    endDistances = std::minmax(
        {PointLength(line.start - first.location), PointLength(line.end - first.location)});
    endBearings = EndBearings(first.location, line);
  } else if (to.kind == FeatureKind::kRectangle) {
    std::ranges::transform(static_cast<const Rectangle&>(to).EdgeMidpoints(), sideMiddles.begin(),
                           [&](PointDouble p) { return SignedPolar(p - first.location); });
  } else if (RadiusOf(first) && RadiusOf(to) && !IsEllipse(first) && !IsEllipse(to)) {
    // An ellipse's box doesn't follow from one radius. With `nested` left false, KeepsNesting asks
    // nothing of two round target features.
    std::tie(nested, firstInside) = Nesting(first, to);
  }
}

std::optional<MatchHypothesis> Relationship::Extend(const MatchHypothesis& hypothesis,
                                                    const Feature& rootTarget,
                                                    const MatchCandidate& pair,
                                                    TargetFeatures& target,
                                                    const MatchOptions& options) const {
  const Extension extension{*this, hypothesis, rootTarget, target, options};
  switch (related->kind) {
    case FeatureKind::kLine:
      return extension.ByLine(pair);
    case FeatureKind::kParallelLines:
      return extension.ByParallelLines(pair);
    default:
      return extension.ByLocation(pair);
  }
}

void Relationship::Refine(MatchHypothesis& h, const Feature& rootTarget, TargetFeatures& target,
                          const MatchOptions& options) const {
  const Extension extension{*this, h, rootTarget, target, options};
  const Line& learnt = static_cast<const Line&>(*related);
  FeatureList lines;
  // A far line is looked up by direction and foot. A near one has no usable foot bearing, so the
  // general search takes over.
  if (IsFar(span)) {
    target.CollectLinesByFoot(h.angle + learnt.angle,
                              {rootTarget.location, h.angle + bearing, h.AngleTolerance(),
                               h.scale * span, h.DistanceTolerance(span)},
                              lines);
  } else {
    CollectCandidates(h, target, options, lines);
  }
  const double shortest = learnt.ShortestPartner(options);
  const ExpectedLine expected = extension.Expected(h.angle);
  const Line* best = nullptr;
  // A line must score above this empty fit to be taken at all.
  LineCorrespondence fit{};
  for (const Feature* feature : lines) {
    const Line& line = static_cast<const Line&>(*feature);
    // Most are too short, which is the quickest to tell.
    if (line.length < shortest || !learnt.AdmitsTurn(line, options) ||
        (IsFar(span) && !extension.LiesAsLearnt(AxisOf(line))))
      continue;
    // The best score so far goes along as the one to beat.
    const LineCorrespondence own = extension.ScoreLine(expected, line, fit.score);
    if (own.score > fit.score) best = &line, fit = own;
  }
  if (!best) {
    // A line that isn't found still adds its weight but no line score, and the heavier hypothesis
    // is moved less by later lines.
    h.weight += related->strength;
    return;
  }
  h.lineScoreSum += fit.agreement;
  h.projectedLength += fit.projectedLength;
  // Weighted by length: 100 at half coverage and 50 at full give 100 covered of 150.
  h.coveredLength += fit.coverage * fit.projectedLength;
  // The sums above keep a line without agreement, but it has no weight to move the pose with.
  if (!(fit.agreement > 0)) return;
  const Pose pose =
      extension.EstimatePose(learnt.CandidateWith(*best), PointSeenFrom(rootTarget.location, *best),
                             h.weight, fit.agreement);
  // A larger step is dropped whole: pose, weight and matched count stay, while the line's share in
  // the sums remains.
  if (extension.IsSmallStep(pose) && extension.IsAdmitted(pose))
    extension.TakeIn(h, pose, fit.agreement);
}

}  // namespace GeometricMatching
