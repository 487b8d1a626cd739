// The settings of one grey-value or gradient match. ovra/pattern_match.h tells the options.
#pragma once

#include <bitset>

#include "frame/objects/match_records.h"
#include "patternmatching/pyramidal/template/learnt_template.h"

namespace PatternMatching {

// The most candidates that a start level gives; some steps take their square.
inline constexpr int kMostCandidates = 1 << 16;

// How a turned search spreads its candidates over the image when it derives their number.
struct ClusterSettings {
  double perMatch;    // clusters for each requested match, beyond the first
  int32_t size;       // candidates in one
  int32_t extra;      // further clusters
  double sideFactor;  // the radius, in shorter sides of the template
};

// Whole degrees from 0 to 360. It passes 0 if `upper` is the smaller.
struct SearchedRange {
  int lower, upper;

  bool Holds(double degrees) const {
    return lower <= upper ? lower <= degrees && degrees <= upper
                          : lower <= degrees || degrees <= upper;
  }
};

class MatchContext4 {
 public:
  MatchContext4() = default;
  // Unknown options are ignored. Throws kBadAngleRange, kAngleRangeReversed and kBadMatchSetup.
  MatchContext4(OptionSpan options, std::span<const RotationAngleRange> ranges);

  int32_t pyramidLevel = -1;  // -1: as the template suggests
  int32_t levelOffset = 0;
  int32_t minimumContrast = 10;  // checked, but no stage reads it
  int32_t secondPass = 0, iterations = 0;
  double tolerance = 0;        // tenths of a pixel and of a degree
  int32_t candidateCount = 0;  // 0: the default; -1: derived, if turned
  int32_t candidateDivisor = 0;
  int32_t coarseAngleStep = 6;
  int32_t partialMatches = 1;
  // Between two matches. At -1 any counts as too near, but with both at -1 none does.
  double minimumDistance = 20, minimumAngle = 10;
  double overlapPercentage = 20;
  double cacheMebibytes = 25;  // -1: automatic
  int32_t releaseRotationCache = 0;
  int32_t rescore = 1, samplingMode = 1, tolerateOutliers = 0, keepScoreMap = 0;
  ClusterSettings greyClusters = {1.3, 13, 15, 0.7}, gradientClusters = {2, 25, 50, 0.7};

  const ClusterSettings& clusters(SampleKind kind) const {
    return kind == SampleKind::kGradient ? gradientClusters : greyClusters;
  }
  int angleStep() const { return std::max(coarseAngleStep, 3); }

  // Whether any range, cut to whole degrees, is more than the angle 0.
  bool AsksForRotation() const;
  // Any angle may be asked about.
  bool IsAngleInRanges(double degrees) const;
  // For a whole degree from 0 to 360.
  bool IsDegreeSearched(int degree) const { return wholeCircle_ || degrees_[degree]; }
  // Of the middles of the sectors that a range touches, the ends of the ranges (0 and 360 for a
  // whole circle) and `further`, those that lie in a range: ascending, and each once.
  std::vector<int> CoarseDegrees(std::vector<int> further) const;

 private:
  static constexpr size_t kMostRanges = 60;
  static constexpr int kMostSectors = 120;

  void Apply(const AdvancedSetupDataOption_struct& option);
  void AddRange(double lower, double upper);
  void Validate() const;
  bool AnyRangeHolds(double degrees) const;

  std::vector<SearchedRange> ranges_;
  bool wholeCircle_ = true;
  std::bitset<kMostSectors> sectors_;  // of angleStep() degrees each
  std::bitset<361> degrees_;
};

}  // namespace PatternMatching
