// Folding angles and turning vectors, in radians. Clockwise is as seen on the screen, where y grows
// downwards: a quarter turn takes (1, 0) to (0, 1).
#pragma once

#include <cmath>

#include "geometry/points.h"
#include "platform/services/regions/angles.h"

// Into [0, 2 pi]: a tiny negative angle rounds up to the full turn.
inline double ReducedAngle(double radians) {
  const double rest = std::fmod(radians, kTwoPi);
  return rest < 0 ? rest + kTwoPi : rest;
}

inline PointDouble TurnedClockwise(PointDouble vector, double radians) {
  return std::cos(radians) * vector + std::sin(radians) * QuarterTurnClockwise(vector);
}

// For many vectors or points.
class CounterClockwiseTurn {
 public:
  explicit CounterClockwiseTurn(double radians)
      : cosine_(std::cos(radians)), sine_(std::sin(radians)) {}

  PointDouble operator()(PointDouble vector) const {
    return {cosine_ * vector.x + sine_ * vector.y, cosine_ * vector.y - sine_ * vector.x};
  }
  // Stored tables truncate these points, and so depend on the order of the sums.
  PointDouble About(PointDouble pivot, PointDouble point) const {
    const auto [dx, dy] = point - pivot;
    return {cosine_ * dx + pivot.x + sine_ * dy, pivot.y - dx * sine_ + dy * cosine_};
  }

 private:
  double cosine_, sine_;
};

inline PointDouble TurnedCounterClockwise(PointDouble vector, double radians) {
  return CounterClockwiseTurn(radians)(vector);
}
