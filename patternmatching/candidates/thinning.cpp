#include "patternmatching/candidates/thinning.h"

#include <cmath>

#include "geometry/points.h"
#include "geometry/rotated_outline.h"
#include "geometry/sampling/projective_warp.h"
#include "geometry/turns.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

double SquaredDistance(const Candidate& a, const Candidate& b) {
  return SquaredLength({a.x - b.x, a.y - b.y});
}

double AngleBetween(const Candidate& a, const Candidate& b) {
  const double difference = WithinOneTurn(a.angle - b.angle);
  return std::min(difference, 360 - difference);
}

bool AreNear(const Candidate& a, const Candidate& b, const MatchContext4& context) {
  const bool anyDistance = context.minimumDistance == -1, anyAngle = context.minimumAngle == -1;
  if (anyDistance && anyAngle) return false;
  return (anyDistance || std::sqrt(SquaredDistance(a, b)) < context.minimumDistance) &&
         (anyAngle || AngleBetween(a, b) < WithinOneTurn(context.minimumAngle));
}

double OverlapShare(const Candidate& a, const Candidate& b, int width, int height) {
  if (SquaredDistance(a, b) > SquaredLength({double(width), double(height)})) return 0;
  const auto outline = [&](const Candidate& match) {
    const float radians = float(match.angle * kDecimalRadiansPerDegree);
    const RotatedOutline corners =
        ComputeRotatedRectCorners({match.x, match.y}, width, height, radians);
    return MakeClosedQuadrilateral(corners[0], corners[1], corners[2], corners[3]);
  };
  const double common = SignedPolygonArea(ClipPolygonToConvexPolygonD(outline(a), outline(b)));
  return std::abs(common) / (double(width) * height);
}

}  // namespace

void RemoveCloseMatches(Candidates& candidates, double squaredDistance, size_t limit) {
  const auto repeats = [=](const Candidate& better, const Candidate& other) {
    return SquaredDistance(better, other) < squaredDistance;
  };
  RemoveRepeats(candidates, repeats, limit);
}

void RemoveCloseTurnedMatches(Candidates& candidates, int squaredDistance, bool keepEqualScores,
                              int width, int height, Point_struct pivot, size_t limit) {
  struct Placed {
    Candidate given, middle;
  };
  std::vector<Placed> placed;
  for (const Candidate& c : candidates) {
    const auto [x, y] = CounterClockwiseTurn(c.angle * kDecimalRadiansPerDegree)
                            .About(PixelCentre(pivot), PixelCentre({width / 2, height / 2}));
    placed.push_back({c, {float(c.x + x), float(c.y + y)}});
  }
  const auto repeats = [&](const Placed& better, const Placed& other) {
    return !(keepEqualScores && better.given.score == other.given.score) &&
           SquaredDistance(better.middle, other.middle) < squaredDistance;
  };
  RemoveRepeats(placed, repeats, limit);
  candidates.resize(placed.size());
  std::ranges::transform(placed, candidates.begin(), &Placed::given);
}

void RemoveOverlappingMatches(Candidates& candidates, const MatchContext4& context, int width,
                              int height) {
  RemoveRepeats(candidates, [&](const Candidate& better, const Candidate& other) {
    return AreNear(better, other, context) ||
           OverlapShare(better, other, width, height) > context.overlapPercentage * 0.01;
  });
}

void RemoveDuplicateAngleMatches(Candidates& candidates) {
  Candidates kept;
  for (Candidate next : candidates) {
    const int degree = int(next.angle);
    if (!kept.empty() && kept.back().x == next.x && kept.back().y == next.y &&
        int(kept.back().angle) % 360 == degree % 360) {
      if (degree == 360 && int(kept.back().angle) != 360) next.angle = 0;
      kept.pop_back();
    }
    kept.push_back(next);
  }
  candidates = std::move(kept);
}

}  // namespace PatternMatching
