// What both geometric matchers do with their lists of candidates and matches, best first.
#pragma once

#include "calibration/view/view.h"
#include "frame/parallel.h"
#include "geometricmatching/scoring/match.h"
#include "platform/kernels/numbers.h"
#include "private/geometric_setups.h"

namespace GeometricMatching {

// What a match may have of a mode that is off: in degrees, as a factor, and in percent.
inline constexpr double kAngleSlack = 5, kScaleSlack = 0.05, kOcclusionSlack = 10;

// `setup` is a MatchSetup.
double MostAdmittedOcclusion(const auto& setup) {
  return setup.occlusionRange.second + (setup.OcclusionInvariant() ? 0 : kOcclusionSlack);
}
bool IsOcclusionAdmitted(const auto& setup, const GeometricMatch& match) {
  const double slack = setup.OcclusionInvariant() ? 0 : kOcclusionSlack;
  return match.occlusion >= setup.occlusionRange.first - slack &&
         match.occlusion <= MostAdmittedOcclusion(setup);
}

// Equal scores keep their order.
void SortByScore(Matches& matches);
// Keeps the first `count`, at least one, and those with at least `share` of the last one's score.
void KeepLeading(Matches& matches, size_t count, double share);
void SetCandidateCorners(std::span<GeometricMatch> matches, TemplateSize size);

// Places by number, in the order in which they were added.
class PlaceGrid {
 public:
  // Cells are at least `reach` wide, which may be infinite.
  PlaceGrid(double reach, size_t mostPlaces)
      : side_(std::max(reach, 1.0)), last_(std::bit_ceil(mostPlaces + 1), kNone) {}

  size_t size() const { return before_.size(); }
  void Add(PointFloat at) {
    uint32_t& last = last_[SlotOf(ColumnOf(at.x), ColumnOf(at.y))];
    before_.push_back(std::exchange(last, uint32_t(size())));
  }
  // Whether the test holds for any that lies within reach. It may also be asked about others.
  bool AnyNear(PointFloat at, auto test) const {
    constexpr uint32_t kFew = 32;  // are asked about sooner than their cells are found
    if (size() <= kFew) {
      for (uint32_t i = 0; i < size(); ++i)
        if (test(i)) return true;
      return false;
    }
    const int64_t column = ColumnOf(at.x), row = ColumnOf(at.y);
    for (int cell = 0; cell < 9; ++cell) {
      uint32_t i = last_[SlotOf(column + cell % 3 - 1, row + cell / 3 - 1)];
      for (; i != kNone; i = before_[i])
        if (test(i)) return true;
    }
    return false;
  }

 private:
  static constexpr uint32_t kNone = UINT32_MAX;

  int64_t ColumnOf(double at) const { return Saturate<int>(std::floor(at / side_)); }
  size_t SlotOf(int64_t column, int64_t row) const {
    return size_t(column * 73 + row * 5081) & (last_.size() - 1);
  }

  double side_;
  std::vector<uint32_t> last_;    // by slot, which several cells may share
  std::vector<uint32_t> before_;  // in the same slot
};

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

// The same for many matches, of which none repeats one that lies farther than `reach` away.
void DropRepeatsWithin(double reach, Matches& matches, auto repeats) {
  PlaceGrid kept(reach, matches.size());
  for (const GeometricMatch& match : matches) {
    if (kept.AnyNear(match.position, [&](size_t i) { return repeats(matches[i], match); }))
      continue;
    matches[kept.size()] = match;
    kept.Add(match.position);
  }
  matches.resize(kept.size());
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
