#include "geometricmatching/matching/turn_search.h"

#include "geometricmatching/features/angles.h"
#include "geometricmatching/scoring/match_lists.h"

namespace GeometricMatching {
namespace {

constexpr int kTurns = 720;                                // of half a degree, clockwise
constexpr double kMeetingReach = 1.5, kCloseReach = 0.75;  // pixels
// What a point counts that meets an edge. How closely decides between turns that meet about as
// many: what hides a disc may meet all the points of a small notch.
constexpr uint8_t kMet = 128, kMetClosely = 129;
// Of the points that count, in pixels; damaged ones lie anywhere.
constexpr double kFarthest = 4096;

double RadiansOf(int turn) { return turn * kTwoPi / kTurns; }
int TurnOf(double radians) {
  return int(PositiveRadians(radians) * kTurns / kTwoPi + 0.5) % kTurns;
}

// Which directions from a middle meet an edge, for each distance in pixels.
class EdgeRings {
 public:
  EdgeRings(const EdgePointIndex& edges, PointDouble middle, double farthest)
      : count_(int(farthest) + 2), rings_(size_t(count_) * kRingSize) {
    const double reach = farthest + kMeetingReach;
    edges.ForEachIn(middle - PointDouble{reach, reach}, middle + PointDouble{reach, reach},
                    [&](const DirectedPoint& entry) {
                      const PolarPoint edge = PolarPoint::Of(entry.at - middle);
                      if (!(edge.radius < count_ + kMeetingReach)) return;
                      Mark(edge, kMeetingReach, kMet);
                      Mark(edge, kCloseReach, kMetClosely);
                    });
    for (int ring = 0; ring < count_; ++ring) {
      uint8_t* first = &rings_[size_t(ring) * kRingSize];
      for (int i = 0; i < kTurns; ++i) first[i] = first[i + kTurns] = first[i] | first[i + kTurns];
    }
  }

  // What the point counts in each of its turns.
  const uint8_t* CountsOf(PolarPoint point) const {
    return &rings_[size_t(point.radius + 0.5) * kRingSize + TurnOf(point.angle)];
  }

 private:
  static constexpr int kRingSize = 2 * kTurns;  // twice round, so that any turn lies in one piece

  void Mark(PolarPoint edge, double reach, uint8_t count) {
    const int halfWidth =
        std::min(int(reach / std::max(edge.radius, 1.0) * kTurns / kTwoPi + 0.5), kTurns / 2 - 1);
    const int first = (TurnOf(edge.angle) + kTurns - halfWidth) % kTurns;
    const int nearest = std::max(int(std::ceil(edge.radius - reach)), 0);
    for (int ring = nearest; ring < count_ && ring <= edge.radius + reach; ++ring) {
      uint8_t* counts = &rings_[size_t(ring) * kRingSize + first];
      for (int i = 0; i <= 2 * halfWidth; ++i) counts[i] |= count;
    }
  }

  int count_;
  std::vector<uint8_t> rings_;
};

struct BestTurn {
  int turn = 0;
  uint32_t count = 0;
};

// The middle of the first stretch of turns that count most.
BestTurn FindBest(std::span<const uint32_t> counts, auto admits) {
  BestTurn best;
  for (int i = 0; i < kTurns; ++i) {
    if (counts[i] <= best.count || !admits(i)) continue;
    const auto goesOn = [&](int turn) {
      const int other = (turn + kTurns) % kTurns;
      return counts[other] == counts[i] && admits(other);
    };
    int begin = i, end = i + 1;
    while (end < i + kTurns && goesOn(end)) ++end;
    while (begin > end - kTurns && goesOn(begin - 1)) --begin;  // of one that leads through 0
    best = {((begin + end) / 2 + kTurns) % kTurns, counts[i]};
  }
  return best;
}

}  // namespace

bool IsTurnAdmitted(const MatchOptions& options, double clockwise) {
  return AngleAdmittedRadians(options, clockwise,
                              options.RotationInvariant() ? 0 : ToRadians(kAngleSlack));
}

bool TurnAbout(PointDouble seen, PointDouble middle, std::span<const PolarPoint> points,
               const EdgePointIndex& edges, const MatchOptions& options, GeometricMatch& match) {
  // A part that looks alike in several turns lies within the ranges if one of them does. What hides
  // a part makes them differ more.
  const double alike = options.OcclusionInvariant() ? 0.95 : 0.97;
  const double scale = match.scale;
  const double farthest =
      std::min(scale * std::ranges::max(points, {}, &PolarPoint::radius).radius, kFarthest);
  const EdgeRings rings(edges, seen, farthest);
  std::vector<uint32_t> counts(kTurns);
  for (const PolarPoint point : points) {
    if (!(scale * point.radius <= farthest)) continue;
    const uint8_t* own = rings.CountsOf({scale * point.radius, point.angle});
    for (int i = 0; i < kTurns; ++i) counts[i] += own[i];
  }
  const auto isAdmitted = [&](int turn) { return IsTurnAdmitted(options, RadiansOf(turn)); };
  BestTurn best = FindBest(counts, [](int) { return true; });
  if (best.count == 0) return true;
  if (!isAdmitted(best.turn)) {
    const BestTurn inside = FindBest(counts, isAdmitted);
    if (inside.count < alike * best.count) return false;
    best = inside;
  }
  match.angle = ReportedAngle(-ToDegrees(RadiansOf(best.turn)));
  match.position = {};
  match.position = ToFloat(seen - Placement(match)(middle));
  return true;
}

}  // namespace GeometricMatching
