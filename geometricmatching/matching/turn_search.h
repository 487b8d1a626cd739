// How a part is turned about a known middle, by the edges that its points meet in each turn.
#pragma once

#include "geometricmatching/features/match_options.h"
#include "geometricmatching/scoring/turn_counts.h"

namespace GeometricMatching {

// Whether matches are reported at that angle, in radians.
bool IsTurnAdmitted(const MatchOptions& options, double clockwise);

// Turns the match, within the ranges and their tolerance, to where most of the points meet an edge.
// Their middle lies at `seen` in the image. Returns false if the part lies in a turn outside the
// ranges; the match stays as it was.
bool TurnAbout(PointDouble seen, const PointsAboutMiddle& part, const EdgePointIndex& edges,
               const MatchOptions& options, GeometricMatch& match);

}  // namespace GeometricMatching
