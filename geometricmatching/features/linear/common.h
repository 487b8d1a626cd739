// What the kinds of linear features share in extraction, learning and proposing poses.
#pragma once

#include <ranges>

#include "geometricmatching/features/angle_index.h"
#include "geometricmatching/features/linear/linear_extraction.h"

namespace GeometricMatching {

AngleIndex<PolylineSegmentData> SegmentsByAngle(std::span<const ModelCurve> curves, double window,
                                                auto admits) {
  std::vector<AngleIndex<PolylineSegmentData>::Entry> entries;
  for (const ModelCurve& curve : curves) {
    for (const PolylineSegmentData& segment : curve.segments)
      if (admits(segment)) entries.push_back({UndirectedRadians(segment.angle), &segment});
  }
  return {std::move(entries), window};
}

AngleIndex<ParallelLines> ParallelLinesByAngle(const FeatureContainers& features, size_t first,
                                               double window, auto admits) {
  std::vector<AngleIndex<ParallelLines>::Entry> entries;
  for (const ParallelLines& lines : std::views::drop(features.parallelLines, first))
    if (admits(lines)) entries.push_back({lines.angle, &lines});
  return {std::move(entries), window};
}

// After which a feature looks much the same.
inline constexpr double kHalfTurns[] = {0, std::numbers::pi};
inline constexpr double kQuarterTurns[] = {0, std::numbers::pi, kQuarterTurn, 3 * kQuarterTurn};

// Appends the candidate at `angle` plus each of the turns, where the options admit that.
inline void ProposeTurns(MatchCandidate candidate, double angle, std::span<const double> turns,
                         const MatchOptions& options, MatchCandidates& candidates) {
  for (const double turn : turns) {
    candidate.angle = SignedRadians(angle + turn);
    if (AngleAdmittedRadians(options, candidate.angle)) candidates.push_back(candidate);
  }
}

// For parallel lines that are part of another feature, whose direction may be off by `tolerance`.
void UpdateParallelLinesSizeDataAround(ParallelLinesStatistics& statistics,
                                       const ParallelLines& lines, double tolerance);

}  // namespace GeometricMatching
