// Which traces can go at the same time.
#pragma once

#include <span>
#include <vector>

#include "geometricmatching/curves/gradient_field.h"

namespace GeometricMatching {

// Places in a list of seeds, island after island. On each they rise.
struct SeedsByIsland {
  std::vector<uint32_t> places;
  std::vector<uint32_t> starts;  // of the islands in `places`, and its end

  // Those of the islands that start in a part of `places`.
  std::span<const uint32_t> StartingWithin(uint32_t begin, uint32_t end) const;
};

// A trace along a ridge keeps within a pixel of magnitudes that reach its threshold. They form
// islands whose traces neither meet nor see each other's marks. Seeds and traces lie in `area`; a
// seed where all is weak is left out. Works on all cores.
SeedsByIsland SortByIsland(std::span<const Point_struct> seeds, const GradientField& field,
                           const RectBounds& area, int32_t threshold);

}  // namespace GeometricMatching
