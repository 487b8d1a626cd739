// Mirrors and transposition of whole pixels. Together they give every quarter turn and symmetry.
// `in` and `out` must not overlap.
#pragma once

#include <algorithm>
#include <cstring>

#include "platform/kernels/kernel.h"

// The same pixels, last row first.
template <class T>
Plane<T> UpsideDown(Plane<T> plane) {
  if (plane.empty()) return plane;
  return {plane.row(plane.height - 1), -plane.step, plane.width, plane.height};
}

// Exchanges left and right.
template <class T>
KERNEL void MirrorRows(Plane<const T> in, Plane<T> out) {
  const std::ptrdiff_t width = out.width;
  for (int y = 0; y < out.height; ++y, in.first += in.step, out.first += out.step) {
    LANES for (std::ptrdiff_t x = 0; x < width; ++x) out.first[x] = in.first[width - 1 - x];
  }
}

// Interleaving the halves of a square turns the bits of every index by one place; after half a
// round, row and column have changed places.
template <int kSide, class T>
KERNEL_INLINE void TransposeSquare(Plane<const T> in, Plane<T> out, int left, int top) {
  constexpr int kHalf = kSide * kSide / 2;
  alignas(64) T square[2 * kHalf], mixed[2 * kHalf];
  for (int y = 0; y < kSide; ++y)
    std::memcpy(square + y * kSide, &in(top, left + y), kSide * sizeof(T));
  for (int done = 1; done < kSide; done *= 2) {
    for (int i = 0; i < kHalf; ++i) {
      mixed[2 * i] = square[i];
      mixed[2 * i + 1] = square[kHalf + i];
    }
    std::memcpy(square, mixed, sizeof square);
  }
  for (int y = 0; y < kSide; ++y)
    std::memcpy(&out(left, top + y), square + y * kSide, kSide * sizeof(T));
}

// out(x, y) = in(y, x) over the size of `out`.
template <class T>
KERNEL void TransposePixels(Plane<const T> in, Plane<T> out) {
  constexpr int kSide = 16;
  constexpr int kBand = 64;  // rows of `out` that use up the cache lines read from `in`
  if (out.width < kSide || out.height < kSide) {
    for (int y = 0; y < out.height; ++y) {
      for (int x = 0; x < out.width; ++x) out(x, y) = in(y, x);
    }
    return;
  }
  // The last square of a row or column overlaps the one before it.
  const std::ptrdiff_t lastLeft = out.width - kSide, lastTop = out.height - kSide;
  for (std::ptrdiff_t band = 0; band < out.height; band += kBand) {
    const std::ptrdiff_t bandEnd = std::min<std::ptrdiff_t>(band + kBand, out.height);
    for (std::ptrdiff_t x = 0; x < out.width; x += kSide) {
      for (std::ptrdiff_t y = band; y < bandEnd; y += kSide)
        TransposeSquare<kSide>(in, out, int(std::min(x, lastLeft)), int(std::min(y, lastTop)));
    }
  }
}
