#include "platform/kernels/lookup.h"

#include <algorithm>

// No compiler turns a lookup into byte permutations, so this kernel is written by hand.
#if defined(__x86_64__) && !defined(KERNEL_ONE_LEVEL)
#define BYTE_PERMUTATIONS
#include <immintrin.h>
#endif

namespace {

#ifdef BYTE_PERMUTATIONS
__attribute__((target("avx512bw,avx512vbmi"))) void PermuteBytes(Plane<const uint8_t> in,
                                                                 Plane<const uint8_t> mask,
                                                                 Plane<uint8_t> out,
                                                                 const uint8_t* table) {
  __m512i quarters[4];
  for (int i = 0; i < 4; ++i) quarters[i] = _mm512_loadu_si512(table + 64 * i);
  for (int y = 0; y < out.height; ++y) {
    for (std::ptrdiff_t x = 0; x < out.width; x += 64) {
      const __mmask64 inRow = out.width - x < 64 ? (1ull << (out.width - x)) - 1 : ~0ull;
      const __m512i pixels = _mm512_maskz_loadu_epi8(inRow, in.row(y) + x);
      const __m512i low = _mm512_permutex2var_epi8(quarters[0], pixels, quarters[1]);
      const __m512i high = _mm512_permutex2var_epi8(quarters[2], pixels, quarters[3]);
      __m512i result = _mm512_mask_blend_epi8(_mm512_movepi8_mask(pixels), low, high);
      if (!mask.empty()) {
        const __m512i chosen = _mm512_maskz_loadu_epi8(inRow, mask.row(y) + x);
        result = _mm512_mask_blend_epi8(_mm512_test_epi8_mask(chosen, chosen), pixels, result);
      }
      _mm512_mask_storeu_epi8(out.row(y) + x, inRow, result);
    }
  }
}
#endif

// Scalar on purpose: vectors that are filled lane by lane, or gathered, are slower.
template <class T>
__attribute__((optimize("no-tree-vectorize"))) void LookUpRow(const T* in, T* out, size_t width,
                                                              const T* table, const T* upcoming) {
  constexpr size_t kRun = 16;
  size_t x = 0;
  for (; x + kRun <= width; x += kRun) {
    __builtin_prefetch(upcoming + x);
    for (size_t i = 0; i < kRun; ++i) out[x + i] = table[in[x + i]];
  }
  for (; x < width; ++x) out[x] = table[in[x]];
}

// All pixels of a strip are looked up, so that choosing among them is vector work.
template <class T>
void LookUpRows(Plane<const T> in, Plane<const uint8_t> mask, Plane<T> out, const T* table) {
  constexpr int kStrip = 256;
  const auto choose = [](T entry, T pixel, uint8_t chosen) { return chosen ? entry : pixel; };
  for (int y = 0; y < out.height; ++y) {
    const T* upcoming = in.row(std::min(y + 1, out.height - 1));
    if (mask.empty()) {
      LookUpRow(in.row(y), out.row(y), out.width, table, upcoming);
      continue;
    }
    for (int x = 0, width; x < out.width; x += width) {
      width = std::min(kStrip, out.width - x);
      T entries[kStrip];
      LookUpRow(in.row(y) + x, entries, width, table, upcoming + x);
      MapPixels(out.part(x, y, width, 1), choose, Plane<const T>{entries, 0, width, 1},
                in.part(x, y, width, 1), mask.part(x, y, width, 1));
    }
  }
}

}  // namespace

void LookUpPixels(Plane<const uint8_t> in, Plane<const uint8_t> mask, Plane<uint8_t> out,
                  const uint8_t* table) {
#ifdef BYTE_PERMUTATIONS
  if (__builtin_cpu_supports("avx512vbmi")) return PermuteBytes(in, mask, out, table);
#endif
  LookUpRows(in, mask, out, table);
}

void LookUpPixels(Plane<const uint16_t> in, Plane<const uint8_t> mask, Plane<uint16_t> out,
                  const uint16_t* table) {
  LookUpRows(in, mask, out, table);
}
