// The passes of Newton steps that the grey-value and gradient searches end with.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/pyramidal/search/match_context.h"

namespace PatternMatching {

// The positions are those of the template's centre in `image`, which is level 0. Unless the sample
// set is small, a few steps are taken for all candidates. With the context's second pass many more
// follow, and at most `limit` of those that reach its tolerance stay.
//
// Without rotation these steps give the candidates the score of that set, by which they are sorted.
void RefineCandidatePositions(Candidates& candidates, const GRImage_struct* image,
                              const LearntTemplate& learnt, const MatchContext4& context,
                              size_t limit);
// With rotation they keep their scores. An angle does not leave those that are both learnt and
// searched, and a candidate that does not reach them is dropped.
void RefineRotatedCandidates(Candidates& candidates, const GRImage_struct* image,
                             const LearntTemplate& learnt, const MatchContext4& context,
                             size_t limit);

}  // namespace PatternMatching
