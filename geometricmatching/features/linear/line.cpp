/*
 * Turns the long enough straight segments of a curve into lines, sharpens them by a fit to the
 * curve's points, and weeds out those that merely follow a circle or an arc or repeat another
 * line. Learnt lines then propose poses against a target's lines and score how well the two agree.
 * The strength carries a line's state between these steps: -1 before the fit, 0 for a duplicate or
 * a hopeless fit, else a quality up to 1. The fit moves the ends, centre and length, while the
 * duplicate test and the scoring go back to the segment's own ends.
 */
#include "geometricmatching/features/linear/common.h"
#include "geometricmatching/features/target_features.h"
#include "geometry/fits/line_fit.h"
#include "geometry/turns.h"

namespace GeometricMatching {
namespace {

bool LinesDuplicate(const Line& a, const Line& b) {
  constexpr double kLargestAngle = ToRadians(2), kLargestMeanDistance = 1.5;
  if (UndirectedDifference(a.angle, b.angle) > kLargestAngle) return false;
  const LineSegment first = EndsOf(*a.segment), second = EndsOf(*b.segment);
  // The mean lets one end stray further than the other: distances of 1 and 1.9 average 1.45 and
  // pass, 1 and 2 reach the limit and fail.
  return first.IsFacing(second) &&
         (first.DistanceTo(second.start) + first.DistanceTo(second.end)) / 2 < kLargestMeanDistance;
}

bool EndsLieOnCircle(const Line& line, PointDouble centre, double radius) {
  constexpr double kTolerance = 5;
  return std::abs(PointLength(line.start - centre) - radius) <= kTolerance &&
         std::abs(PointLength(line.end - centre) - radius) <= kTolerance;
}

// A wide arc goes by the middle of the line, as the ends of a chord may lie just beyond its own.
bool IsLineOnArc(const Line& line, const ConstCurve& arc) {
  if (!EndsLieOnCircle(line, arc.location, arc.radius)) return false;
  const auto bearing = [&](PointDouble p) { return FeatureAngle(p - arc.location); };
  const double span = arc.endAngle - arc.startAngle;
  // With a span of 270 degrees, a middle 200 degrees past the arc's start lies on it and one at
  // 300 does not. Signed differences would wrap on so wide an arc, so they serve the narrower ones
  // below.
  if (span >= std::numbers::pi)
    return PositiveRadians(bearing(line.centre) - arc.startAngle) <= span;
  return SignedRadians(bearing(line.start) - arc.startAngle) > 0 &&
         SignedRadians(arc.endAngle - bearing(line.end)) > 0;
}

// Keeps centre and length in step with the ends. The location is left alone, so it stays at the
// segment's middle after a fit.
void SetEnds(Line& line, LineSegment ends) {
  line.start = ends.start, line.end = ends.end;
  line.centre = ends.Middle(), line.length = ends.Length();
}

}  // namespace

// Keeps a pointer to the segment, which must therefore outlive the line and stay in place.
// `fittedAngle` starts with the segment's direction, which `angle` drops.
Line::Line(const PolylineSegmentData& of)
    : Feature(FeatureKind::kLine),
      segment(&of),
      angle(UndirectedRadians(of.angle)),
      fittedAngle(of.angle) {
  SetEnds(*this, EndsOf(of));
  location = centre;
  strength = -1;
}

void ExtractLines(const ModelCurve& curve, FeatureContainers& features,
                  const ExtractionOptionsTable& table) {
  if (!table.lines) return;
  for (const PolylineSegmentData& segment : curve.segments) {
    if (!table.lines->lengthCheck(segment.length)) continue;
    Line& line = features.lines.emplace_back(segment);
    if (table.learning) RefineLineByFit(line);
  }
}

void RefineLineByFit(Line& line) {
  constexpr LineFitOptions kOptions{.minimumScore = 750, .pixelRadius = 3, .maxIterations = 2000};
  constexpr double kUnfittedStrength = 0.1;
  if (line.IsRefined()) return;
  const PolylineSegmentData& segment = *line.segment;
  auto points = ToFloats(PointsBetween(*segment.curve, segment.start, segment.end));
  points.pop_back();  // it belongs to the next segment
  LineFit fit;
  if (!HasFoundLine(FitLineImpl(points, kOptions, fit)) || !fit.valid) {
    // The line keeps the segment's ends, and a strength of 0 or more marks it as refined, so the
    // fit is not tried again.
    line.strength = kUnfittedStrength;
    return;
  }
  SetEnds(line, {ToDouble(fit.segment.start), ToDouble(fit.segment.end)});
  line.fittedAngle = PositiveRadians(FeatureAngle(line.end - line.start));
  // The squared error if all points lay a full radius off. For 20 points that is 180, so an error
  // of 6 gives 1 - 36 / 180 = 0.8. The floor of 0 below keeps a poor fit from reading as
  // unrefined.
  const double worstSum = double(kOptions.pixelRadius) * kOptions.pixelRadius * points.size();
  line.strength = std::max(0.0, 1 - fit.error * fit.error / worstSum);
}

void RemoveLinesOnArcs(std::vector<Line>& lines, size_t firstLine, std::span<const Circle> circles,
                       std::span<const ConstCurve> arcs) {
  const auto isCurved = [&](const Line& line) {
    const auto onCircle = [&](auto& it) {
      return EndsLieOnCircle(line, it.location, it.semiMajor);
    };
    const auto onArc = [&](auto& it) { return IsLineOnArc(line, it); };
    return std::ranges::any_of(circles, onCircle) || std::ranges::any_of(arcs, onArc);
  };
  // The remaining lines move down in their order, so pointers to lines from `firstLine` on do not
  // survive this.
  lines.erase(std::remove_if(lines.begin() + firstLine, lines.end(), isCurved), lines.end());
}

void SuppressDuplicateLines(std::span<Line> lines, size_t firstNew) {
  for (size_t i = 0; i < lines.size(); ++i) {
    Line& a = lines[i];
    if (a.strength == 0) continue;
    for (Line& b : lines.subspan(std::max(i + 1, firstNew))) {
      // On equal strengths the earlier line stays.
      if (LinesDuplicate(a, b)) (b.strength <= a.strength ? b : a).strength = 0;
    }
  }
}

// Lines that are unrefined, or whose fit failed, fall short by their strength of -1 or 0.1.
bool IsSalientLine(const Line& line) { return line.strength > 0.8 && line.length > 37.5; }

ExpectedLine::ExpectedLine(const Line& learnt, const MatchResult& pose, PointDouble reference,
                           double fallbackAngle)
    : angle(pose.HasAngle() ? pose.angle : fallbackAngle), scale(pose.scale) {
  // Without a scale the ends stay unset, and scoring goes by the angle alone.
  if (!pose.HasScale()) return;
  const auto placed = [&](const PointDouble* p) {
    return scale * TurnedClockwise(*p - reference, angle) + pose.position;
  };
  ends = {placed(learnt.segment->start), placed(learnt.segment->end)};
}

LineCorrespondence ScoreLineCorrespondence(const ExpectedLine& expected, PolarPoint learntFoot,
                                           const Line& target, PolarPoint targetFoot,
                                           bool ignoreAngle, double toBeat) {
  constexpr double kWorstAngle = ToRadians(22), kWorstDistance = 10;
  const double scale = expected.scale;
  // Falls evenly from 1 to 0 at the worst angle, so 11 degrees off gives 0.5.
  const double byAngle =
      std::max(0.0, 1 - DirectedDifference(expected.angle + learntFoot.angle, targetFoot.angle) /
                            kWorstAngle);
  if (scale == kUnset) {
    return ignoreAngle ? LineCorrespondence{}
                       : LineCorrespondence{.score = byAngle, .agreement = byAngle};
  }
  const double miss = std::abs(scale * learntFoot.radius - targetFoot.radius);
  // Shrinking tightens the tolerance, enlarging does not loosen it. A foot learnt at 40 is
  // expected at 20 under scale 0.5; found at 22 it misses by 2 of 5, which gives 0.6.
  const double byDistance = std::max(0.0, 1 - miss / (kWorstDistance * std::min(scale, 1.0)));
  const auto scoreFor = [&](double coverage) {
    return ignoreAngle ? 0.75 * coverage + 0.25 * byDistance
                       : 0.5 * coverage + 0.25 * byDistance + 0.25 * byAngle;
  };
  // Full coverage bounds the score from above, so a hopeless target is dropped before its coverage
  // is worked out. The default of -1 never stops here, as the terms are not negative.
  if (scoreFor(/*coverage=*/1) <= toBeat) return {};

  const double coverage = expected.ends.CoverBy(EndsOf(*target.segment)).covered;
  return {scoreFor(coverage), coverage, ignoreAngle ? 0 : (byAngle + byDistance) / 2,
          expected.ends.Length()};
}

PointDouble Line::ReferencePoint(const Feature& other) const {
  return EndsOf(*segment).FootOf(other.location);
}

void Line::UpdateSizeRanges(SizeRanges& ranges) const { ranges.lineLengths.Widen(length); }

FeatureReport Line::Report() const {
  return {LineReportData{ToFloat(*segment->start), ToFloat(*segment->end), length,
                         ReportedRotation(angle)}};
}

// An admitted occlusion of up to 20 percent and a smallest scale of 0.9 ask 0.8 * 0.9 * 0.67 *
// 100, about 48, of a partner for a line of length 100. Short lines still need a partner of 15.
double Line::ShortestPartner(const MatchOptions& options) const {
  constexpr double kShortestLine = 15, kLeastShare = 0.67;
  const double visible = (100.0 - options.occlusionRange.second) / 100;
  return std::max(kShortestLine, visible * options.scaleRange.first * kLeastShare * length);
}

bool Line::AdmitsTurn(const Line& other, const MatchOptions& options) const {
  return std::ranges::any_of(kHalfTurns, [&](double turn) {
    return AngleAdmittedRadians(options, SignedRadians(other.angle - angle + turn));
  });
}

void Line::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                           MatchCandidates& candidates) const {
  const double shortest = ShortestPartner(options);
  for (const Line& other : target.lines) {
    // Line angles are undirected, so one partner can yield two candidates half a turn apart.
    if (other.length >= shortest)
      ProposeTurns(CandidateWith(other), other.angle - angle, kHalfTurns, options, candidates);
  }
}

void Line::CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions&,
                                  const MatchRegion& region, FeatureList& found) const {
  target.CollectByProjectedAngle(kind, region, angle, found);
}

}  // namespace GeometricMatching
