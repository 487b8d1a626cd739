// Divides the grey levels of a template into a dark and a bright class.
#pragma once

#include <array>

#include "patternmatching/samples/samples.h"

namespace PatternMatching {

using GreyCounts = std::array<uint32_t, 256>;
GreyCounts CountGreyLevels(GreyPlane pixels, GreyPlane mask = {});

// Of a grey level or a class.
constexpr bool IsFrequent(int64_t pixels) { return pixels > 10; }

struct GreyClasses {
  float threshold;  // the dark ones lie below it
  int smallerSize;  // unmasked pixels

  int ClassOf(int grey) const { return float(grey) >= threshold; }
};

// By Lloyd and Max. Throws kTemplateContrastTooLow unless the unmasked pixels span `leastContrast`,
// and two of their levels and both classes are frequent.
GreyClasses QuantizeGreyLevels(GreyPlane pixels, GreyPlane mask, int leastContrast);

}  // namespace PatternMatching
