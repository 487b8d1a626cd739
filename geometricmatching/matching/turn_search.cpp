#include "geometricmatching/matching/turn_search.h"

#include "geometricmatching/features/angles.h"

namespace GeometricMatching {
namespace {

constexpr int kTurns = 720;            // of half a degree, clockwise
constexpr double kMeetingReach = 1.5;  // pixels
constexpr double kFarthest =
    4096;  // of the points that count, in pixels; damaged ones lie anywhere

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
                    [&](const DirectedPoint& edge) { Mark(PolarPoint::Of(edge.at - middle)); });
    for (int ring = 0; ring < count_; ++ring) {
      uint8_t* first = &rings_[size_t(ring) * kRingSize];
      for (int i = 0; i < kTurns; ++i) first[i] = first[i + kTurns] = first[i] | first[i + kTurns];
    }
  }

  // For each turn of a point, whether it meets an edge.
  const uint8_t* MetBy(PolarPoint point) const {
    return &rings_[size_t(point.radius + 0.5) * kRingSize + TurnOf(point.angle)];
  }

 private:
  static constexpr int kRingSize = 2 * kTurns;  // twice round, so that any turn lies in one piece

  void Mark(PolarPoint edge) {
    if (!(edge.radius < count_ + kMeetingReach)) return;
    const int halfWidth = std::min(
        int(kMeetingReach / std::max(edge.radius, 1.0) * kTurns / kTwoPi + 0.5), kTurns / 2 - 1);
    const int first = (TurnOf(edge.angle) + kTurns - halfWidth) % kTurns;
    const int nearest = std::max(int(std::ceil(edge.radius - kMeetingReach)), 0);
    for (int ring = nearest; ring < count_ && ring <= edge.radius + kMeetingReach; ++ring)
      std::fill_n(&rings_[size_t(ring) * kRingSize + first], 2 * halfWidth + 1, uint8_t{1});
  }

  int count_;
  std::vector<uint8_t> rings_;
};

struct BestTurn {
  int turn = 0, met = 0;
};

// The middle of the first turns from 0 on in which most points meet an edge.
BestTurn FindBest(std::span<const uint32_t> met, auto admits) {
  BestTurn best;
  for (int i = 0; i < kTurns; ++i) {
    if (int(met[i]) <= best.met || !admits(i)) continue;
    int length = 1;
    while (length < kTurns && met[(i + length) % kTurns] == met[i]) ++length;
    best = {(i + length / 2) % kTurns, int(met[i])};
  }
  return best;
}

}  // namespace

bool TurnAbout(PointDouble seen, PointDouble middle, std::span<const PolarPoint> points,
               const EdgePointIndex& edges, const MatchOptions& options, GeometricMatch& match) {
  // A part that looks alike in several turns lies within the ranges if one of them does.
  constexpr double kAlike = 0.95;
  const double scale = match.scale;
  const double farthest =
      std::min(scale * std::ranges::max(points, {}, &PolarPoint::radius).radius, kFarthest);
  const EdgeRings rings(edges, seen, farthest);
  std::vector<uint32_t> met(kTurns);
  for (const PolarPoint point : points) {
    if (!(scale * point.radius <= farthest)) continue;
    const uint8_t* meets = rings.MetBy({scale * point.radius, point.angle});
    for (int i = 0; i < kTurns; ++i) met[i] += meets[i];
  }
  const auto isAdmitted = [&](int turn) { return AngleAdmittedRadians(options, RadiansOf(turn)); };
  BestTurn best = FindBest(met, [](int) { return true; });
  if (best.met == 0) return true;
  if (!isAdmitted(best.turn)) {
    const BestTurn inside = FindBest(met, isAdmitted);
    if (inside.met < kAlike * best.met) return false;
    best = inside;
  }
  match.angle = ReportedAngle(-ToDegrees(RadiansOf(best.turn)));
  match.position = {};
  match.position = ToFloat(seen - Placement(match)(middle));
  return true;
}

}  // namespace GeometricMatching
