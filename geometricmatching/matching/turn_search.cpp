#include "geometricmatching/matching/turn_search.h"

#include "geometricmatching/features/angles.h"
#include "geometricmatching/scoring/match_lists.h"

namespace GeometricMatching {

bool IsTurnAdmitted(const MatchOptions& options, double clockwise) {
  return AngleAdmittedRadians(options, clockwise,
                              options.RotationInvariant() ? 0 : ToRadians(kAngleSlack));
}

bool TurnAbout(PointDouble seen, const PointsAboutMiddle& part, const EdgePointIndex& edges,
               const MatchOptions& options, GeometricMatch& match) {
  // A part that looks alike in several turns lies within the ranges if one of them does. What hides
  // a part makes them differ more.
  const double alike = options.OcclusionInvariant() ? 0.95 : 0.97;
  const TurnCounts counts(edges, seen, part.points, match.scale);
  const auto isAdmitted = [&](double clockwise) { return IsTurnAdmitted(options, clockwise); };
  TurnCounts::Turn best = counts.Best([](double) { return true; });
  if (best.count == 0) return true;
  if (!isAdmitted(best.clockwise)) {
    const TurnCounts::Turn inside = counts.Best(isAdmitted);
    if (inside.count < alike * best.count) return false;
    best = inside;
  }
  TurnTo(best.clockwise, part.middle, seen, match);
  return true;
}

}  // namespace GeometricMatching
