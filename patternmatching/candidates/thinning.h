// Dropping the candidates that only repeat a better one.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/candidates/match_context.h"

namespace PatternMatching {

// Those whose squared distance from a better one is below the limit.
void RemoveCloseMatches(Candidates& candidates, double squaredDistance);

// The same for the sample-based search, whose positions are the top left corner of a template that
// turns about its pixel `pivot`.
void RemoveCloseTurnedMatches(Candidates& candidates, int squaredDistance, bool keepEqualScores,
                              int width, int height, Point_struct pivot);

// Those that lie as near to a better one, in both position and angle, or overlap it as much as the
// context forbids. The size is the template's.
void RemoveOverlappingMatches(Candidates& candidates, const MatchContext4& context, int width,
                              int height);

// Of neighbours in the list with the same position and whole degree, all but the last. Where 360
// follows 0, it becomes 0.
void RemoveDuplicateAngleMatches(Candidates& candidates);

}  // namespace PatternMatching
