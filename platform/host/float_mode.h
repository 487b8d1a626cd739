// A thread's rounding, treatment of denormals and exception masks, without its status flags.
#pragma once

#include <xmmintrin.h>

#include <cstdint>

enum class FloatMode : uint32_t {};

inline constexpr uint32_t kFloatStatusFlags = 0x3F;

inline FloatMode GetFloatMode() { return FloatMode(_mm_getcsr() & ~kFloatStatusFlags); }

inline void SetFloatMode(FloatMode mode) {
  if (mode != GetFloatMode()) _mm_setcsr(uint32_t(mode) | (_mm_getcsr() & kFloatStatusFlags));
}
