/*
 * Makes corners from pairs of straight segments and matches them by opening angle. A real corner
 * sits where its first segment ends; a virtual one sits where two segments that are not neighbours
 * would meet if drawn on. A strength of 0 marks a corner as suppressed: it stays in its list, so
 * addresses and indices hold. Absorb marks segments as used, and SuppressCornersOfUsedSegments
 * acts on those marks, so it has to run after them.
 */
#include "geometricmatching/features/corner.h"

#include "geometricmatching/features/point_grid.h"
#include "geometricmatching/features/target_features.h"

namespace GeometricMatching {
namespace {

using std::numbers::pi;
using Segment = PolylineSegmentData;

constexpr double kShortestArm = 15, kShortestVirtualArm = 5;
constexpr double kSameDirection = ToRadians(4);
constexpr double kSamePlace = 5;
constexpr double kOpeningTolerance = 0.25;

double DistanceFromEnds(const Segment& segment, PointDouble point) {
  return std::min(PointLength(*segment.end - point), PointLength(*segment.start - point));
}

// Long arms that reach up to the corner are best.
double CornerStrength(const Segment& a, const Segment& b, PointDouble location) {
  // Virtual corners accept arms from 5 up, so one with an arm shorter than 15 can exist but has no
  // strength.
  if (a.length < kShortestArm || b.length < kShortestArm) return 0;
  const auto nearness = [&](const Segment& s) {
    return 1 - DistanceFromEnds(s, location) / s.length;
  };
  const auto reach = [](const Segment& s) { return std::min(1.0, 0.02 * s.length); };
  // Nearness and reach each give up to a half. Arms of 25 and 50 that both end at the corner get
  // 0.5 + (0.5 + 1) * 0.25 = 0.875; reach is full from a length of 50.
  return (nearness(b) + nearness(a)) * 0.25 + (reach(b) + reach(a)) * 0.25;
}

bool EndsNearer(const Segment& segment, PointDouble point) {
  return SquaredLength(*segment.end - point) < SquaredLength(*segment.start - point);
}

// Neither segment may have to be drawn on by more than its length.
std::optional<Corner> VirtualCornerOf(const Segment& a, const Segment& b) {
  // A cheap test before the intersection. A meeting point within one length of an end lies at most
  // two lengths from the start, so starts further apart than this can't qualify: lengths 10 and 20
  // allow 61, with 1 to spare.
  const double reach = 2 * (a.length + b.length) + 1;
  if (SquaredLength(*a.start - *b.start) > reach * reach) return std::nullopt;
  // Nearly parallel lines meet far away or at a point that shifts widely with small errors.
  if (UndirectedDifference(a.angle, b.angle) < kSameDirection) return std::nullopt;
  const PointDouble point = Intersection(EndsOf(a), EndsOf(b));
  // The negated form also turns away a point whose coordinates are not numbers.
  if (!(DistanceFromEnds(a, point) <= a.length && DistanceFromEnds(b, point) <= b.length))
    return std::nullopt;
  // Where a curve closes, the later segment is the one that leads to the corner.
  return EndsNearer(b, point) && !EndsNearer(a, point) ? Corner(b, a, point) : Corner(a, b, point);
}

bool IsSameCorner(const Corner& p, const Corner& q) {
  return p.cornerType == q.cornerType &&
         SquaredLength(q.location - p.location) <= kSamePlace * kSamePlace &&
         DirectedDifference(p.orientation, q.orientation) <= kSameDirection;
}

}  // namespace

double OpeningAngle(const Segment& a, const Segment& b) {
  // The difference is folded to half a turn at most, then taken from pi: going straight on gives
  // pi and doubling back gives 0. Directions of 10 and 350 degrees differ by 340, fold to 20 and
  // open by 160.
  const double turn = std::abs(a.angle - b.angle);
  return pi - (turn > pi ? kTwoPi - turn : turn);
}

CornerType LookupCornerType(double openingAngle) {
  using enum CornerType;
  constexpr double kMargin = ToRadians(8), kHalfStep = pi / 16;
  // The first bound above the angle wins, so they must rise. In degrees they are 8, 33.75, 56.25,
  // 78.75, 101.25, 123.75, 146.25 and 172: an opening of 95 is a right angle, and one of 175 is no
  // corner.
  constexpr std::pair<double, CornerType> kUpperBounds[] = {{kMargin, kNone},
                                                            {kHalfStep + pi / 8, kSpike},
                                                            {kHalfStep + pi / 4, k45Degrees},
                                                            {kHalfStep + 3 * pi / 8, k67Degrees},
                                                            {kHalfStep + pi / 2, kRightAngle},
                                                            {kHalfStep + 5 * pi / 8, k112Degrees},
                                                            {kHalfStep + 3 * pi / 4, k135Degrees},
                                                            {pi - kMargin, kFlat}};
  for (const auto& [bound, type] : kUpperBounds)
    if (openingAngle < bound) return type;
  return kNone;
}

// The orientation is the second segment's unit direction less the first's, which points along the
// bisector into the opening: arriving along (1, 0) and leaving along (0, 1) gives (-1, 1). The
// type is looked up from openingAngle, so that member must be declared before cornerType. The
// corner keeps pointers to both segments, which must outlive it.
Corner::Corner(const Segment& first, const Segment& second,
               std::optional<PointDouble> virtualLocation)
    : Feature(FeatureKind::kCorner),
      segment1(&first),
      segment2(&second),
      openingAngle(OpeningAngle(first, second)),
      orientation(FeatureAngle((*second.end - *second.start) / second.length -
                               (*first.end - *first.start) / first.length)),
      cornerType(LookupCornerType(openingAngle)),
      isVirtual(virtualLocation) {
  location = virtualLocation.value_or(*first.end);
  strength = CornerStrength(first, second, location);
}

void Corner::Absorb() {
  // The marks belong to the segments, so they also count against other corners made of the same
  // two.
  UsedMark(*segment1) = UsedMark(*segment2) = true;
  if (IsBlunt()) strength = 0;
}

bool Corner::IsDistinctive() const {
  using enum CornerType;
  if (isVirtual) return !IsBlunt();
  return cornerType == kRightAngle || cornerType == k45Degrees || cornerType == k112Degrees;
}

FeatureReport Corner::Report() const {
  return {CornerReportData{ToFloat(location), ReportedRotation(orientation),
                           ToDegrees(PositiveRadians(openingAngle)), isVirtual}};
}

void Corner::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                             MatchCandidates& candidates) const {
  for (const Corner& other : target.features.corners) {
    const double difference = std::abs(other.openingAngle - openingAngle);
    if (difference > kOpeningTolerance ||
        other.strength < options.learnOptions.block.minFeatureStrength)
      continue;
    MatchCandidate candidate = CandidateWith(other);
    // Falls evenly from 1 for equal openings to 0 at the tolerance of 0.25 radians: a difference
    // of 0.05 scores 0.8.
    candidate.score = 1 - difference / kOpeningTolerance;
    candidate.angle = SignedRadians(other.orientation - orientation);
    if (AngleAdmittedRadians(options, candidate.angle)) candidates.push_back(candidate);
  }
}

void GenerateVirtualCorners(const ModelCurve& curve, bool learning, std::vector<Corner>& corners) {
  constexpr size_t kMostCandidates = 1 << 15;  // a traced curve has some hundreds at most
  const std::vector<Segment>& segments = curve.segments;
  std::vector<Corner> candidates;
  for (size_t i = 0; i < segments.size(); ++i) {
    if (segments[i].length < kShortestVirtualArm) continue;
    // The next segment is left out because it adjoins this one, and `adjacent` does the same where
    // a closed curve's last segment runs into its first.
    for (size_t j = i + 2; j < segments.size(); ++j) {
      const bool adjacent = segments[j].end == segments[i].start;
      if (adjacent || segments[j].length < kShortestVirtualArm) continue;
      if (const auto corner = VirtualCornerOf(segments[i], segments[j]))
        candidates.push_back(*corner);
    }
    // Tested once for each first segment, so the list can pass the limit by one round. When
    // searching, this curve then adds no virtual corners, since the candidates reach `corners`
    // only at the end.
    if (candidates.size() > kMostCandidates) {
      ThrowUnless(!learning, kOutOfMemory);
      return;  // clutter beside the parts that are searched, such as a large toothed wheel
    }
  }
  MergeDuplicates(candidates, kSamePlace, IsSameCorner,
                  [](const Corner& a, const Corner& b) { return a.strength > b.strength; });
  corners.insert(corners.end(), candidates.begin(), candidates.end());
}

void SuppressCornersOfUsedSegments(std::span<Corner> corners) {
  // One used segment is not enough: the corner may still join a feature to something outside it.
  for (Corner& corner : corners)
    if (UsedMark(*corner.segment1) && UsedMark(*corner.segment2)) corner.strength = 0;
}

void SuppressDuplicateCorners(std::span<Corner> corners) {
  std::vector<Corner*> strong;
  PointGrid grid(2 * kSamePlace);
  for (Corner& corner : corners)
    if (corner.strength != 0) strong.push_back(&corner), grid.Add(corner.location);
  for (size_t i = 0; i < strong.size(); ++i) {
    Corner& corner = *strong[i];
    if (corner.strength == 0) continue;
    const auto isRepeat = [&](size_t j) {
      // Earlier corners had their turn against this one already, so only later ones that still
      // have strength are compared.
      return j > i && strong[j]->strength != 0 && IsSameCorner(corner, *strong[j]);
    };
    for (const size_t j : grid.Near(corner.location, kSamePlace, isRepeat)) {
      // Of two repeats the stronger stays, and on a tie the earlier. With 0.5 before 0.8, the
      // first is dropped and the loop ends, as the second gets its own turn.
      if (strong[j]->strength > corner.strength) {
        corner.strength = 0;
        break;
      }
      strong[j]->strength = 0;
    }
  }
}

}  // namespace GeometricMatching
