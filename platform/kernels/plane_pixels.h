// Which positions are pixels of a plane, and how many of its pixels are 0.
#pragma once

#include <algorithm>
#include <cstdint>

#include "ovra/types.h"
#include "platform/kernels/kernel.h"

template <class T>
KERNEL_INLINE bool IsInside(Plane<T> plane, int64_t x, int64_t y) {
  return x >= 0 && y >= 0 && x < plane.width && y < plane.height;
}
template <class T>
KERNEL_INLINE bool IsInside(Plane<T> plane, Point_struct p) {
  return IsInside(plane, p.x, p.y);
}

inline size_t CountZeros(Plane<const uint8_t> plane) {
  size_t count = 0;
  for (int y = 0; y < plane.height; ++y) count += std::ranges::count(plane.line(y), 0);
  return count;
}
