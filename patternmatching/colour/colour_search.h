// Finding a colour template. Failures are thrown.
#pragma once

#include "patternmatching/colour/colour_template.h"
#include "patternmatching/samples/first/search/search.h"

namespace PatternMatching::Colour {

// As it lies in a host's byte array, which lacks the padding at the end.
struct MatchSetup {
  static constexpr size_t kBytes = 660;

  uint32_t sensitivity = 0, subpixel = 0, mode = 1, featureMode = 1, strategy = 1, reserved = 0;
  double colourWeight = 500;
  uint64_t unused = 0;
  First::MatchSetup shape;
};
static_assert(offsetof(MatchSetup, shape) + sizeof(First::MatchSetup) == MatchSetup::kBytes);

// A value out of range gives its default; the contrast is limited to 0 to 255.
std::vector<uint8_t> SetupMatchColorPatternImpl(uint32_t mode, uint32_t featureMode,
                                                uint32_t sensitivity, uint32_t strategy,
                                                bool subpixel, int32_t leastContrast,
                                                double colourWeight,
                                                std::span<const RotationAngleRange> ranges);

// An empty setup has the defaults.
First::Matches SearchColorPatternImpl(const GRImage_struct* image,
                                      std::span<const int32_t> rectangle,
                                      const GRImage_struct* templateImage,
                                      std::span<const uint8_t> setup, int32_t requested,
                                      float minimumScore);

}  // namespace PatternMatching::Colour
