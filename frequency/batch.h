// The unit of work of the transform: one element of several sequences, side by side. Each sequence
// keeps to its own vector lane, so no result depends on the width of the processor's vectors.
#pragma once

#include "platform/kernels/kernel.h"

// A loop of a few steps over values that belong in registers.
#define UNROLLED _Pragma("GCC unroll 16")

#define FOR_LANES(lane) LANES_ROLLED for (int lane = 0; lane < kLanes; ++lane)

namespace Fourier {

// Unlike std::complex, its product has no branches for infinities, and so vectorises.
struct Value {
  double re, im;
};

KERNEL_INLINE Value operator+(Value a, Value b) { return {a.re + b.re, a.im + b.im}; }
KERNEL_INLINE Value operator-(Value a, Value b) { return {a.re - b.re, a.im - b.im}; }
KERNEL_INLINE Value operator*(Value a, double b) { return {a.re * b, a.im * b}; }
KERNEL_INLINE Value operator*(Value a, Value b) {
  return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
}
KERNEL_INLINE Value Conj(Value a) { return {a.re, -a.im}; }
KERNEL_INLINE Value TimesI(Value a) { return {-a.im, a.re}; }

constexpr int kLanes = 8;

struct alignas(64) Batch {
  double parts[2 * kLanes];  // the real parts, then the imaginary ones

  KERNEL_INLINE Value operator[](int lane) const { return {parts[lane], parts[kLanes + lane]}; }
  KERNEL_INLINE void Set(int lane, Value value) {
    parts[lane] = value.re;
    parts[kLanes + lane] = value.im;
  }
};

}  // namespace Fourier
