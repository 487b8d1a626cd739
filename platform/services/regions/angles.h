// Degrees and radians.
#pragma once

#include <cmath>
#include <concepts>
#include <numbers>

inline constexpr double kTwoPi = 2 * std::numbers::pi;

constexpr double ToRadians(double degrees) { return degrees * std::numbers::pi / 180; }
constexpr double ToDegrees(double radians) { return radians * 180 / std::numbers::pi; }

// Stored angles and many results depend on these very decimals, which are not the nearest doubles.
// Neither form may replace the other.
inline constexpr double kDecimalDegreesPerRadian = 57.29577951;
inline constexpr double kDecimalRadiansPerDegree = 0.01745329251994;
inline constexpr double kDecimalHalfPi = 1.570796326795;
inline constexpr double kDecimalPi = 3.14159265359;
inline constexpr double kDecimalThreeHalvesPi = 4.712388980385;
inline constexpr double kDecimalTwoPi = 6.28318530718;

// Degrees: angles that differ by less are the same. Two that lie whole turns apart miss each other
// by a rounding error if they have fractions; regions store thousandths.
inline constexpr double kSameAngle = 1e-6;

// Into [0, 360]: a tiny negative angle rounds up to the full turn.
template <std::floating_point Real>
Real WithinOneTurn(Real degrees) {
  const Real rest = std::fmod(degrees, Real{360});
  return rest < 0 ? rest + 360 : rest;
}
