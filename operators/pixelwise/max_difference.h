// How far, and where, two images differ; gw/max_difference.h has the rules.
#pragma once

#include <array>
#include <cstdint>

#include "platform/services/images/images.h"

struct ImageDifference {
  std::array<double, 4> maxima{};
  uint64_t visiblePixels = 0;

  bool identical() const { return maxima == std::array<double, 4>{}; }
};

// `visualization` takes the size of the two, and may be one of them.
Status MaxDifferenceImpl(const GRImage_struct* a, const GRImage_struct* b,
                         GRImage_struct* visualization, ImageDifference* difference);
