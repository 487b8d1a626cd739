#pragma once

#include "frame/objects/property_exchange.h"
#include "patternmatching/levels/sample_set.h"

namespace PatternMatching {

// The set of a template of this size. Zeros stand for its values and derivatives, so a loaded set
// has only its points until FillSampleSetDerivatives. Returns whether it has the rotation. Throws.
bool ExchangeTemplateSampleSet(PropertyExchange& exchange, TemplateSampleSet& set, int width,
                               int height);

// Saves zeros, and passes over them when loading.
inline void ExchangeZeros(PropertyExchange& exchange, size_t bytes) {
  uint8_t* block = exchange.AcquireBlock(bytes);
  if (exchange.IsSaving()) std::fill_n(block, bytes, 0);
}

}  // namespace PatternMatching
