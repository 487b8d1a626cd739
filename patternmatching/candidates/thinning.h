// Dropping the candidates that only repeat a better one.
#pragma once

#include <algorithm>

#include "geometry/points.h"
#include "patternmatching/candidates/candidate.h"

namespace PatternMatching {

// Of two sample-based matches nearer than the root of this, the weaker is dropped.
inline constexpr int kLeastSquaredDistance = 400;

// Keeps the first `limit` of those for which repeats(one kept before, it) never holds.
template <class T>
void RemoveRepeats(std::vector<T>& list, const auto& repeats, size_t limit = SIZE_MAX) {
  auto kept = list.begin();
  for (const T& other : list) {
    if (size_t(kept - list.begin()) == limit) break;
    const auto isRepeated = [&](const T& better) { return repeats(better, other); };
    if (std::none_of(list.begin(), kept, isRepeated)) *kept++ = other;
  }
  list.erase(kept, list.end());
}

inline double SquaredDistance(const Candidate& a, const Candidate& b) {
  return SquaredLength({a.x - b.x, a.y - b.y});
}

// Those whose squared distance from a better one is smaller; at most `limit` stay.
void RemoveCloseMatches(Candidates& candidates, double squaredDistance, size_t limit = SIZE_MAX);

// The same for a sample-based search whose positions are the top left corner of a template that
// turns about its pixel `pivot`.
void RemoveCloseTurnedMatches(Candidates& candidates, int squaredDistance, bool keepEqualScores,
                              int width, int height, Point_struct pivot, size_t limit = SIZE_MAX);

}  // namespace PatternMatching
