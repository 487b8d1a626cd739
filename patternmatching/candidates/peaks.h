// The local maxima of a map of scores.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "platform/kernels/kernel.h"

namespace PatternMatching {

// The value that stands for the score 1; 0 marks a position that is not worth keeping.
inline constexpr double kFullMapScore = 65535;
using ScoreMap = Plane<const uint16_t>;

// Whether a position is above 0, is no corner, and has at most `allowance` larger neighbours.
// A map of fewer than 3 columns or 2 rows has no peaks.
bool IsPeak(ScoreMap map, int x, int y, int allowance);

// The best peaks. Among equal ones the top, bottom, left and right edge come before the interior.
Candidates ScanScoreMapPeaksU16(ScoreMap map, int allowance, size_t capacity);

}  // namespace PatternMatching
