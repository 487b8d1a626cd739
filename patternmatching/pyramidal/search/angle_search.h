// Searching a few positions and whole degrees around turned candidates.
#pragma once

#include "patternmatching/pyramidal/search/search.h"

namespace PatternMatching {

struct Reach {
  int pixels, degrees;  // to each side; the degrees stop at 0 and 360
  bool looksAhead;      // one more pixel in the direction of the best move
};

// Moves each candidate, whose position is one of `level`, to the best pose within reach, and sorts
// them anew. One for which nothing scores is dropped.
void SearchAroundCandidates(Candidates& candidates, const SearchLevel& level, const Reach& reach);

}  // namespace PatternMatching
