// Steps from a pixel to its eight neighbours.
#pragma once

#include <cstdint>

#include "ovra/types.h"

namespace GeometricMatching {

// 0 is east, and each further one 45 degrees clockwise on the screen.
using Heading = int;
inline constexpr Heading kNoHeading = -1, kEast = 0, kSouth = 2;
inline constexpr int kHeadings = 8;

inline constexpr Point_struct kCompass[kHeadings] = {{1, 0},  {1, 1},   {0, 1},  {-1, 1},
                                                     {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};

constexpr Heading Turned(Heading heading, int eighths) { return (heading + eighths) & 7; }
constexpr Point_struct Stepped(Point_struct from, Heading heading, int steps = 1) {
  return {from.x + steps * kCompass[heading].x, from.y + steps * kCompass[heading].y};
}

// A quarter turn is not followed at once by another to the same side.
constexpr bool MayTurn(Heading heading, Heading previous, int eighths) {
  return previous != Turned(heading, -eighths);
}

constexpr bool AreWithin(Point_struct a, Point_struct b, int64_t distance) {
  const int64_t dx = a.x - b.x, dy = a.y - b.y;
  return dx * dx + dy * dy <= distance * distance;
}

}  // namespace GeometricMatching
