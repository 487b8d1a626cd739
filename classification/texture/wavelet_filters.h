#pragma once

#include <cstdint>
#include <vector>

namespace Classification {

struct WaveletFilters {
  std::vector<double> low, high;
};

// For a WaveletType_enum. Throws kTextureBadWaveletType.
WaveletFilters LoadWaveletFilters(uint32_t waveletType);

}  // namespace Classification
