#pragma once

#include <cstdint>

namespace PatternMatching {

// Points of a pyramid level that lie next to each other in a row. (x, y) is the first one, counted
// from the level's pixel (width / 2, height / 2).
struct LevelRun {
  int16_t x, y;
  uint16_t length;
};

}  // namespace PatternMatching
