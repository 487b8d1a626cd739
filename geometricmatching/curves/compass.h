// Steps from pixel to pixel along a curve.
#pragma once

#include <cstdint>

#include "geometry/compass.h"

namespace GeometricMatching {

inline constexpr Heading kNoHeading = -1;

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
