// Sharpens a pose by pairing the template's edge points with the image's.
#pragma once

#include "geometricmatching/scoring/match.h"
#include "geometricmatching/scoring/position_index.h"

namespace GeometricMatching {

// Whether partners have about the same direction, about the opposite one, or are just the nearest.
enum class PartnerRule { kSameDirection, kReversedDirection, kNearest };

// The nearest edge point within the radius whose direction is at most that many degrees off. Both
// directions are from 0 to below 360.
inline constexpr int kAnyTurn = 180;
std::optional<PointDouble> FindPartner(const EdgePointIndex& target, const DirectedPoint& point,
                                       int mostTurn, double radius);

// Unit vectors across the template's edge at each point: by its direction, or for kNearest by its
// neighbours.
std::vector<PointDouble> WaysAcrossEdges(std::span<const DirectedPoint> points, PartnerRule rule);

// `points` count from the template's reference point, and `across` are the ways across their edges.
// It stops once the position moves by less than `convergence` pixels, 0.001 if that is 0, or when
// under 30 % of the points have a partner. Returns the share that had one in the last step.
double RefinePose(const EdgePointIndex& target, std::span<const DirectedPoint> points,
                  std::span<const PointDouble> across, PartnerRule rule, int iterations,
                  double convergence, GeometricMatch& match);

// Sets score and occlusion from the nearest partners within 10 pixels.
void ScoreByPartners(const EdgePointIndex& target, std::span<const DirectedPoint> points,
                     GeometricMatch& match);

}  // namespace GeometricMatching
