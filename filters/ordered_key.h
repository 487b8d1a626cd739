// Unsigned numbers that sort like the grey pixels they stand for.
#pragma once

#include <bit>
#include <cstdint>

#include "platform/kernels/numbers.h"

template <class T>
using OrderedKey = std::conditional_t<sizeof(T) == 1, uint8_t,
                                      std::conditional_t<sizeof(T) == 2, uint16_t, uint32_t>>;

// NaN lies beyond the infinity of its sign.
template <class T>
KERNEL_INLINE OrderedKey<T> KeyOfPixel(T pixel) {
  if constexpr (std::is_integral_v<T>) {
    return OrderedKey<T>(pixel - kLowest<T>);
  } else {
    const auto bits = std::bit_cast<uint32_t>(pixel);
    return bits >> 31 ? ~bits : bits | 1u << 31;
  }
}

template <class T>
KERNEL_INLINE T PixelOfKey(OrderedKey<T> key) {
  if constexpr (std::is_integral_v<T>) {
    return T(key + kLowest<T>);
  } else {
    return std::bit_cast<float>(key >> 31 ? key & ~(1u << 31) : ~key);
  }
}
