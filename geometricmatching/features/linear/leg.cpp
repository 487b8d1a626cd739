#include "geometricmatching/features/linear/common.h"
#include "geometricmatching/features/point_grid.h"
#include "geometricmatching/models/target_model.h"

namespace GeometricMatching {
namespace {

// Between the perpendicular of the sides and the segment that closes them.
constexpr double kLargestSlant = ToRadians(20);

double MeanSideLength(const ParallelLines& sides) {
  return (sides.first->length + sides.second->length) / 2;
}

double SlantOf(const PolylineSegmentData& base, const ParallelLines& sides) {
  return UndirectedDifference(base.angle, sides.angle - kQuarterTurn);
}

bool RatioAdmitted(double ratio, const LegOptions& options) {
  return ratio >= options.minRatio && ratio < 1 / options.minRatio;
}

bool LegPairAdmissible(const ParallelLines& sides, const LegOptions& options) {
  constexpr double kLeastOverlap = 0.25;
  return sides.overlaps && sides.overlapRatio >= kLeastOverlap &&
         options.pairDistanceCheck(sides.separation) && options.pairAngleCheck(sides.angle) &&
         RatioAdmitted(sides.separation / MeanSideLength(sides), options);
}

// From the far end of the side to where the base crosses it, if that is near the other end.
std::optional<LineSegment> SideUpTo(LineSegment base, const PolylineSegmentData& side,
                                    double meanLength) {
  constexpr double kMostInside = 0.1, kMostOutside = 0.4;
  const PointDouble crossing = Intersection(EndsOf(side), base);
  const double toStart = PointLength(*side.start - crossing);
  const double toEnd = PointLength(*side.end - crossing);
  const auto [nearer, farther] = std::minmax(toStart, toEnd);
  if (!(nearer <= kMostOutside * meanLength)) return {};
  if (farther < side.length && nearer > kMostInside * side.length) return {};
  return LineSegment{toStart < toEnd ? *side.end : *side.start, crossing};
}

void MakeLegFromSegments(const ParallelLines& sides, const PolylineSegmentData& base,
                         const LegOptions& options, std::vector<Leg>& legs) {
  constexpr double kLeastCover = 0.3, kMostOverhang = 0.1;
  Leg leg;
  leg.parallelLines = &sides, leg.length = MeanSideLength(sides);
  auto a = SideUpTo(EndsOf(base), *sides.first, leg.length);
  if (!a) return;
  auto b = SideUpTo(EndsOf(base), *sides.second, leg.length);
  if (!b) return;

  leg.width = (sides.SecondLine().DistanceTo(a->end) + sides.FirstLine().DistanceTo(b->end)) / 2;
  if (!options.widthCheck(leg.width) || !RatioAdmitted(leg.width / leg.length, options)) return;
  const auto [covered, overhang] = LineSegment{a->end, b->end}.CoverBy(EndsOf(base));
  if (!(base.length / leg.width >= kLeastCover && covered > kLeastCover &&
        overhang < kMostOverhang))
    return;

  const LineSegment axis = MidlineOf(*a, *b);
  const bool opposite =
      DirectedDifference(sides.angle, FeatureAngle(axis.start - axis.end)) > kQuarterTurn;
  leg.location = axis.end;
  leg.angle = opposite ? SignedRadians(sides.angle + std::numbers::pi) : sides.angle;
  if (!options.angleCheck(leg.angle) || DirectedDifference(a->Angle(), b->Angle()) >= kQuarterTurn)
    return;

  if (a->SideOf(b->end) <= 0) std::swap(a, b);
  leg.farEnd1 = a->start, leg.crossing1 = a->end, leg.crossing2 = b->end, leg.farEnd2 = b->start;
  const double penalty = 1 - options.coverageWeight;
  const double fit = 0.7 * (1 - penalty * (1 - covered) / (1 - kLeastCover)) +
                     0.3 * (1 - penalty * overhang / kMostOverhang);
  leg.strength = 0.75 * fit + 0.25 * (1 - SlantOf(base, sides) / (kQuarterTurn / 2));
  legs.push_back(leg);
}

// Sides from one curve count for more than strength.
void SuppressDuplicateLegs(std::vector<Leg>& legs) {
  constexpr double kReach = 5, kLargestAngle = ToRadians(20);
  const auto same = [&](const Leg& a, const Leg& b) {
    return SquaredLength(a.location - b.location) <= kReach * kReach &&
           DirectedDifference(b.angle, a.angle) <= kLargestAngle;
  };
  const auto rank = [](const Leg& leg) {
    return std::pair(leg.parallelLines->first->curve == leg.parallelLines->second->curve,
                     leg.strength);
  };
  MergeDuplicates(legs, kReach, same, [&](auto& a, auto& b) { return rank(a) > rank(b); });
}

}  // namespace

void ExtractLegsAlongCurves(FeatureContainers& features, size_t firstPair,
                            const ExtractionOptionsTable& table) {
  if (!table.legs) return;
  for (const ParallelLines& sides : std::views::drop(features.parallelLines, firstPair)) {
    if (!LegPairAdmissible(sides, *table.legs)) continue;
    const ModelCurve& curve = *sides.first->curve;
    const PolylineSegmentData* second =
        sides.reversed ? &GetReversedSegment(*sides.second) : sides.second;
    const size_t count = curve.segments.size();
    size_t from = std::min(sides.first, second) - curve.segments.data();
    size_t to = std::max(sides.first, second) - curve.segments.data();
    if (curve.closed && count < 2 * (to - from)) std::swap(from, to);  // the shorter way round
    for (size_t i = from; i != to; i = (i + 1) % count) {
      if (SlantOf(curve.segments[i], sides) <= kLargestSlant)
        MakeLegFromSegments(sides, curve.segments[i], *table.legs, features.legs);
    }
  }
  SuppressDuplicateLegs(features.legs);
}

void ExtractLegsByDirection(FeatureContainers& features, const ExtractionOptionsTable& table) {
  constexpr double kShortestBase = 0.75 * 0.3, kLongestBase = 1.2 * 1.25;  // of the separation
  if (!table.legs) return;
  const auto index = SegmentsByAngle(features.curves, kLargestSlant,
                                     [](auto& segment) { return segment.length > 0; });
  for (const ParallelLines& sides : features.parallelLines) {
    if (!LegPairAdmissible(sides, *table.legs)) continue;
    const double across = UndirectedRadians(sides.angle + kQuarterTurn);
    const LineSegment a = sides.FirstLine(), b = sides.SecondLine();
    for (const auto& [key, base] : index.Between(across - kLargestSlant, across + kLargestSlant)) {
      if (base->length >= kShortestBase * sides.separation &&
          base->length <= kLongestBase * sides.separation && ReachesBetween(EndsOf(*base), a, b))
        MakeLegFromSegments(sides, *base, *table.legs, features.legs);
    }
  }
  SuppressDuplicateLegs(features.legs);
}

void Leg::UpdateSizeRanges(SizeRanges& ranges) const {
  ranges.legs.widthRange.Widen(width);
  ranges.legs.pairDistanceRange.Widen(parallelLines->separation);
  ranges.legs.legAngles.set(AngleToMaskBit(angle));
  AddAngleBothDirections(ranges.legs.pairAngles, parallelLines->angle);
  parallelLines->UpdateSizeRanges(ranges);
}

FeatureReport Leg::Report() const {
  return {
      LegReportData{ToFloat(location),
                    {ToFloat(farEnd1), ToFloat(crossing1), ToFloat(crossing2), ToFloat(farEnd2)},
                    ReportedRotation(angle),
                    length,
                    width}};
}

void Leg::GenerateMatches(const TargetModelData& target, const MatchOptions& options,
                          MatchCandidates& candidates) const {
  for (const Leg& other : target.features.legs) {
    MatchCandidate candidate = CandidateWith(other);
    candidate.scale = other.width / width;
    candidate.angle = SignedRadians(other.angle - angle);
    if (!ScaleAdmitted(options, candidate.scale) || !AngleAdmittedRadians(options, candidate.angle))
      continue;
    const auto share = [&](PointDouble found, PointDouble learnt) {
      return std::min(1.0, PointLength(found) / (PointLength(learnt) * candidate.scale));
    };
    candidate.score = 0.5 * share(other.crossing1 - other.farEnd1, crossing1 - farEnd1) +
                      0.5 * share(other.crossing2 - other.farEnd2, crossing2 - farEnd2);
    candidates.push_back(candidate);
  }
}

}  // namespace GeometricMatching
