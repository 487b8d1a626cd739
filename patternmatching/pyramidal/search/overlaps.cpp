/*
 * Thins a list of matches in two ways. One drops a candidate that is close to a better one in
 * position and angle, or whose turned template rectangle covers too much of the other's;
 * RemoveRepeats walks the list and gets only this test. The other merges neighbours in the list
 * that stand for the same pose.
 */
#include "patternmatching/pyramidal/search/overlaps.h"

#include <cmath>

#include "geometry/points.h"
#include "geometry/rotated_outline.h"
#include "geometry/sampling/projective_warp.h"
#include "patternmatching/candidates/thinning.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

double AngleBetween(const Candidate& a, const Candidate& b) {
  // The shorter way round: 350 and 10 differ by 340 or 20, and 20 counts.
  const double difference = WithinOneTurn(a.angle - b.angle);
  return std::min(difference, 360 - difference);
}

bool AreNear(const Candidate& a, const Candidate& b, const MatchContext4& context) {
  const bool anyDistance = context.minimumDistance == -1, anyAngle = context.minimumAngle == -1;
  if (anyDistance && anyAngle) return false;
  // Position and angle must both be near, unless one is switched off by -1. A limit of 360 or more
  // is taken first, because folded into one turn it could become 0, and no difference is below
  // that.
  return (anyDistance || std::sqrt(SquaredDistance(a, b)) < context.minimumDistance) &&
         (anyAngle || context.minimumAngle >= 360 ||
          AngleBetween(a, b) < WithinOneTurn(context.minimumAngle));
}

double OverlapShare(const Candidate& a, const Candidate& b, int width, int height) {
  // Rectangles whose centres are further apart than their diagonal cannot meet, which saves the
  // clipping. For 30 by 40 that is 50 pixels, compared as 2500.
  if (SquaredDistance(a, b) > SquaredLength({double(width), double(height)})) return 0;
  const auto outline = [&](const Candidate& match) {
    const float radians = float(match.angle * kDecimalRadiansPerDegree);
    const RotatedOutline corners =
        ComputeRotatedRectCorners({match.x, match.y}, width, height, radians);
    return MakeClosedQuadrilateral(corners[0], corners[1], corners[2], corners[3]);
  };
  const double common = SignedPolygonArea(ClipPolygonToConvexPolygonD(outline(a), outline(b)));
  // The sign of the area depends on the direction of the corners, hence the absolute value. The
  // share is that of one template, not of the union.
  return std::abs(common) / (double(width) * height);
}

}  // namespace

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
    // Cut to whole degrees, 10.2 and 10.9 are the same angle. Only the last one kept is compared,
    // so equal poses must be adjacent in the list.
    const int degree = int(next.angle);
    if (!kept.empty() && kept.back().x == next.x && kept.back().y == next.y &&
        int(kept.back().angle) % 360 == degree % 360) {
      // The later candidate replaces the earlier one, so after a 0 its 360 has to be rewritten.
      // After another 360 it stays.
      if (degree == 360 && int(kept.back().angle) != 360) next.angle = 0;
      kept.pop_back();
    }
    kept.push_back(next);
  }
  candidates = std::move(kept);
}

}  // namespace PatternMatching
