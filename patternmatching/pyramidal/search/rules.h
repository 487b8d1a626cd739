// Which candidates go on to the next stage of a search.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/pyramidal/search/match_context.h"

namespace PatternMatching {

enum class CarryRule {
  kShifted,  // a hundred for each requested match
  kTurned,   // the same; more of a long list, if the start level had room for one
  kCoarse,   // all, and weaker ones
};

// Cuts the list to the rule's count and to the scores above its threshold. That is a share of the
// minimum score (0 to 1000) which grows with `levelsDown`, the levels below the highest, but never
// so high as to stop the best five or the requested number. kTurned needs to know the most
// candidates that the start level kept.
void KeepCarried(Candidates& candidates, CarryRule rule, int levelsDown, int64_t requested,
                 float minimumScore, const MatchContext4& context, size_t startCapacity = 0);

// The number of candidates for the matches that are requested and fit into the image; may be 0.
int LimitRequestedMatches(int requested, const MatchContext4& context, const ImageInfo* image,
                          const LearntTemplate& learnt, int level);

// Keeps the best places of the start level `level`, and only the best candidates of each, so that
// one strong match cannot crowd out the others.
void KeepBestClusters(Candidates& candidates, int requested, const MatchContext4& context,
                      const LearntTemplate& learnt, int level);

}  // namespace PatternMatching
