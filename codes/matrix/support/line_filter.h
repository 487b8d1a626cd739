// Correlation of a profile or a histogram with a short kernel.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "platform/kernels/kernel.h"

// The kernel has an odd length and is centred; beyond its ends the line repeats them.
// `sums` is as long as `line` and apart from it.
template <class T>
KERNEL_INLINE void FilterLine(std::span<const T> line, std::span<const int32_t> kernel,
                              std::span<int32_t> sums) {
  const int count = int(line.size()), reach = int(kernel.size()) / 2;
  std::ranges::fill(sums, 0);
  for (int shift = -reach; shift <= reach; ++shift) {
    const int weight = kernel[reach + shift];
    const int first = std::clamp(-shift, 0, count), end = std::clamp(count - shift, 0, count);
    for (int i = 0; i < first; ++i) sums[i] += weight * line.front();
    LANES for (int i = first; i < end; ++i) sums[i] += weight * line[i + shift];
    for (int i = end; i < count; ++i) sums[i] += weight * line.back();
  }
}
