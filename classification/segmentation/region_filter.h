// Turns the class numbers of a segmentation into labels, region by region.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/kernels/kernel.h"

namespace Classification {

struct RegionRules {
  std::span<const std::optional<uint32_t>> labels;  // by number; none for an unwanted class
  uint32_t minArea, maxArea;                        // for every number but 0
  uint32_t rejectedLabel;
};

struct FilteredRegions {
  std::vector<bool> kept;  // by number: whether one of its regions was
  bool anyRejected = false;
};

// Regions are 8-connected pixels of one number. Each pixel takes the low bits of its label.
FilteredRegions FilterRegions(Plane<uint16_t> numbers, const RegionRules& rules);

}  // namespace Classification
