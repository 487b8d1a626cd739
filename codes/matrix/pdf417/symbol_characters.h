#pragma once

#include <cstdint>

namespace pdf417 {

inline constexpr int kCodewordValues = 929;
// Clusters 0, 3 and 6 are counted 0, 1 and 2 here; row r of a symbol has cluster r % 3.
inline constexpr int kClusters = 3;

// By cluster and value: the widths of four bars and four spaces in modules, a hexadecimal digit
// each, from the first bar on.
extern const uint32_t kSymbolCharacters[kClusters][kCodewordValues];

}  // namespace pdf417
