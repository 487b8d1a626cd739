// The layout of the features of a colour: histograms of hue, saturation and luminance.
#pragma once

#include <array>
#include <cstdint>

namespace Classification {

inline constexpr uint32_t kPlaneBins = 256, kLuminanceBins = 8;
inline constexpr uint32_t kFirstHueBin = 0, kFirstSaturationBin = kPlaneBins,
                          kFirstLuminanceBin = 2 * kPlaneBins,
                          kColourFeatureCount = kFirstLuminanceBin + kLuminanceBins;

// The value of a bin that holds all pixels of a sample, if they are 65537 at most: that of more
// wraps. A bin of luminance has 1 / kLuminanceBins of it.
inline constexpr uint32_t kFullColourBin = 65535;

using ColourCounts = std::array<uint32_t, kColourFeatureCount>;

constexpr uint32_t LuminanceBin(uint32_t luminance) {
  return kFirstLuminanceBin + luminance / (kPlaneBins / kLuminanceBins);
}

}  // namespace Classification
