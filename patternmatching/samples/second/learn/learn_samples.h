// Learning a template of the second generation; ovra/sample_matching.h has the rules.
#pragma once

#include "patternmatching/samples/second/learn/learn_setup.h"
#include "patternmatching/store/template_parts.h"

namespace PatternMatching {

// Returns what the image is to carry: the new record and its mask, which may be null, beside the
// earlier grey-value and gradient templates. Without a setup it is the default. Throws.
Descriptors LearnPattern2Impl(const GRImage_struct* image, const std::optional<LearnSetup2>& setup,
                              const GRImage_struct* mask);

}  // namespace PatternMatching
