// Pixel kernels are plain loops that the compiler vectorises once for each processor level.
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

// out(x, y) = rule(in(x, y)...) over the size of `out`, which may be one of the inputs.
// The rule captures by value: a reference would be read again for every pixel.
template <class Out, class Rule, class... In>
KERNEL __attribute__((flatten)) void MapPixels(Plane<Out> out, Rule rule, Plane<In>... in) {
  const int width = out.width;
  for (int y = 0; y < out.height; ++y, out.first += out.step, ((in.first += in.step), ...)) {
    LANES for (int x = 0; x < width; ++x) out.first[x] = rule(in.first[x]...);
  }
}
