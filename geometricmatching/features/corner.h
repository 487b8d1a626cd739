// Where two segments of a curve meet, or would meet if they were drawn on.
#pragma once

#include "geometricmatching/features/feature.h"

namespace GeometricMatching {

// By the opening angle, in steps of 22.5 degrees. Callers see these numbers.
enum class CornerType : int32_t {
  kNone = 0,  // within 8 degrees of straight, or of folding back
  kSpike = 4,
  k45Degrees = 2,
  k67Degrees = 5,
  kRightAngle = 1,
  k112Degrees = 6,
  k135Degrees = 3,
  kFlat = 7
};

double OpeningAngle(const PolylineSegmentData& a, const PolylineSegmentData& b);
CornerType LookupCornerType(double openingAngle);

struct Corner final : Feature {
  // At the end of the first segment, or a virtual one.
  Corner(const PolylineSegmentData& first, const PolylineSegmentData& second,
         std::optional<PointDouble> virtualLocation = {});

  const PolylineSegmentData *segment1, *segment2;
  double openingAngle;  // 0 to pi
  double orientation;   // of the bisector, into the opening
  CornerType cornerType;
  bool isVirtual;

  // As between the segments of an arc.
  bool IsBlunt() const {
    return cornerType == CornerType::k135Degrees || cornerType == CornerType::kFlat;
  }
  // For one that lies on an arc: marks its segments as used and, if blunt, takes its strength.
  void Absorb();

  bool IsDistinctive() const override;
  FeatureReport Report() const override;
  void GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                       MatchCandidates& candidates) const override;
};

// Appends those of a segmented curve, the strongest of any that are the same. Of a curve with a
// flood of them there are none, or when learning a kOutOfMemory.
void GenerateVirtualCorners(const ModelCurve& curve, bool learning, std::vector<Corner>& corners);

// Both set strengths to 0.
void SuppressCornersOfUsedSegments(std::span<Corner> corners);
void SuppressDuplicateCorners(std::span<Corner> corners);

}  // namespace GeometricMatching
