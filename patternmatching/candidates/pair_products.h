// The multiply-add of pairs of 16-bit values, with a position of a search in each lane. No compiler
// finds it, so the vectors are written out.
#pragma once

#include <cstdint>

#if defined(__x86_64__) && !defined(KERNEL_ONE_LEVEL)
#define PAIR_PRODUCTS
#include <immintrin.h>
#endif

namespace PatternMatching {

template <class T, int kLanes>
using Vector [[gnu::vector_size(kLanes * sizeof(T))]] = T;

// Each lane of `cells` becomes the sum of its two values times those of `weights`.
#ifdef PAIR_PRODUCTS
__attribute__((target("avx512bw"))) inline void MultiplyPairs(Vector<uint32_t, 16>& cells,
                                                              uint32_t weights) {
  cells = Vector<uint32_t, 16>(_mm512_madd_epi16(__m512i(cells), _mm512_set1_epi32(int(weights))));
}
__attribute__((target("avx2"))) inline void MultiplyPairs(Vector<uint32_t, 8>& cells,
                                                          uint32_t weights) {
  cells = Vector<uint32_t, 8>(_mm256_madd_epi16(__m256i(cells), _mm256_set1_epi32(int(weights))));
}
inline void MultiplyPairs(Vector<uint32_t, 4>& cells, uint32_t weights) {
  cells = Vector<uint32_t, 4>(_mm_madd_epi16(__m128i(cells), _mm_set1_epi32(int(weights))));
}
#else
inline void MultiplyPairs(Vector<uint32_t, 4>& cells, uint32_t weights) {
  for (int i = 0; i < 4; ++i) {
    cells[i] = uint32_t(int16_t(cells[i]) * int16_t(weights)) +
               uint32_t(int16_t(cells[i] >> 16) * int16_t(weights >> 16));
  }
}
#endif

#ifdef PAIR_PRODUCTS
__attribute__((target("avx512bw,avx512dq,avx512vl"), flatten)) void WithAvx512(const auto& body) {
  body.template operator()<16>();
}
__attribute__((target("avx2"), flatten)) void WithAvx2(const auto& body) {
  body.template operator()<8>();
}
#endif

// Calls body<kLanes>(), compiled for the widest vectors that the processor has; but for 16 lanes
// only with more than 8 positions.
void WithWidestPairProducts(const auto& body, [[maybe_unused]] int positions) {
#ifdef PAIR_PRODUCTS
  if (positions > 8 && __builtin_cpu_supports("x86-64-v4")) return WithAvx512(body);
  if (__builtin_cpu_supports("avx2")) return WithAvx2(body);
#endif
  body.template operator()<4>();
}

}  // namespace PatternMatching
