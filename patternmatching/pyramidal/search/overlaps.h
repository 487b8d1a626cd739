// Dropping the candidates that overlap a better one, by the context's rules.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/pyramidal/search/match_context.h"

namespace PatternMatching {

// Those that lie as near to a better one, in both position and angle, or overlap it as much as the
// context forbids. The size is the template's.
void RemoveOverlappingMatches(Candidates& candidates, const MatchContext4& context, int width,
                              int height);

// Of neighbours in the list with the same position and whole degree, all but the last. Where 360
// follows 0, it becomes 0.
void RemoveDuplicateAngleMatches(Candidates& candidates);

}  // namespace PatternMatching
