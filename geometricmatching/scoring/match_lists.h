// What both geometric matchers do with their lists of candidates and matches, best first.
#pragma once

#include "calibration/view/view.h"
#include "frame/parallel.h"
#include "geometricmatching/scoring/match.h"
#include "private/geometric_setups.h"

namespace GeometricMatching {

// What a match may have of a mode that is off: in degrees, as a factor, and in percent.
inline constexpr double kAngleSlack = 5, kScaleSlack = 0.05, kOcclusionSlack = 10;

// `setup` is a MatchSetup.
bool IsOcclusionAdmitted(const auto& setup, const GeometricMatch& match) {
  const double slack = setup.OcclusionInvariant() ? 0 : kOcclusionSlack;
  return match.occlusion >= setup.occlusionRange.first - slack &&
         match.occlusion <= setup.occlusionRange.second + slack;
}

// Equal scores keep their order.
void SortByScore(Matches& matches);
// Keeps the first `count`, at least one, and those with at least `share` of the last one's score.
void KeepLeading(Matches& matches, size_t count, double share);
void SetCandidateCorners(std::span<GeometricMatch> matches, TemplateSize size);

// Drops each match for which repeats(kept, match) holds with an earlier one that was kept.
template <class Match>
void DropRepeats(std::vector<Match>& matches, auto repeats) {
  auto kept = matches.begin();
  for (const Match& match : matches) {
    const auto isRepeated = [&](const Match& better) { return repeats(better, match); };
    if (std::none_of(matches.begin(), kept, isRepeated)) *kept++ = match;
  }
  matches.erase(kept, matches.end());
}

// Both read the corners.
bool IsOverlappingMatch(const GeometricMatch& kept, const GeometricMatch& tested,
                        const DuplicateLimits& limits, double keptArea);
void SuppressOverlappingMatches(Matches& matches, const DuplicateLimits& limits, TemplateSize size,
                                bool scaleInvariant);

// Also makes the scale a percentage.
void ApplyTemplateOffsets(GeometricMatch& match, PointFloat originOffset, double angleOffset);
// For a match that was found in the corrected image; any other stays.
void MapMatchFromCorrectedPixels(GeometricMatch& match, const ImageCalibrationView& view);
GeometricMatch ConvertMatchToRealWorld(GeometricMatch match, const ImageCalibrationView& view);

// `work` is that of one match, in the units of ParallelRows.
void ForEachInParallel(auto& matches, size_t work, const auto& body) {
  ParallelRows(
      int(matches.size()), work,
      [&](int begin, int end) {
        for (int i = begin; i < end; ++i) body(matches[i]);
      },
      WorkClass::kMatching);
}

}  // namespace GeometricMatching
