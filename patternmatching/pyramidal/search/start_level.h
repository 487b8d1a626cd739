// The one exhaustive stage of a search: every position of the start level, with every pattern.
#pragma once

#include "patternmatching/candidates/peaks.h"
#include "patternmatching/pyramidal/search/level_scorer.h"

namespace PatternMatching {

struct StartLevelScores {
  int width, height;
  std::vector<uint16_t> best;     // of each position, where that is above the threshold
  std::vector<uint16_t> degrees;  // at which it was reached
  Candidates poses;               // among equal scores row by row

  ScoreMap map() const { return {best.data(), width, width, height}; }
  int DegreesAt(int x, int y) const { return degrees[size_t(y) * width + x]; }
};

// `poses` gets the best `capacity` of those that reach the threshold and are among the best four of
// their position.
StartLevelScores ScanStartLevel(const SearchLevel& level, const LevelPatterns& patterns,
                                double threshold, size_t capacity);

}  // namespace PatternMatching
