// The eight directions from a pixel to its neighbours.
#pragma once

#include "ovra/types.h"

// Each is 45 degrees clockwise, on the screen, of the one before it. The diagonals are odd:
//
//   5 6 7
//   4   0
//   3 2 1
using Heading = int;
enum : Heading {
  kEast,
  kSouthEast,
  kSouth,
  kSouthWest,
  kWest,
  kNorthWest,
  kNorth,
  kNorthEast,
  kHeadings
};

inline constexpr Point_struct kCompass[kHeadings] = {{1, 0},  {1, 1},   {0, 1},  {-1, 1},
                                                     {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};

// Clockwise; `eighths` may be negative.
constexpr Heading Turned(Heading heading, int eighths) { return (heading + eighths) & 7; }
