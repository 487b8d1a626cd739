// Most pixel kernels are plain loops that the compiler vectorises once for each processor level.
// A kernel is single-threaded, keeps no state and gives the same bits on every level.
#pragma once

#include <cstddef>
#include <span>
#include <type_traits>

// Marks a function whose loops run as SSE2, AVX2 or AVX-512 code, chosen when the library loads.
// What it calls must be inlined (lambdas, KERNEL_INLINE), and it must not throw.
#if defined(KERNEL_ONE_LEVEL) || defined(__SANITIZE_THREAD__) || !defined(__x86_64__)
#define KERNEL
#else
#define KERNEL __attribute__((target_clones("default", "arch=x86-64-v3", "arch=x86-64-v4")))
#endif
#define KERNEL_INLINE inline __attribute__((always_inline))

// Before a loop whose rounds are independent, also when the destination is a source.
#define LANES _Pragma("GCC ivdep")
// The same for a loop that may be short: unrolled, it would stay scalar or only grow.
#define LANES_ROLLED _Pragma("GCC unroll 1") LANES

// A view of rows of pixels. Coordinates are not checked, so a border can be reached through it.
template <class T>
struct Plane {
  T* first = nullptr;       // pixel (0, 0)
  std::ptrdiff_t step = 0;  // in pixels; 0 repeats one row
  int width = 0, height = 0;

  KERNEL_INLINE T* row(int y) const { return first + y * step; }
  KERNEL_INLINE T& operator()(int x, int y) const { return row(y)[x]; }
  std::span<T> line(int y) const { return {row(y), size_t(width)}; }
  bool empty() const { return width <= 0 || height <= 0; }

  Plane part(int left, int top, int partWidth, int partHeight) const {
    return {row(top) + left, step, partWidth, partHeight};
  }
  Plane rows(int begin, int end) const { return part(0, begin, width, end - begin); }

  operator Plane<const T>() const requires(!std::is_const_v<T>) {
    return {first, step, width, height};
  }
};

// The same memory as pixels of another type: whole words, or the channels of each pixel in a row.
template <class To, class From>
Plane<To> PlaneAs(Plane<From> plane) {
  constexpr int kParts = sizeof(From) / sizeof(To);
  static_assert(kParts * sizeof(To) == sizeof(From));
  return {reinterpret_cast<To*>(plane.first), plane.step * kParts, plane.width * kParts,
          plane.height};
}

// Asks for memory that lies too far from the last access for the processor to foresee.
template <class T>
KERNEL_INLINE void Prefetch(const T* first, int count = 1) {
  for (size_t offset = 0; offset < count * sizeof(T); offset += 64)
    __builtin_prefetch(reinterpret_cast<const char*>(first) + offset);
}

namespace kernel_detail {

template <int kLanes, class Out, class Rule, class... In>
KERNEL_INLINE void MapBlock(Out* out, const Rule& rule, In*... in) {
  LANES_ROLLED for (int x = 0; x < kLanes; ++x) out[x] = rule(in[x]...);
}

// Rows of at least kLanes pixels. The last block may overlap the one before it, so it is worked out
// first, while an input that is also the output still has its pixels.
template <int kLanes, class Out, class Rule, class... In>
KERNEL_INLINE void MapInBlocks(Plane<Out> out, const Rule& rule, Plane<In>... in) {
  const std::ptrdiff_t last = out.width - kLanes;
  for (int y = 0; y < out.height; ++y, out.first += out.step, ((in.first += in.step), ...)) {
    Out lastBlock[kLanes];
    MapBlock<kLanes>(lastBlock, rule, in.first + last...);
    for (std::ptrdiff_t x = 0; x < last; x += kLanes) {
      MapBlock<kLanes>(out.first + x, rule, in.first + x...);
    }
    MapBlock<kLanes>(
        out.first + last, [](Out pixel) { return pixel; }, lastBlock);
  }
}

}  // namespace kernel_detail

// out(x, y) = rule(in(x, y)...) over the size of `out`, which may be one of the inputs.
// The rule has no side effects: it may see a pixel twice. It captures by value: a reference would
// be read again for every pixel.
template <class Out, class Rule, class... In>
KERNEL __attribute__((flatten)) void MapPixels(Plane<Out> out, Rule rule, Plane<In>... in) {
  const int width = out.width;
  // The plain loop would take up to 31 bytes of each row one by one.
  if constexpr (sizeof(Out) == 1 && ((sizeof(In) == 1) && ...)) {
    if (width >= 64) return kernel_detail::MapInBlocks<64>(out, rule, in...);
    if (width >= 16) return kernel_detail::MapInBlocks<16>(out, rule, in...);
  }
  for (int y = 0; y < out.height; ++y, out.first += out.step, ((in.first += in.step), ...)) {
    LANES_ROLLED for (int x = 0; x < width; ++x) out.first[x] = rule(in.first[x]...);
  }
}
