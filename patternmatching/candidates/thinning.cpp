#include "patternmatching/candidates/thinning.h"

#include <cmath>

#include "geometry/points.h"
#include "geometry/rotated_outline.h"
#include "geometry/sampling/projective_warp.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

void RemoveRepeats(Candidates& candidates,
                   FunctionRef<bool(const Candidate& better, const Candidate& other)> repeats) {
  auto kept = candidates.begin();
  for (const Candidate& other : candidates) {
    const auto isRepeated = [&](const Candidate& better) { return repeats(better, other); };
    if (std::none_of(candidates.begin(), kept, isRepeated)) *kept++ = other;
  }
  candidates.erase(kept, candidates.end());
}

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

void RemoveCloseMatches(Candidates& candidates, double squaredDistance) {
  RemoveRepeats(candidates, [=](const Candidate& better, const Candidate& other) {
    return SquaredDistance(better, other) < squaredDistance;
  });
}

void RemoveCloseTurnedMatches(Candidates& candidates, int squaredDistance, bool keepEqualScores,
                              int width, int height, Point_struct pivot) {
  const auto reference = [=](const Candidate& match) {
    const double radians = match.angle * kDecimalRadiansPerDegree;
    const double sine = std::sin(radians), cosine = std::cos(radians);
    const int halfWidth = width / 2, halfHeight = height / 2;
    const double dx = halfWidth - pivot.x, dy = halfHeight - pivot.y;
    return Candidate{float(double(match.x) + halfWidth + (dx * cosine + dy * sine + pivot.x)),
                     float(double(match.y) + halfHeight + (dy * cosine - dx * sine + pivot.y))};
  };
  RemoveRepeats(candidates, [&](const Candidate& better, const Candidate& other) {
    return !(keepEqualScores && better.score == other.score) &&
           SquaredDistance(reference(better), reference(other)) < squaredDistance;
  });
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
