// The poses that pairs of features propose, and the places where a pose expects more features.
#pragma once

#include <array>
#include <limits>
#include <memory>
#include <optional>

#include "geometricmatching/scoring/match.h"

namespace GeometricMatching {

struct Feature;
struct AdditionalResults;  // of a pair of parallel lines

inline constexpr double kUnset = std::numeric_limits<double>::max();

using CornerVectors = std::array<PolarPoint, 4>;

struct MatchResult {
  PointDouble position{kUnset, kUnset};  // of the feature in the target
  double angle = kUnset;                 // target minus template
  double scale = kUnset;                 // target over template
  double score = 0;
  double candidateFactor = 0;  // mostly the product of the two strengths
  CornerVectors corners{};     // the template's, from `position`, turned and scaled
  PointDouble centre{};        // of those corners
  std::shared_ptr<const AdditionalResults> additional{};

  bool HasAngle() const { return angle != kUnset; }
  bool HasScale() const { return scale != kUnset; }
};

// What pairing a template feature with `target` proposes.
struct MatchCandidate : MatchResult {
  const Feature* target = nullptr;
};
using MatchCandidates = std::vector<MatchCandidate>;

struct SearchBox {
  PointDouble lowerCorner{}, upperCorner{};
};

// Where the partners of a template feature can lie.
struct MatchRegion {
  SearchBox box{};
  SearchBox centreBox{};          // of a rectangle, whose `box` holds the middles of its sides
  std::optional<double> angle{};  // the pose's, if it can be trusted
};

}  // namespace GeometricMatching
