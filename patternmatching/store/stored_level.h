#pragma once

#include "frame/objects/property_exchange.h"
#include "patternmatching/pyramidal/template/template_level.h"

namespace PatternMatching {

inline void RequireSound(bool holds) { ThrowUnless(holds, kNoPatternTemplate); }

using StoredBox = std::array<double, 4>;
inline StoredBox ToStoredBox(LevelBox box) {
  return {double(box.left), double(box.top), double(box.right), double(box.bottom)};
}

// The pyramid level `index`. A loaded one is sound in itself; its size is for the caller to check.
void ExchangeTemplateLevel(PropertyExchange& exchange, TemplateLevel& level, SampleKind kind,
                           int index);

}  // namespace PatternMatching
