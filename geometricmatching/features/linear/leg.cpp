// The end of a bar: two parallel sides, and a base that closes them at one end.
//
//   farEnd1 *--------------- * crossing1
//                            |
//             angle <--      * location
//                            |
//   farEnd2 *--------------- * crossing2
//
// Real sides and bases are cut short by round corners, or run on, so the crossings are those of the
// straight lines through them.

#include "frame/objects/atomic_vector.h"
#include "frame/parallel.h"
#include "geometricmatching/features/linear/common.h"
#include "geometricmatching/features/point_grid.h"
#include "geometricmatching/features/target_features.h"

namespace GeometricMatching {
namespace {

constexpr double kLargestSlant = ToRadians(20);
// As shares of the way between the crossings: how much of it the base covers, and by how much the
// base runs on beyond it.
constexpr double kLeastCover = 0.3, kMostOverhang = 0.1;

double MeanSideLength(const ParallelLines& sides) {
  return (sides.first->length + sides.second->length) / 2;
}

// 1 for those segments of an admitted length that reach between the sides.
KERNEL void FlagBases(const LineSegment* segments, const double* lengths, size_t count,
                      double shortest, double longest, LineSegment side1, LineSegment side2,
                      uint8_t* flags) {
  LANES for (size_t i = 0; i < count; ++i) flags[i] = (lengths[i] >= shortest) &
                                                      (lengths[i] <= longest) &
                                                      ReachesBetween(segments[i], side1, side2);
}

// By how much the base is off a right angle to the sides.
double SlantOf(const PolylineSegmentData& base, const ParallelLines& sides) {
  return UndirectedDifference(base.angle, sides.angle - kQuarterTurn);
}

// A bar may be much longer than wide, or the reverse.
bool IsRatioAdmitted(double widthByLength, const LegOptions& options) {
  return widthByLength >= options.minRatio && widthByLength < 1 / options.minRatio;
}

bool LegPairAdmissible(const ParallelLines& sides, const LegOptions& options) {
  constexpr double kLeastOverlap = 0.25;
  return sides.overlaps && sides.overlapRatio >= kLeastOverlap &&
         options.pairDistanceCheck(sides.separation) && options.pairAngleCheck(sides.angle) &&
         IsRatioAdmitted(sides.separation / MeanSideLength(sides), options);
}

// From the far end of the side to where the line through the base crosses it. Nothing for a side
// that stops short of the crossing, or runs past it, by too much.
std::optional<LineSegment> SideUpTo(LineSegment base, const PolylineSegmentData& side,
                                    double meanLength) {
  constexpr double kMostShort = 0.4, kMostPast = 0.1;  // of the mean length, and of its own
  const PointDouble crossing = Intersection(EndsOf(side), base);
  const double toStart = PointLength(*side.start - crossing);
  const double toEnd = PointLength(*side.end - crossing);
  const auto [nearer, farther] = std::minmax(toStart, toEnd);
  const bool runsPast = farther < side.length;
  if (!(nearer <= kMostShort * meanLength)) return {};
  if (runsPast && nearer > kMostPast * side.length) return {};
  return LineSegment{toStart < toEnd ? *side.end : *side.start, crossing};
}

// A cover or overhang that is just admitted counts as `scoreAtLimit`.
double StrengthOf(SegmentCover cover, double slant, const LegOptions& options) {
  const double penalty = 1 - options.scoreAtLimit;
  const double coverScore = 1 - penalty * (1 - cover.covered) / (1 - kLeastCover);
  const double overhangScore = 1 - penalty * cover.overhang / kMostOverhang;
  const double squareness = 1 - slant / (kQuarterTurn / 2);
  return 0.75 * (0.7 * coverScore + 0.3 * overhangScore) + 0.25 * squareness;
}

// Appends the leg that the three make, if any.
void MakeLegFromSegments(const ParallelLines& sides, const PolylineSegmentData& base,
                         const LegOptions& options, std::vector<Leg>& legs) {
  const double length = MeanSideLength(sides);
  auto side1 = SideUpTo(EndsOf(base), *sides.first, length);
  if (!side1) return;
  auto side2 = SideUpTo(EndsOf(base), *sides.second, length);
  if (!side2) return;

  const double width =
      (sides.SecondLine().DistanceTo(side1->end) + sides.FirstLine().DistanceTo(side2->end)) / 2;
  if (!options.widthCheck(width) || !IsRatioAdmitted(width / length, options)) return;
  const SegmentCover cover = LineSegment{side1->end, side2->end}.CoverBy(EndsOf(base));
  if (!(base.length / width >= kLeastCover && cover.covered > kLeastCover &&
        cover.overhang < kMostOverhang))
    return;

  // Along the parallel lines, towards the far ends.
  const LineSegment axis = MidlineOf(*side1, *side2);
  const bool opposite =
      DirectedDifference(sides.angle, FeatureAngle(axis.start - axis.end)) > kQuarterTurn;
  const double angle = opposite ? SignedRadians(sides.angle + std::numbers::pi) : sides.angle;
  const bool sidesAgree = DirectedDifference(side1->Angle(), side2->Angle()) < kQuarterTurn;
  if (!options.angleCheck(angle) || !sidesAgree) return;

  if (side1->SideOf(side2->end) <= 0) std::swap(side1, side2);  // into the order of the drawing
  Leg& leg = legs.emplace_back();
  leg.farEnd1 = side1->start;
  leg.crossing1 = side1->end;
  leg.crossing2 = side2->end;
  leg.farEnd2 = side2->start;
  leg.location = axis.end;
  leg.width = width;
  leg.length = length;
  leg.angle = angle;
  leg.parallelLines = &sides;
  leg.strength = StrengthOf(cover, SlantOf(base, sides), options);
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

void ExtractLegsAlongCurves(FeatureContainers& features, size_t firstParallelLines,
                            const ExtractionOptionsTable& table) {
  if (!table.legs) return;
  for (const ParallelLines& sides : std::views::drop(features.parallelLines, firstParallelLines)) {
    if (!LegPairAdmissible(sides, *table.legs)) continue;
    const ModelCurve& curve = *sides.first->curve;  // the second side's, too
    const PolylineSegmentData* second =
        sides.reversed ? &GetReversedSegment(*sides.second) : sides.second;
    const size_t count = curve.segments.size();
    size_t from = std::min(sides.first, second) - curve.segments.data();
    size_t to = std::max(sides.first, second) - curve.segments.data();
    if (curve.closed && count < 2 * (to - from)) std::swap(from, to);  // the shorter way round
    for (size_t i = from; i != to; i = (i + 1) % count) {  // the base lies between the sides
      if (SlantOf(curve.segments[i], sides) <= kLargestSlant)
        MakeLegFromSegments(sides, curve.segments[i], *table.legs, features.legs);
    }
  }
  SuppressDuplicateLegs(features.legs);
}

void ExtractLegsByDirection(FeatureContainers& features, const ExtractionOptionsTable& table) {
  // Of the separation. The width may differ from it by a quarter, as the sides are not quite
  // parallel, and a slanting base that overhangs is up to 1.2 times as long as that.
  constexpr double kShortestBase = 0.75 * kLeastCover, kLongestBase = 1.25 * 1.2;
  if (!table.legs) return;
  const auto index = SegmentsByAngle(features.curves, kLargestSlant,
                                     [](auto& segment) { return segment.length > 0; });
  std::vector<LineSegment> ends;  // of the index's entries, side by side in memory
  std::vector<double> lengths;
  for (const auto& entry : index.Padded())
    ends.push_back(EndsOf(*entry.item)), lengths.push_back(entry.item->length);
  OVRAAtomicVector<Leg> found;
  const auto findLegs = [&](int begin, int end) {
    std::vector<Leg> legs;
    std::vector<uint8_t> fits(ends.size());
    for (int i = begin; i < end; ++i) {
      const ParallelLines& sides = features.parallelLines[i];
      if (!LegPairAdmissible(sides, *table.legs)) continue;
      const double across = UndirectedRadians(sides.angle + kQuarterTurn);
      const auto near = index.Between(across - kLargestSlant, across + kLargestSlant);
      const size_t first = near.data() - index.Padded().data();
      FlagBases(ends.data() + first, lengths.data() + first, near.size(),
                kShortestBase * sides.separation, kLongestBase * sides.separation,
                sides.FirstLine(), sides.SecondLine(), fits.data());
      for (size_t k = 0; k < near.size(); ++k)
        if (fits[k]) MakeLegFromSegments(sides, *near[k].item, *table.legs, legs);
    }
    found.Append(begin, std::move(legs));
  };
  constexpr size_t kWorkOfABase = 6;  // most are too short or too long
  ParallelRows(int(features.parallelLines.size()), kWorkOfABase * index.Base().size(), findLegs,
               WorkClass::kMatching);
  features.legs = found.Take();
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

void Leg::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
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
