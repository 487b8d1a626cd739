// Angles of features and poses: radians, clockwise on the screen. FeatureAngle gives a vector's.
#pragma once

#include <bitset>

#include "geometricmatching/curves/model_curve.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {

// Into [-pi, pi).
inline double SignedRadians(double angle) {
  if (!(std::abs(angle) < kTwoPi)) angle = std::fmod(angle, kTwoPi);
  if (angle < 0) angle += kTwoPi;
  return angle >= std::numbers::pi ? angle - kTwoPi : angle;
}
// Into [0, 2 pi).
inline double PositiveRadians(double angle) {
  angle = SignedRadians(angle);
  return angle < 0 ? angle + kTwoPi : angle;
}
// Into [0, pi), for what looks the same after half a turn.
inline double UndirectedRadians(double angle) {
  angle = SignedRadians(angle);
  if (angle < 0) angle += std::numbers::pi;
  return angle == std::numbers::pi ? 0 : angle;
}
// As callers get it: degrees in [0, 360), counter-clockwise.
inline double ReportedRotation(double angle) { return ToDegrees(PositiveRadians(kTwoPi - angle)); }

// Bit k stands for the directions within half a degree of k degrees.
using AngleMask = std::bitset<360>;

size_t AngleToMaskBit(double angle);
void AddAngleBothDirections(AngleMask& mask, double angle);
// With one degree more at each end.
void AddAngleRange(AngleMask& mask, double from, double to);
void AddAngleRangeBothDirections(AngleMask& mask, double from, double to);

}  // namespace GeometricMatching
