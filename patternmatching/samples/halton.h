// The fixed sequence from which sample points are drawn, in the bases 2 and 3. In one base,
// entry i is the digits of i mirrored behind the point: with base 2, entry 6 is 0.011, or 3/8.
//
// Points depend on its rounding, so nothing else can stand in for it, not even the equal sequence
// of the geometric matcher.
#pragma once

#include <cmath>
#include <cstdint>

#include "ovra/types.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {

// In [0, 1].
template <int kBase>
float Halton(int64_t index) {
  float sum = 0;
  for (float power = kBase; index > 0; index /= kBase, power *= kBase)
    sum += float(index % kBase) / power;
  return sum;
}

// Moved by a half: in [0, 1].
template <int kBase>
float ShiftedHalton(int64_t index) {
  const float sum = Halton<kBase>(index);
  if (sum == 1) return 0;
  return sum + 0.5f > 1 ? sum + 0.5f - 1 : sum + 0.5f;
}

// The pixel may lie just outside the disc.
inline Point_struct DrawPixelOfDisc(int64_t index, PointFloat centre, double radius) {
  const double angle = kTwoPi * ShiftedHalton<2>(index);
  const double reach = radius * std::sqrt(ShiftedHalton<3>(index));
  return {int(std::floor(centre.x + reach * std::sin(angle))),
          int(std::floor(centre.y + reach * std::cos(angle)))};
}

}  // namespace PatternMatching
