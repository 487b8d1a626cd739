/*
 * Starts a pose from one matched feature, lays the template's outline around it, and judges
 * whether two poses are one. Corners are kept as offsets from the position but the centre as a
 * point in the image, so PlaceCorners has to run again after the position, scale or angle changes.
 */
#include "geometricmatching/matching/hypothesis.h"

#include "geometricmatching/features/feature.h"

namespace GeometricMatching {

MatchHypothesis::MatchHypothesis(const MatchCandidate& root, const CornerVectors& outline)
    : MatchResult(root),
      weight(root.score * root.candidateFactor),
      matchedCount(root.target->kind == FeatureKind::kClosedCurve) {
  PlaceCorners(outline);
}

void MatchHypothesis::PlaceCorners(const CornerVectors& outline) {
  for (int i = 0; i < 4; ++i) {
    corners[i] = {(HasScale() ? scale : 1) * outline[i].radius,
                  (HasAngle() ? angle : 0) + outline[i].angle};
  }
  centre = (Corner(0) + Corner(2)) / 2;
}

bool HaveSimilarPoses(const MatchHypothesis& a, const MatchHypothesis& b) {
  // A scale below 1 shortens the reach: at 0.5 the centres may lie 5 pixels apart, above 1 still
  // 10. AreWithinReach therefore passes every pair that this accepts.
  const double reach = kLargestReach * std::min(a.scale, 1.0);
  return SquaredLength(b.centre - a.centre) <= reach * reach && a.HasAngle() && b.HasAngle() &&
         a.HasScale() && b.HasScale() && DirectedDifference(a.angle, b.angle) <= ToRadians(5) &&
         ScaleAgreement(a.scale, b.scale) >= 0.9;
}

bool OutlinesCoincide(const MatchHypothesis& a, const MatchHypothesis& b,
                      PointDouble templateSize) {
  // For a template of 100 by 80 the limit is trunc(12.86) = 12: centres at most 6 pixels apart,
  // and the four corner distances at most 12 together.
  const double limit = std::trunc((templateSize.x + templateSize.y) / 14);
  if (PointLength(b.centre - a.centre) > std::trunc(limit / 2)) return false;
  double sum = 0;
  for (int i = 0; i < 4; ++i) sum += PointLength(b.Corner(i) - a.Corner(i));
  return sum <= limit;
}

}  // namespace GeometricMatching
