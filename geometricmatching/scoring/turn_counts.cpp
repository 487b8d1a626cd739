#include "geometricmatching/scoring/turn_counts.h"

#include "geometry/fits/circle_fit.h"
#include "geometry/fits/circle_model.h"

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
int TurnOf(double radians) { return int(radians * kTurns / kTwoPi + 0.5) % kTurns; }  // not below 0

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

// The smallest one round the points. Its middle steps towards whichever point lies farthest, no
// step longer than the last.
CircleModel CircleRound(std::span<const PointDouble> points) {
  constexpr int kSteps = 300;
  CircleModel circle{};
  for (int step = 2; step < kSteps; ++step) {
    PointDouble farthest{};
    for (const PointDouble point : points) {
      const PointDouble arm = point - circle.centre;
      if (SquaredLength(arm) > SquaredLength(farthest)) farthest = arm;
    }
    circle = {circle.centre + farthest / step, PointLength(farthest)};
  }
  return circle;
}

// The middle of the circle on which many of the points lie, or else the given one.
PointDouble MiddleOfRing(std::span<const PointDouble> points, PointDouble otherwise) {
  constexpr CircleFitOptions kOptions{
      .rejectOutliers = 1, .minimumScore = 0, .pixelRadius = 1.5, .maxIterations = 200};
  CircleFit ring;
  const Status fitted = FitCircleCore(ToFloats(points), kOptions, ring);
  ThrowUnless(fitted != kOutOfMemory, fitted);
  return fitted == kSuccess && ring.keptCount > 0 ? ToDouble(ring.centre) : otherwise;
}

// How many of the points meet the edge in the turn about the middle in which most of them do.
uint32_t LikenessInATurn(const EdgePointIndex& edge, std::span<const PointDouble> points,
                         PointDouble middle) {
  constexpr double kLeastTurn = kTwoPi / 12;  // after less, any part looks like itself
  std::vector<PolarPoint> arms;
  for (const PointDouble point : points) arms.push_back(PolarPoint::Of(point - middle));
  const auto isTurned = [](double turn) {
    return turn >= kLeastTurn && turn <= kTwoPi - kLeastTurn;
  };
  return TurnCounts(edge, middle, arms, /*scale=*/1).Best(isTurned).count;
}

// A part that looks alike in several turns does so about this point: a slot about the middle of the
// circle round it, and a ring with a long tab about that of the ring.
PointDouble MiddleOf(std::span<const PointDouble> edge) {
  constexpr size_t kMostPoints = 1000;  // are looked at
  std::vector<PointDouble> points;
  for (size_t i = 0; i < edge.size(); i += edge.size() / kMostPoints + 1) points.push_back(edge[i]);
  const CircleModel round = CircleRound(points);
  const PointDouble ring = MiddleOfRing(points, round.centre);
  if (!(round.radius <= kFarthest && PointLength(ring - round.centre) < round.radius))
    return round.centre;

  // The index has rows from 0 on.
  const PointDouble corner = round.centre - PointDouble{round.radius, round.radius};
  std::vector<DirectedPoint> moved;
  for (const PointDouble point : edge) moved.push_back({point - corner, 0});
  const EdgePointIndex index(moved, int(2 * round.radius) + 2);
  for (PointDouble& point : points) point = point - corner;
  const auto likeness = [&](PointDouble middle) {
    return LikenessInATurn(index, points, middle - corner);
  };
  return likeness(ring) > likeness(round.centre) ? ring : round.centre;
}

}  // namespace

PointsAboutMiddle PointsAboutMiddle::Of(std::span<const PolarPoint> edge) {
  std::vector<PointDouble> places;
  for (const PolarPoint point : edge) places.push_back(point.Vector());
  PointsAboutMiddle part{MiddleOf(places), {}};
  for (const PointDouble place : places) part.points.push_back(PolarPoint::Of(place - part.middle));
  return part;
}

void TurnTo(double clockwise, PointDouble middle, PointDouble seen, GeometricMatch& match) {
  match.angle = ReportedAngle(-ToDegrees(clockwise));
  match.position = {};
  match.position = ToFloat(seen - Placement(match)(middle));
}

TurnCounts::TurnCounts(const EdgePointIndex& edges, PointDouble seen,
                       std::span<const PolarPoint> points, double scale)
    : counts_(kTurns) {
  if (points.empty()) return;
  const double farthest =
      std::min(scale * std::ranges::max(points, {}, &PolarPoint::radius).radius, kFarthest);
  const EdgeRings rings(edges, seen, farthest);
  for (const PolarPoint point : points) {
    if (!(scale * point.radius <= farthest)) continue;
    const uint8_t* own = rings.CountsOf({scale * point.radius, point.angle});
    for (int i = 0; i < kTurns; ++i) counts_[i] += own[i];
  }
}

TurnCounts::Turn TurnCounts::Best(FunctionRef<bool(double clockwise)> admits) const {
  Turn best;
  for (int i = 0; i < kTurns; ++i) {
    if (counts_[i] <= best.count || !admits(RadiansOf(i))) continue;
    const auto goesOn = [&](int turn) {
      const int other = (turn + kTurns) % kTurns;
      return counts_[other] == counts_[i] && admits(RadiansOf(other));
    };
    int begin = i, end = i + 1;
    while (end < i + kTurns && goesOn(end)) ++end;
    while (begin > end - kTurns && goesOn(begin - 1)) --begin;  // of one that leads through 0
    best = {RadiansOf(((begin + end) / 2 + kTurns) % kTurns), counts_[i]};
  }
  return best;
}

}  // namespace GeometricMatching
