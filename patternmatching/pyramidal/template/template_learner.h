// Learns a grey-value or a gradient template from a U8, I16 or U16 image. Failures are thrown.
#pragma once

#include "patternmatching/pyramidal/template/learnt_template.h"

namespace PatternMatching {

// The mask is null, or a U8 image of the same size whose pixels other than 0 are left out. With
// `hardensMask` they all count as 255; otherwise those below 127 fade from turned coarse levels.
std::shared_ptr<const LearntTemplate> LearnTemplate(SampleKind kind, const GRImage_struct* image,
                                                    const GRImage_struct* mask,
                                                    const LearnInfo4& info, bool hardensMask);

// Makes each output a float image of a level of the turned template: the gradient magnitude at the
// points of SelectLevelFeatures, and 0 elsewhere. A percentage below 1 goes by the level, and only
// then is the automatic threshold tried, which learning always tries.
void GetGradientPyramidInformationImpl(const GRImage_struct* image, const GRImage_struct* mask,
                                       int degrees, int percentage,
                                       std::span<GRImage_struct* const> outputs);

}  // namespace PatternMatching
