// Reading and classifying single numbers.
#pragma once

#include <cmath>
#include <cstdint>
#include <cstring>

inline bool IsNaN(double value) { return std::isnan(value); }

// In the processor's byte order.
inline int32_t ReadInt32Unaligned(const void* bytes) {
  int32_t value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}
