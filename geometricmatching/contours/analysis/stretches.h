// Cuts the values along a contour into stretches that lie in one range.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "ovra/contour_analysis.h"
#include "platform/services/runtime/status.h"

namespace GeometricMatching {

struct Stretch {
  size_t first, count;
  size_t peak;  // the first of its greatest values
  uint32_t label;
};

// Equal limits pass, though such a range holds nothing because its maximum is excluded. The
// negated test also lets a NaN limit pass.
inline void CheckRanges(std::span<const CurvatureRange> ranges) {
  for (const CurvatureRange& range : ranges)
    ThrowUnless(!(range.minimum > range.maximum), kBadThresholdRange);
}

// Each stretch takes the first range, in the caller's order, that holds its first value, and keeps
// that range to its end even where ranges overlap. With the range 4 to 8, the values 1, 5, 7, 2
// give one stretch with first 1, count 2 and peak 2.
inline std::vector<Stretch> FindStretches(std::span<const double> values,
                                          std::span<const CurvatureRange> ranges) {
  const auto holds = [&](const CurvatureRange& range, size_t i) {
    return i < values.size() && values[i] >= range.minimum && values[i] < range.maximum;
  };
  std::vector<Stretch> stretches;
  for (size_t i = 0; i < values.size();) {
    const auto range = std::ranges::find_if(ranges, [&](const auto& r) { return holds(r, i); });
    if (range == ranges.end()) {
      ++i;
      continue;
    }
    Stretch stretch{i, 0, i, range->label};
    // The range already holds value i, so this runs at least once and the outer loop advances.
    for (; holds(*range, i); ++i, ++stretch.count) {
      if (values[i] > values[stretch.peak]) stretch.peak = i;
    }
    stretches.push_back(stretch);
  }
  return stretches;
}

}  // namespace GeometricMatching
