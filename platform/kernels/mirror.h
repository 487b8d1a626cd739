// Mirrors and transposition of whole pixels. Together they give every quarter turn and symmetry.
// `in` and `out` must not overlap.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <utility>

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

namespace mirror_detail {

// Written with vectors: of plain loops the compiler makes good code for one level at most.
using Bytes [[gnu::vector_size(16)]] = uint8_t;

// Pixels of `a` and `b` in turn, from byte kFrom of each on.
template <size_t kPixel, size_t kFrom, size_t... kByte>
KERNEL_INLINE Bytes Interleave(Bytes a, Bytes b, std::index_sequence<kByte...>) {
  return __builtin_shufflevector(
      a, b, (kByte / kPixel % 2 * 16 + kFrom + kByte / kPixel / 2 * kPixel + kByte % kPixel)...);
}

// A square with one vector in each row. A pixel's index is the bits of its row, then those of its
// column. Interleaving the halves of the square rotates them by one place, so after kRounds row and
// column have changed places.
template <class T>
KERNEL_INLINE void TransposeSquare(Plane<const T> in, Plane<T> out, int left, int top) {
  constexpr int kSide = sizeof(Bytes) / sizeof(T), kRounds = std::countr_zero(unsigned{kSide});
  constexpr std::make_index_sequence<sizeof(Bytes)> kAll;
  Bytes rows[kSide], mixed[kSide];
  for (int y = 0; y < kSide; ++y) std::memcpy(&rows[y], &in(top, left + y), sizeof(Bytes));
#pragma GCC unroll 4
  for (int round = 0; round < kRounds; ++round) {
    for (int y = 0; y < kSide / 2; ++y) {
      mixed[2 * y] = Interleave<sizeof(T), 0>(rows[y], rows[kSide / 2 + y], kAll);
      mixed[2 * y + 1] = Interleave<sizeof(T), 8>(rows[y], rows[kSide / 2 + y], kAll);
    }
    for (int y = 0; y < kSide; ++y) rows[y] = mixed[y];
  }
  for (int y = 0; y < kSide; ++y) std::memcpy(&out(left, top + y), &rows[y], sizeof(Bytes));
}

// Tiles pass through a buffer, so that the bytes of a cache line are written together: the rows of
// an image whose step is a power of two would push each other out of the cache. The last tile of a
// row or column may overlap the one before it.
template <int kTile, class T>
KERNEL_INLINE void TransposeInTiles(Plane<const T> in, Plane<T> out) {
  constexpr int kSide = sizeof(Bytes) / sizeof(T);
  alignas(64) T buffer[kTile * kTile];
  const Plane<T> tile{buffer, kTile, kTile, kTile};
  for (std::ptrdiff_t down = 0; down < out.height; down += kTile) {
    for (std::ptrdiff_t across = 0; across < out.width; across += kTile) {
      const int top = std::min(int(down), out.height - kTile);
      const int left = std::min(int(across), out.width - kTile);
      const Plane<const T> source = in.part(top, left, kTile, kTile);
      const int nextLeft = left + std::min(kTile, out.width - kTile - left);
      for (int x = 0; x < kTile; x += kSide) {
        for (int i = x; i < x + kSide; ++i) {
          __builtin_prefetch(&in(top + kTile - 1, nextLeft + i));
          __builtin_prefetch(&out(nextLeft + kTile - 1, top + i));
        }
#pragma GCC unroll 1
        for (int y = 0; y < kTile; y += kSide) TransposeSquare(source, tile, x, y);
      }
      for (int y = 0; y < kTile; ++y)
        std::memcpy(&out(left, top + y), tile.row(y), kTile * sizeof(T));
    }
  }
}

}  // namespace mirror_detail

// out(x, y) = in(y, x) over the size of `out`.
template <class T>
KERNEL void TransposePixels(Plane<const T> in, Plane<T> out) {
  using namespace mirror_detail;
  constexpr int kCacheLine = 64 / sizeof(T), kVector = sizeof(Bytes) / sizeof(T);
  const int shorterSide = std::min(out.width, out.height);
  if (shorterSide >= kCacheLine) return TransposeInTiles<kCacheLine>(in, out);
  if (shorterSide >= kVector) return TransposeInTiles<kVector>(in, out);
  for (int y = 0; y < out.height; ++y) {
    for (int x = 0; x < out.width; ++x) out(x, y) = in(y, x);
  }
}
