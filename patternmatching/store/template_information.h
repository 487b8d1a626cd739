// What a template image tells of its learning; ovra/pattern_learning.h has the rules. Failures are
// thrown.
#pragma once

#include "ovra/pattern_learning.h"
#include "patternmatching/pyramidal/template/learnt_template.h"

namespace PatternMatching {

// The images may be null. Levels that the kind does not have are left as they are.
void GetTemplateInformationImpl(const GRImage_struct* image, GRImage_struct* mask,
                                GRImage_struct* companion, int32_t kind, TemplateLevels& levels,
                                TemplateOffsets& offsets);

// The mask of the sampled core, or an empty image.
void GetTemplateMaskImpl(const GRImage_struct* image, GRImage_struct* mask);

DegreeRange GetTemplateLearnAngles(const GRImage_struct* image, int32_t kind);

}  // namespace PatternMatching
