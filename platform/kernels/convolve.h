// Weighted sums of windows, over the size of `out`, which is apart from `in`.
//
// The weights lie unmirrored around entry ((width - 1) / 2, (height - 1) / 2). The border of `in`
// is filled as far as they reach.
#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"

enum class QuotientRounding { kNearestEven, kTowardZero };

// The exact sum divided by `divisor`, which is not 0, and limited to T: uint8_t, int16_t or
// uint16_t.
template <class T>
void Convolve(Plane<const T> in, Plane<T> out, Plane<const int32_t> weights, int32_t divisor,
              QuotientRounding rounding);

// The weights are divided first; the products are added row by row in single precision.
void Convolve(Plane<const float> in, Plane<float> out, Plane<const float> weights, float divisor);
