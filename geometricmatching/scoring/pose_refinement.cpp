#include "geometricmatching/scoring/pose_refinement.h"

#include <cfloat>
#include <ranges>

#include "frame/iterations.h"
#include "geometricmatching/scoring/affine_fit.h"
#include "geometry/scatter.h"

namespace GeometricMatching {
namespace {

constexpr int kDirectionLimit = 15;
constexpr double kFirstRadius = 5, kLaterRadius = 1.5, kScoringRadius = 10;
constexpr double kLeastPairedShare = 0.3, kLargestScaleChange = 0.3;

// The best direction wins before the distance counts, even if it then lies too far.
std::optional<PointDouble> FindPartner(const EdgePointIndex& target, PointDouble at,
                                       std::optional<int> direction, double radius) {
  const double reach = std::trunc(radius + 1);
  std::pair<int, double> best{kDirectionLimit - 1, DBL_MAX};
  PointDouble partner{};
  target.ForEachIn(at - PointDouble{reach, reach}, at + PointDouble{reach, reach},
                   [&](const DirectedPoint& entry) {
                     const int turn = direction ? std::abs(entry.direction - *direction) : 0;
                     const std::pair rank{std::min(turn, 360 - turn), SquaredLength(entry.at - at)};
                     if (rank < best) best = rank, partner = entry.at;
                   });
  return best.second <= radius * radius ? std::optional(partner) : std::nullopt;
}

// From the unturned points to their partners, both counted from the position.
AffineFit CollectPartners(const EdgePointIndex& target, std::span<const DirectedPoint> points,
                          PartnerRule rule, PointDouble position, double angle, double scale,
                          double radius) {
  const Placement place(position, angle, scale);
  const double clockwise = angle == 0 ? 0 : 360 - angle;
  const int reversal = rule == PartnerRule::kReversedDirection ? 180 : 0;
  AffineFit fit;
  for (const auto& [point, learnt] : points) {
    std::optional<int> direction;
    if (rule != PartnerRule::kNearest)
      direction = int(PositiveRemainder(int(learnt - clockwise) + reversal, 360));
    if (const auto partner = FindPartner(target, place(point), direction, radius))
      fit.Add(point, *partner - position);
  }
  return fit;
}

// The axis whose turn is the part's: the x axis, or the long one of a part that spreads over twice
// as far along it as across. The pairs at its long sides tell only how that axis turns.
PointDouble GuidingAxis(std::span<const DirectedPoint> points) {
  constexpr double kLong = 2;
  const auto places = std::views::transform(points, &DirectedPoint::at);
  const PointDouble middle = CentroidOf(places);
  Scatter spread;
  for (const PointDouble place : places) spread.Add(place - middle);
  const double sum = spread.xx + spread.yy, x = spread.xx - spread.yy, y = 2 * spread.xy;
  const double difference = std::hypot(x, y);
  if (sum + difference <= kLong * kLong * (sum - difference)) return {1, 0};
  const double angle = std::atan2(y, x) / 2;
  return {std::cos(angle), std::sin(angle)};
}

}  // namespace

void RefinePose(const EdgePointIndex& target, std::span<const DirectedPoint> points,
                PartnerRule rule, int iterations, double convergence, GeometricMatch& match) {
  const double settled = convergence > 0 ? convergence * convergence : 1e-6;
  const PointDouble axis = GuidingAxis(points);
  double angle = match.angle, scale = match.scale;
  const double reach = std::max(scale, 1.0), firstRadius = reach * kFirstRadius;
  for (int i = 0; i < std::min(iterations, kMostIterations); ++i) {
    const PointDouble position = ToDouble(match.position);
    const AffineFit fit = CollectPartners(target, points, rule, position, angle, scale,
                                          i == 0 ? firstRadius : reach * kLaterRadius);
    if (fit.count() < kLeastPairedShare * points.size()) break;
    const auto map = fit.Solve();
    if (!map || map->Determinant() <= DBL_EPSILON) continue;
    const double newScale = std::sqrt(map->Determinant());
    const PointFloat newPosition = ToFloat(position + map->shift);
    const double moved = SquaredLength(ToDouble(newPosition) - position);
    if (moved < firstRadius * firstRadius &&
        std::abs(newScale - scale) <= kLargestScaleChange * scale) {
      match.position = newPosition;
      scale = newScale;
      angle = WithinOneTurn(ToDegrees(map->TurnOf(axis)));
    }
    if (moved < settled) break;
  }
  match.angle = ReportedAngle(angle);
  match.scale = float(scale);
}

void ScoreByPartners(const EdgePointIndex& target, std::span<const DirectedPoint> points,
                     GeometricMatch& match) {
  const Placement place(match);
  double paired = 0, squares = 0;
  for (const DirectedPoint& point : points) {
    const PointDouble at = place(point.at);
    if (const auto partner = FindPartner(target, at, std::nullopt, kScoringRadius))
      ++paired, squares += SquaredLength(*partner - at);
  }
  match.occlusion = paired ? float((points.size() - paired) / points.size() * 100) : 100;
  match.score =
      paired ? float((1 - squares / (paired * kScoringRadius * kScoringRadius)) * 1000) : 0;
}

}  // namespace GeometricMatching
