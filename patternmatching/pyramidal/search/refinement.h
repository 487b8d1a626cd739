// The passes of Newton steps that the grey-value and gradient searches end with.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/pyramidal/search/match_context.h"

namespace PatternMatching {

// The positions are those of the template's centre in `image`, which is level 0. A few steps are
// taken for all candidates, and with the context's second pass many more for the first `limit`,
// after which the others are dropped, as are those that miss its tolerance.
//
// Without rotation the candidates get the score of the template's sample set, and are sorted by it.
void RefineCandidatePositions(Candidates& candidates, const GRImage_struct* image,
                              const LearntTemplate& learnt, const MatchContext4& context,
                              size_t limit);
// With rotation they keep their scores. An angle does not leave those that are both learnt and
// searched, and a candidate that does not reach them is dropped.
void RefineRotatedCandidates(Candidates& candidates, const GRImage_struct* image,
                             const LearntTemplate& learnt, const MatchContext4& context,
                             size_t limit);

}  // namespace PatternMatching
