/*
 * Proposes poses for a learnt rectangle, both from whole rectangles in the target and from legs,
 * which may be all that shows of a partly hidden one. Each candidate first gets a scale, then a
 * score from comparing areas, and only those that pass get an angle and are kept. UpdateSizeRanges
 * runs before a search and tells the extraction what to look for, including the parallel lines
 * that rectangles are built from.
 */
#include "geometricmatching/features/linear/common.h"
#include "geometricmatching/features/target_features.h"
#include "geometry/turns.h"

namespace GeometricMatching {
namespace {

// A rectangle of 100 by 90 has a ratio of 1.11, so which side is the long one is uncertain and
// four turns are tried; 100 by 60 gets two.
std::span<const double> TurnsOf(const Rectangle& rectangle) {
  constexpr double kNearlySquare = 1.2;
  if (rectangle.longSide / rectangle.shortSide < kNearlySquare) return kQuarterTurns;
  return kHalfTurns;
}

// Scores the candidate by how near the ratio of two areas is to 1.
bool Agrees(MatchCandidate& candidate, double areaRatio, const MatchOptions& options) {
  // Ratios of 0.8 and 1.25 both score 0.8. The caller must have set the scale already, as it is
  // checked here too.
  candidate.score = std::min(areaRatio, 1 / areaRatio);
  return candidate.score >= options.rectangleMinScore && ScaleAdmitted(options, candidate.scale);
}

double ScaledArea(const Rectangle& rectangle, double scale) {
  return rectangle.shortSide * rectangle.longSide * scale * scale;
}

void ProposeFromRectangle(const Rectangle& learnt, const Rectangle& other,
                          const MatchOptions& options, MatchCandidates& candidates) {
  MatchCandidate candidate = learnt.CandidateWith(other);
  candidate.scale = other.Size() / learnt.Size();
  // The learnt area is taken at the candidate's scale, so the score reflects a difference in shape
  // rather than in size.
  if (Agrees(candidate, ScaledArea(other, 1) / ScaledArea(learnt, candidate.scale), options)) {
    ProposeTurns(candidate, other.orientation - learnt.orientation, TurnsOf(learnt), options,
                 candidates);
  }
}

// Takes the base of the leg for side `k`.
void ProposeFromLegSide(const Rectangle& learnt, int k, const Leg& leg, const MatchOptions& options,
                        MatchCandidates& candidates) {
  const LineSegment side = learnt.Side(k);
  MatchCandidate candidate = learnt.CandidateWith(leg);
  candidate.scale = leg.width / side.Length();
  // The neighbours of side `k` are averaged, as they may differ a little. The index runs up to 6
  // here, so Side has to wrap round after 3.
  const double depth = (learnt.Side(k + 3).Length() + learnt.Side(k + 1).Length()) / 2;
  // For a box of 100 by 60 and a leg 60 wide, the short sides give a scale of 1 and a score of 1.
  // The long sides give 0.6 and a score of 0.36.
  if (!Agrees(candidate, depth * side.Length() / ScaledArea(learnt, candidate.scale), options))
    return;
  candidate.angle = SignedRadians(FeatureAngle(leg.crossing2 - leg.crossing1) - side.Angle());
  // Goes from the leg's base to the centre, so it needs the angle and scale set above. With a
  // learnt centre 50 from the side, scale 1 and no turn, a leg at (200, 230) puts it at (250,
  // 230).
  candidate.position =
      leg.location +
      candidate.scale * TurnedClockwise(learnt.location - side.Middle(), candidate.angle);
  if (AngleAdmittedRadians(options, candidate.angle)) candidates.push_back(candidate);
}

}  // namespace

void Rectangle::UpdateSizeRanges(SizeRanges& ranges) const {
  constexpr double kTolerance = ToRadians(10);
  // Virtual rectangles leave all the ranges as they are.
  if (IsVirtual()) return;
  RectangleStatistics& statistics = ranges.rectangles;
  statistics.longSideRange.Widen(longSide);
  statistics.shortSideRange.Widen(shortSide);
  // The target's rectangle may come out in any of these orientations, so each one is marked.
  for (const double turn : TurnsOf(*this))
    statistics.orientationMask.set(AngleToMaskBit(orientation + turn));
  for (const ParallelLines* sides : sourcePairs) {
    statistics.separationRange.Widen(sides->separation);
    AddAngleRangeBothDirections(statistics.pairDirectionMask, sides->angle - kTolerance,
                                sides->angle + kTolerance);
    // The sides have to be extracted as parallel lines before a rectangle can be made of them.
    UpdateParallelLinesSizeDataAround(ranges.parallelLines, *sides, kTolerance);
  }
}

FeatureReport Rectangle::Report() const {
  RectangleReportData record{
      ToFloat(location), {}, ReportedRotation(orientation), longSide, shortSide};
  std::ranges::transform(corners, record.corners, ToFloat);
  return {record};
}

void Rectangle::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                                MatchCandidates& candidates) const {
  for (const Rectangle& other : target.features.rectangles)
    ProposeFromRectangle(*this, other, options, candidates);
  for (const Leg& leg : target.features.legs) {
    // Nothing tells which side the leg's base is, so all four are tried and the score and angle
    // sort them out.
    for (int k = 0; k < 4; ++k) ProposeFromLegSide(*this, k, leg, options, candidates);
  }
}

void Rectangle::CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions&,
                                       const MatchRegion& region, FeatureList& found) const {
  target.CollectInBox(kind, region.centreBox, found);
  // A leg lies at a side and not at the centre, so it is sought in the whole box.
  target.CollectInBox(FeatureKind::kLeg, region.box, found);
}

}  // namespace GeometricMatching
