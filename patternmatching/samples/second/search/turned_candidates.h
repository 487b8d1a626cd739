// The stages of a turned search that end with whole positions and degrees.
#pragma once

#include "patternmatching/samples/second/search/sampled_search.h"

namespace PatternMatching {

// Both give the top left pixel of the template before it turns: about its centre on the search
// levels 1 and 2, and about its ring's on level 3.
Candidates FindByAngleTables(const SampledSearch& search);
Candidates FindByRing(const SampledSearch& search);

}  // namespace PatternMatching
