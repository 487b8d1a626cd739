// Folding angles and turning vectors, in radians.
#pragma once

#include <cmath>

#include "geometry/points.h"
#include "platform/services/regions/angles.h"

// Into [0, 2 pi]: a tiny negative angle rounds up to the full turn.
inline double ReducedAngle(double radians) {
  const double rest = std::fmod(radians, kTwoPi);
  return rest < 0 ? rest + kTwoPi : rest;
}

// About the origin, clockwise on the screen.
inline PointDouble RotatePoint(PointDouble p, double radians) {
  return std::cos(radians) * p + std::sin(radians) * QuarterTurn(p);
}
