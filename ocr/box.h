// What all stages of reading speak of: boxes, grey ranges and the pixels that are read.
#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"

namespace Ocr {

using GreyPlane = Plane<const uint8_t>;

// All four edges lie inside.
struct Box {
  int left, top, right, bottom;

  int width() const { return right - left + 1; }
  int height() const { return bottom - top + 1; }
  Box WithColumns(int first, int last) const { return {first, top, last, bottom}; }
  Box WithRows(int first, int last) const { return {left, first, right, last}; }
};

inline Box WholeOf(GreyPlane pixels) { return {0, 0, pixels.width - 1, pixels.height - 1}; }

template <class T>
Plane<T> Within(Plane<T> pixels, const Box& box) {
  return pixels.part(box.left, box.top, box.width(), box.height());
}

// Both ends lie inside; a reversed range is empty.
struct GreyRange {
  int32_t lower, upper;

  KERNEL_INLINE bool Holds(int value) const { return (value >= lower) & (value <= upper); }
  bool operator==(const GreyRange&) const = default;
};

inline constexpr GreyRange kAllGreys{0, 255};

}  // namespace Ocr
