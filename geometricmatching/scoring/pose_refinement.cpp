/*
 * Fits a template's pose to the image's edges step by step: it places the edge points by the
 * present pose, pairs them with image edge points close by, and solves for the shift, turn and
 * growth that bring the pairs together. WaysAcrossEdges gives one vector for each point in the
 * same order, as RefinePose reads both lists by one index. The first step looks farthest, to
 * bridge a rough pose. ScoreByPartners pairs once more at the pose it is given, and leaves that
 * pose as it is.
 */
#include "geometricmatching/scoring/pose_refinement.h"

#include "frame/iterations.h"
#include "geometricmatching/scoring/pose_correction.h"

namespace GeometricMatching {
namespace {

constexpr int kMostTurn = 14;
constexpr double kFirstRadius = 5, kLaterRadius = 1.5, kScoringRadius = 10;
// Scales are learnt in steps of 10 percent, so a pose is up to 5 percent off to begin with, and
// somewhat turned: a share of the part's radius.
constexpr double kRoughness = 0.07;
constexpr double kLeastPairedShare = 0.3, kLargestScaleChange = 0.3;

}  // namespace

std::optional<PointDouble> FindPartner(const EdgePointIndex& target, const DirectedPoint& point,
                                       int mostTurn, double radius) {
  // The index leaves out the row and column at the high end of a box, so one more pixel takes in
  // points at the full radius.
  const PointDouble reach{radius, radius}, pixel{1, 1};
  double nearest = HUGE_VAL;
  PointDouble partner{};
  target.ForEachIn(point.at - reach, point.at + reach + pixel, [&](const DirectedPoint& entry) {
    const int turn = std::abs(entry.direction - point.direction);
    const double distance = SquaredLength(entry.at - point.at);
    // Directions wrap round: 355 and 5 differ by 350, which counts as 10.
    if (distance < nearest && std::min(turn, 360 - turn) <= mostTurn)
      nearest = distance, partner = entry.at;
  });
  // The corners of the box reach beyond the radius, so the distance is checked here; without a
  // candidate it is still infinite.
  return nearest <= radius * radius ? std::optional(partner) : std::nullopt;
}

std::vector<PointDouble> WaysAcrossEdges(std::span<const DirectedPoint> points, PartnerRule rule) {
  if (rule == PartnerRule::kNearest)
    return WaysAcross(points.size(), [&](size_t i) { return points[i].at; });
  std::vector<PointDouble> ways;
  for (const DirectedPoint& point : points)
    ways.push_back(TurnedCounterClockwise({0, -1}, ToRadians(point.direction)));
  return ways;
}

double RefinePose(const EdgePointIndex& target, std::span<const DirectedPoint> points,
                  std::span<const PointDouble> across, PartnerRule rule, int iterations,
                  double convergence, GeometricMatch& match) {
  const double settled = convergence > 0 ? convergence * convergence : 1e-6;
  const int reversal = rule == PartnerRule::kReversedDirection ? 180 : 0;
  const int mostTurn = rule == PartnerRule::kNearest ? kAnyTurn : kMostTurn;
  double angle = match.angle, scale = match.scale;
  double farthest = 0;
  for (const DirectedPoint& point : points) farthest = std::max(farthest, PointLength(point.at));
  const double reach = std::max(scale, 1.0);
  // At scale 1, a farthest point at 200 pixels makes this 14 instead of 5.
  const double firstRadius = reach * std::max(kFirstRadius, kRoughness * farthest);
  // The whole edge decides: far from the right scale, only that of a corner may have partners.
  PoseCorrection whole;
  for (size_t k = 0; k < points.size(); ++k) whole.Add(points[k].at, across[k], {});
  const bool keepsScale = !whole.TellsGrowth();
  double pairedShare = 0;
  for (int i = 0; i < std::min(iterations, kMostIterations); ++i) {
    const PointDouble position = ToDouble(match.position);
    const Placement place(position, angle, scale);
    const double radius = i == 0 ? firstRadius : reach * kLaterRadius;
    const double clockwise = angle == 0 ? 0 : 360 - angle;
    PoseCorrection correction;
    for (size_t k = 0; k < points.size(); ++k) {
      const PointDouble at = place(points[k].at);
      // At an angle of 90, clockwise is 270, so direction 10 becomes -260 and then 100.
      const int direction =
          int(PositiveRemainder(int(points[k].direction - clockwise) + reversal, 360));
      if (const auto partner = FindPartner(target, {at, direction}, mostTurn, radius))
        correction.Add(at - position, place.turn(across[k]), *partner - at);
    }
    pairedShare = correction.count() / std::max(1.0, double(points.size()));
    // Too few pairs leave the pose of the step before; without points, the 1 ends the loop.
    if (correction.count() < std::max(1.0, kLeastPairedShare * points.size())) break;
    correction.Solve(keepsScale);
    const PointFloat newPosition = ToFloat(position + correction.Shift());
    const double moved = SquaredLength(ToDouble(newPosition) - position);
    // A step that jumps too far or rescales too much is dropped whole, so that position, scale and
    // angle still belong together.
    if (moved < firstRadius * firstRadius &&
        std::abs(correction.Growth() - 1) <= kLargestScaleChange) {
      match.position = newPosition;
      scale *= correction.Growth();
      angle = WithinOneTurn(angle + ToDegrees(correction.Turn()));
    }
    if (moved < settled) break;
  }
  match.angle = ReportedAngle(angle);
  match.scale = float(scale);
  return pairedShare;
}

void ScoreByPartners(const EdgePointIndex& target, std::span<const DirectedPoint> points,
                     GeometricMatch& match) {
  const Placement place(match);
  double paired = 0, squares = 0;
  for (const DirectedPoint& point : points) {
    const PointDouble at = place(point.at);
    // Direction 0 stands for none here, as kAnyTurn admits every difference.
    if (const auto partner = FindPartner(target, {at, 0}, kAnyTurn, kScoringRadius))
      ++paired, squares += SquaredLength(*partner - at);
  }
  match.occlusion = paired ? float((points.size() - paired) / points.size() * 100) : 100;
  // Partners that are all 5 pixels off give 1 - 25 / 100, a score of 750.
  match.score =
      paired ? float((1 - squares / (paired * kScoringRadius * kScoringRadius)) * 1000) : 0;
}

}  // namespace GeometricMatching
