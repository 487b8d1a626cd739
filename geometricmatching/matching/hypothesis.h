// A pose that grows feature by feature, and the tests that know two of them for one.
#pragma once

#include "geometricmatching/features/linear/segment_geometry.h"
#include "geometricmatching/features/poses.h"

namespace GeometricMatching {

// Its position is that of the first feature, the root.
struct MatchHypothesis : MatchResult {
  // `outline` is the template's, from the root.
  MatchHypothesis(const MatchCandidate& root, const CornerVectors& outline);

  double weight;
  uint32_t matchedCount;    // features after the root; a closed curve starts with 1
  double carriedScore = 0;  // before the last feature
  // Sums over the template's lines: how well the image's lines agree with them, how long they are
  // in the image, and how much of that is covered.
  double lineScoreSum = 0, projectedLength = 0, coveredLength = 0;

  void PlaceCorners(const CornerVectors& outline);
  PointDouble Corner(int i) const { return position + corners[i].Vector(); }

  // They narrow as features are matched.
  double AngleTolerance() const { return ToRadians(22) * Narrowing(); }
  double ScaleTolerance() const { return 0.4 * Narrowing(); }
  double DistanceTolerance(double span) const {
    return std::max(kNearDistance, 0.2 * Narrowing() * span);
  }

  // Between features that are not, a direction says too little.
  static constexpr bool IsFar(double distance) { return distance >= kNearDistance; }

 private:
  static constexpr double kNearDistance = 20;

  double Narrowing() const {
    constexpr double kByCount[] = {1, 0.5, 0.25};
    return kByCount[std::min(matchedCount, 2u)];
  }
};

// 1 for equal scales.
inline double ScaleAgreement(double a, double b) { return std::min(a / b, b / a); }

bool HaveSimilarPoses(const MatchHypothesis& a, const MatchHypothesis& b);
// Whether their centres lie near enough for that, which is the quickest to tell.
inline constexpr double kLargestReach = 10;  // pixels
inline bool AreWithinReach(PointDouble a, PointDouble b) {
  return SquaredLength(b - a) <= kLargestReach * kLargestReach;
}
bool OutlinesCoincide(const MatchHypothesis& a, const MatchHypothesis& b, PointDouble templateSize);

}  // namespace GeometricMatching
