// The loop behind kernels that combine the pixels of a window with weights.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <type_traits>
#include <vector>

#include "platform/kernels/kernel.h"

template <class Weight>
struct WindowTap {
  std::ptrdiff_t offset;  // in pixels, from the one that is computed
  Weight weight;
};

enum class ZeroWeights { kKeep, kSkip };

// Row by row, for a source whose rows are `step` apart. The weights lie unmirrored around entry
// ((width - 1) / 2, (height - 1) / 2), so an even size reaches further right and down.
template <class Weight, class Given>
std::vector<WindowTap<Weight>> TapsOf(Plane<const Given> weights, std::ptrdiff_t step,
                                      ZeroWeights zeros) {
  std::vector<WindowTap<Weight>> taps;
  taps.reserve(size_t(weights.width) * weights.height);
  const int centreX = (weights.width - 1) / 2, centreY = (weights.height - 1) / 2;
  for (int y = 0; y < weights.height; ++y) {
    for (int x = 0; x < weights.width; ++x) {
      if (zeros == ZeroWeights::kSkip && weights(x, y) == 0) continue;
      taps.push_back({(y - centreY) * step + x - centreX, Weight(weights(x, y))});
    }
  }
  return taps;
}

namespace kernel_detail {

// A block's sums stay in registers over all taps. The last block may overlap the one before it.
template <int kLanes, class In, class Out, class Sum, class Add, class Finish>
KERNEL_INLINE void FoldInBlocks(Plane<const In> in, Plane<Out> out,
                                std::span<const WindowTap<Sum>> taps, Sum start, Add add,
                                Finish finish) {
  for (int y = 0; y < out.height; ++y) {
    for (std::ptrdiff_t next = 0; next < out.width; next += kLanes) {
      const std::ptrdiff_t left = std::min<std::ptrdiff_t>(next, out.width - kLanes);
      const In* const centres = in.row(y) + left;
      Sum sums[kLanes];
      LANES for (int x = 0; x < kLanes; ++x) sums[x] = start;
      for (const WindowTap<Sum> tap : taps) {
        const In* const pixels = centres + tap.offset;
        LANES for (int x = 0; x < kLanes; ++x) sums[x] = add(sums[x], pixels[x], tap.weight);
      }
      Out* const results = out.row(y) + left;
      LANES for (int x = 0; x < kLanes; ++x) results[x] = finish(sums[x]);
    }
  }
}

}  // namespace kernel_detail

// Over the size of `out`, which shares no memory with `in`: sum = add(sum, pixel, weight) for each
// tap in order, from `start` on, then out = finish(sum). Pixel (0, 0) of `in` is that of `out`, and
// its border reaches as far as the taps. Like a rule of MapPixels, `add` and `finish` may see a
// pixel twice and capture by value.
template <class In, class Out, class Sum, class Add, class Finish>
KERNEL __attribute__((flatten)) void FoldWindows(
    Plane<const In> in, Plane<Out> out, std::span<const WindowTap<std::type_identity_t<Sum>>> taps,
    Sum start, Add add, Finish finish) {
  using kernel_detail::FoldInBlocks;
  constexpr int kLanes = std::max<int>(256 / sizeof(Sum), 32);  // eight AVX2 registers
  if (out.width >= kLanes) return FoldInBlocks<kLanes>(in, out, taps, start, add, finish);
  if (out.width >= 32) return FoldInBlocks<32>(in, out, taps, start, add, finish);
  FoldInBlocks<1>(in, out, taps, start, add, finish);
}
