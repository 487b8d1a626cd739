// The last stage of a search.
#pragma once

#include "patternmatching/pyramidal/search/search.h"

namespace PatternMatching {

// Scores the candidates at their refined poses against the template itself, unless the context
// declines, and keeps the requested number of those that reach the minimum score and lie in the
// search area. On request their samples stay on the searched image, for defect maps. `level` is
// level 0, and `unturned` that of the template.
void FinishMatches(Candidates& candidates, const SearchLevel& level, const TemplateLevel& unturned);

}  // namespace PatternMatching
