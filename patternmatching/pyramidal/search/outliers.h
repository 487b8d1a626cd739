// Leaving the samples that fit worst out of a score, so that a part may be partly covered.
#pragma once

#include <cstdint>
#include <span>

namespace PatternMatching {

// Both zero samples of `found` that deviate from `expected`: at most 30 % of all, and if there are
// more, the worst first. They stop once the deviations have passed 0.3 of the template's energy,
// and return the energy of `expected` at the samples that they zeroed.

// Both have the norm 1.
float RemoveOutlierSamplesGray(std::span<float> found, std::span<const float> expected);
// Gradient pairs, each with the energy 1 or 0; `energy` is that of all of `expected`.
float RemoveOutlierSamplesGradient(std::span<int16_t> found, std::span<const int16_t> expected,
                                   double energy);

}  // namespace PatternMatching
