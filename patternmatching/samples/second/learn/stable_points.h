// Sample points whose grey values bear a small error of the position at every angle.
#pragma once

#include "patternmatching/levels/sample_set.h"
#include "patternmatching/samples/samples.h"

namespace PatternMatching {

// `count` points of the largest disc about the template's centre, row by row. Each is drawn evenly
// and then moved by up to `reach` pixels onto the circle that crosses the weakest gradients. They
// differ as long as that is easy. Throws kTemplateContrastTooLow if too much is masked.
SamplePoints SelectRotationStablePoints(int count, const TemplateGradientData& gradients, int reach,
                                        GreyPlane mask);

}  // namespace PatternMatching
