// How a part is turned about a known middle, by the edges that its points meet in each turn.
#pragma once

#include "geometricmatching/features/match_options.h"
#include "geometricmatching/scoring/match.h"
#include "geometricmatching/scoring/position_index.h"

namespace GeometricMatching {

// Whether matches are reported at that angle, in radians.
bool IsTurnAdmitted(const MatchOptions& options, double clockwise);

// Turns the match, within the ranges and their tolerance, to where most of the points meet an edge.
// They count from the template's `middle`, which counts from the reference point and lies at `seen`
// in the image. Returns false if the part lies in a turn outside the ranges; the match stays as it
// was.
bool TurnAbout(PointDouble seen, PointDouble middle, std::span<const PolarPoint> points,
               const EdgePointIndex& edges, const MatchOptions& options, GeometricMatch& match);

}  // namespace GeometricMatching
