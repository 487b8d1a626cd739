#pragma once

#include "frame/objects/stored_fields.h"
#include "patternmatching/levels/sample_set.h"

namespace PatternMatching {

// The set of a template of this size. Zeros stand for its values and derivatives, so a loaded set
// has only its points until FillSampleSetDerivatives. Returns whether it has the rotation. Throws.
bool ExchangeTemplateSampleSet(PropertyExchange& exchange, TemplateSampleSet& set, int width,
                               int height);

}  // namespace PatternMatching
