// Reading and classifying single numbers.
#pragma once

#include <cmath>
#include <cstdint>
#include <cstring>

inline bool IsNaN(double value) { return std::isnan(value); }
inline int InfinitySign(double value) { return std::isinf(value) ? (value < 0 ? -1 : 1) : 0; }

// In the processor's byte order.
inline int32_t ReadInt32Unaligned(const void* bytes) {
  int32_t value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}
