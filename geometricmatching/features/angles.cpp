/*
 * Marks directions given in radians on a mask with one bit for each whole degree, rounding to the
 * nearest and wrapping at 360.
 */
#include "geometricmatching/features/angles.h"

#include "platform/kernels/numbers.h"

namespace GeometricMatching {

using std::numbers::pi;

size_t AngleToMaskBit(double angle) {
  return size_t(Saturate<int>(ToDegrees(PositiveRadians(angle)) + 0.5)) % 360;
}

void AddAngleBothDirections(AngleMask& mask, double angle) {
  mask.set(AngleToMaskBit(angle)).set(AngleToMaskBit(angle + pi));
}

void AddAngleRange(AngleMask& mask, double from, double to) {
  const int first = int(AngleToMaskBit(from)) - 1, last = int(AngleToMaskBit(to)) + 1;
  // When the range crosses 0, the loop runs on past 359: 350 to 10 degrees goes from 349 to 371
  // and marks 349 to 11.
  for (int bit = first; bit <= last + (first > last ? 360 : 0); ++bit) mask.set((bit + 360) % 360);
}

void AddAngleRangeBothDirections(AngleMask& mask, double from, double to) {
  AddAngleRange(mask, from, to);
  AddAngleRange(mask, from + pi, to + pi);
}

}  // namespace GeometricMatching
