// What a search leaves on its image for ovraCalculateDefectMap.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/levels/work_images.h"
#include "platform/function_ref.h"

namespace PatternMatching {

struct ScoreMapTemplate {
  BoxSize size;
  SharedImage companion, mask;  // the companion holds the weights; null for none
  std::vector<float> samples;
};

// sample(match, out) writes the image's values at the template's samples. The matches hold without
// it, so of the failures to attach only a lack of memory counts.
void KeepScoreMapInputs(const GRImage_struct* image, ScoreMapTemplate model,
                        std::span<const Candidate> matches,
                        FunctionRef<void(const Candidate&, float*)> sample);

}  // namespace PatternMatching
