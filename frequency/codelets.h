// Forward transforms of a few values, in place, written for one lane.
#pragma once

#include <numbers>

#include "frequency/batch.h"

namespace Fourier {

// In all codelets roots[k] is exp(-2 pi i k / length); only the odd lengths need them.
KERNEL_INLINE void Codelet(Value (&x)[2], const Value* /*roots*/) {
  const Value sum = x[0] + x[1];
  x[1] = x[0] - x[1];
  x[0] = sum;
}

KERNEL_INLINE void Codelet(Value (&x)[4], const Value* /*roots*/) {
  const Value evenSum = x[0] + x[2], evenDifference = x[0] - x[2];
  const Value oddSum = x[1] + x[3], oddDifference = TimesI(x[1] - x[3]);
  x[0] = evenSum + oddSum;
  x[1] = evenDifference - oddDifference;
  x[2] = evenSum - oddSum;
  x[3] = evenDifference + oddDifference;
}

KERNEL_INLINE void Codelet(Value (&x)[8], const Value* /*roots*/) {
  constexpr double kSine45 = std::numbers::sqrt2 / 2;
  Value even[4] = {x[0], x[2], x[4], x[6]}, odd[4] = {x[1], x[3], x[5], x[7]};
  Codelet(even, nullptr);
  Codelet(odd, nullptr);
  odd[1] = (odd[1] - TimesI(odd[1])) * kSine45;
  odd[2] = TimesI(odd[2]) * -1.0;
  odd[3] = (odd[3] + TimesI(odd[3])) * -kSine45;
  UNROLLED for (int k = 0; k < 4; ++k) {
    x[k] = even[k] + odd[k];
    x[k + 4] = even[k] - odd[k];
  }
}

// The direct sum. Inputs j and N - j meet conjugate roots, and so do outputs k and N - k, which
// saves three quarters of the products.
template <int N>
requires(N % 2 == 1) KERNEL_INLINE void Codelet(Value (&x)[N], const Value* roots) {
  const Value first = x[0];
  Value sums[N / 2 + 1], differences[N / 2 + 1];
  UNROLLED for (int j = 1; j <= N / 2; ++j) {
    sums[j] = x[j] + x[N - j];
    differences[j] = x[j] - x[N - j];
    x[0] = x[0] + sums[j];
  }
  UNROLLED for (int k = 1; k <= N / 2; ++k) {
    Value cosines = first + sums[1] * roots[k].re, sines = differences[1] * roots[k].im;
    UNROLLED for (int j = 2; j <= N / 2; ++j) {
      cosines = cosines + sums[j] * roots[j * k % N].re;
      sines = sines + differences[j] * roots[j * k % N].im;
    }
    x[k] = cosines + TimesI(sines);
    x[N - k] = cosines - TimesI(sines);
  }
}

}  // namespace Fourier
