#include "platform/kernels/byte_lookup.h"

#include <algorithm>

// No compiler turns a lookup into byte permutations, so this kernel is written by hand. The builds
// with one level test the plain loop.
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
      const __mmask64 inside = UINT64_MAX >> std::max<std::ptrdiff_t>(x + 64 - out.width, 0);
      const __m512i pixels = _mm512_maskz_loadu_epi8(inside, in.row(y) + x);
      const __m512i low = _mm512_permutex2var_epi8(quarters[0], pixels, quarters[1]);
      const __m512i high = _mm512_permutex2var_epi8(quarters[2], pixels, quarters[3]);
      __m512i result = _mm512_mask_blend_epi8(_mm512_movepi8_mask(pixels), low, high);
      if (!mask.empty()) {
        const __m512i chosen = _mm512_maskz_loadu_epi8(inside, mask.row(y) + x);
        result = _mm512_mask_blend_epi8(_mm512_test_epi8_mask(chosen, chosen), pixels, result);
      }
      _mm512_mask_storeu_epi8(out.row(y) + x, inside, result);
    }
  }
}
#endif

}  // namespace

void LookUpBytes(Plane<const uint8_t> in, Plane<const uint8_t> mask, Plane<uint8_t> out,
                 const uint8_t* table) {
#ifdef BYTE_PERMUTATIONS
  if (__builtin_cpu_supports("avx512vbmi")) return PermuteBytes(in, mask, out, table);
#endif
  const auto all = [=](uint8_t pixel) { return table[pixel]; };
  const auto some = [=](uint8_t pixel, uint8_t chosen) { return chosen ? table[pixel] : pixel; };
  mask.empty() ? MapPixels(out, all, in) : MapPixels(out, some, in, mask);
}
