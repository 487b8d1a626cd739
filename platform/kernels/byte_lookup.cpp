/*
 * Replaces each byte by its entry in a table of 256, except where a mask is 0. On processors with
 * AVX-512 VBMI whole blocks of 64 columns are done first, and the portable loop then takes the
 * columns that remain. Without those instructions the loop does the full width.
 */
#include "platform/kernels/byte_lookup.h"

// No compiler turns a lookup into byte permutations, so this kernel is written by hand.
#if defined(__x86_64__) && !defined(KERNEL_ONE_LEVEL)
#define BYTE_PERMUTATIONS
#include <immintrin.h>
#endif

namespace {

#ifdef BYTE_PERMUTATIONS
// Does the whole blocks of 64 columns, and returns the first column left.
__attribute__((target("avx512bw,avx512vbmi"))) int PermuteBytes(Plane<const uint8_t> in,
                                                                Plane<const uint8_t> mask,
                                                                Plane<uint8_t> out,
                                                                const uint8_t* table) {
  __m512i quarters[4];
  for (int i = 0; i < 4; ++i) quarters[i] = _mm512_loadu_si512(table + 64 * i);
  const int width = out.width / 64 * 64;
  for (int y = 0; y < out.height; ++y) {
    for (int x = 0; x < width; x += 64) {
      const __m512i pixels = _mm512_loadu_si512(in.row(y) + x);
      // The low seven bits of a pixel choose among 128 entries and its top bit chooses the half.
      // Pixel 200 finds entry 72 of `high`, which is entry 200 of the table.
      const __m512i low = _mm512_permutex2var_epi8(quarters[0], pixels, quarters[1]);
      const __m512i high = _mm512_permutex2var_epi8(quarters[2], pixels, quarters[3]);
      __m512i result = _mm512_mask_blend_epi8(_mm512_movepi8_mask(pixels), low, high);
      if (!mask.empty()) {
        const __m512i chosen = _mm512_loadu_si512(mask.row(y) + x);
        // Pixels whose mask byte is 0 keep their own value.
        result = _mm512_mask_blend_epi8(_mm512_test_epi8_mask(chosen, chosen), pixels, result);
      }
      _mm512_storeu_si512(out.row(y) + x, result);
    }
  }
  return width;
}
#endif

}  // namespace

void LookUpBytes(Plane<const uint8_t> in, Plane<const uint8_t> mask, Plane<uint8_t> out,
                 const uint8_t* table) {
  int done = 0;
#ifdef BYTE_PERMUTATIONS
  if (__builtin_cpu_supports("avx512vbmi")) done = PermuteBytes(in, mask, out, table);
#endif
  // With a width of 100 and 64 columns done, 36 are left.
  const auto rest = [&](auto plane) { return plane.part(done, 0, out.width - done, out.height); };
  const auto all = [=](uint8_t pixel) { return table[pixel]; };
  const auto some = [=](uint8_t pixel, uint8_t chosen) { return chosen ? table[pixel] : pixel; };
  mask.empty() ? MapPixels(rest(out), all, rest(in))
               : MapPixels(rest(out), some, rest(in), rest(mask));
}
