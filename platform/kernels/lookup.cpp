/*
 * Replaces each pixel by its table entry, or keeps it where a mask is given and is 0 there. For
 * bytes the processor decides at run time between whole-table permutations, shuffles of 16 entries
 * and plain loads; 16-bit pixels take plain loads. LookUpRows drives the last two and applies the
 * mask afterwards, while PermuteBytes does both in one pass.
 */
#include "platform/kernels/lookup.h"

#include <algorithm>

// No compiler turns a lookup into byte permutations, so these kernels are written by hand.
#if defined(__x86_64__) && !defined(KERNEL_ONE_LEVEL)
#define BYTE_PERMUTATIONS
#include <immintrin.h>
#endif

namespace {

#ifdef BYTE_PERMUTATIONS
// The four registers hold all 256 entries, so a block of 64 pixels needs two permutations and a
// choice between them.
__attribute__((target("avx512bw,avx512vbmi"))) void PermuteBytes(Plane<const uint8_t> in,
                                                                 Plane<const uint8_t> mask,
                                                                 Plane<uint8_t> out,
                                                                 const uint8_t* table) {
  __m512i quarters[4];
  for (int i = 0; i < 4; ++i) quarters[i] = _mm512_loadu_si512(table + 64 * i);
  for (int y = 0; y < out.height; ++y) {
    const uint8_t* upcoming = in.row(std::min(y + 1, out.height - 1));
    for (std::ptrdiff_t x = 0; x < out.width; x += 64) {
      __builtin_prefetch(upcoming + x);
      // The last block covers only what is left: 6 pixels give the mask 63, and nothing past the
      // row is loaded or stored. A full block is a case of its own because a shift by 64 is
      // undefined.
      const __mmask64 inRow = out.width - x < 64 ? (1ull << (out.width - x)) - 1 : ~0ull;
      const __m512i pixels = _mm512_maskz_loadu_epi8(inRow, in.row(y) + x);
      const __m512i low = _mm512_permutex2var_epi8(quarters[0], pixels, quarters[1]);
      const __m512i high = _mm512_permutex2var_epi8(quarters[2], pixels, quarters[3]);
      // The permutations use the low 7 bits of a pixel, and its top bit picks the half. Pixel 200
      // has the low bits 72 and finds table[128 + 72] in high.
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

template <class T>
struct ScalarLookup {
  const T* table;

  // Vectors that are filled lane by lane, or gathered, are slower.
  __attribute__((optimize("no-tree-vectorize"))) void operator()(const T* in, T* out, size_t width,
                                                                 const T* upcoming) const {
    constexpr size_t kRun = 16;
    // A store through a uint8_t pointer may alias the member, which would then be read again for
    // every pixel; a local copy cannot change.
    const T* const entries = table;
    size_t x = 0;
    for (; x + kRun <= width; x += kRun) {
      __builtin_prefetch(upcoming + x);
      for (size_t i = 0; i < kRun; ++i) out[x + i] = entries[in[x + i]];
    }
    for (; x < width; ++x) out[x] = entries[in[x]];
  }
};

#ifdef BYTE_PERMUTATIONS
// A shuffle looks up 16 entries, and gives 0 for a negative index. Each half of the table is kept
// as the changes from one 16 to the next: those up to a pixel's own add up to its entry.
class ShuffleLookup {
 public:
  explicit ShuffleLookup(const uint8_t* table) : scalar_{table} {
    // For pixel 20, the first round gives changes_[4] = table[4] and the second changes_[20] =
    // table[20] ^ table[4], which combine to table[20]. From then on its index is negative and
    // adds 0.
    for (int i = 0; i < 256; ++i) changes_[i] = table[i] ^ (i % 128 < 16 ? 0 : table[i - 16]);
  }

  __attribute__((target("avx2"))) void operator()(const uint8_t* in, uint8_t* out, size_t width,
                                                  const uint8_t* upcoming) const {
    size_t x = 0;
    for (; x + 32 <= width; x += 32) {
      __builtin_prefetch(upcoming + x);
      const __m256i pixels = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(in + x));
      __m256i index = pixels & _mm256_set1_epi8(127), low{}, high{};
      for (int first = 0; first < 128; first += 16) {
        low ^= _mm256_shuffle_epi8(ChangesFrom(first), index);
        high ^= _mm256_shuffle_epi8(ChangesFrom(128 + first), index);
        index = _mm256_sub_epi8(index, _mm256_set1_epi8(16));
      }
      // The blend looks at the top bit of each byte, which is set for pixels from 128 up.
      _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + x),
                          _mm256_blendv_epi8(low, high, pixels));
    }
    // Fewer than 32 pixels are left, and they use the original table, which must therefore outlive
    // this object.
    scalar_(in + x, out + x, width - x, upcoming + x);
  }

 private:
  // The shuffle works within each 128-bit half, so both halves need the same 16 bytes. The load is
  // an aligned one: first must be a multiple of 16.
  __attribute__((target("avx2"))) __m256i ChangesFrom(int first) const {
    return _mm256_broadcastsi128_si256(*reinterpret_cast<const __m128i*>(changes_ + first));
  }

  alignas(16) uint8_t changes_[256];
  ScalarLookup<uint8_t> scalar_;
};
#endif

// All pixels of a strip are looked up, so that choosing among them is vector work.
template <class T, class Row>
void LookUpRows(Plane<const T> in, Plane<const uint8_t> mask, Plane<T> out, Row lookUpRow) {
  constexpr int kStrip = 256;  // only speed depends on it
  const auto choose = [](T entry, T pixel, uint8_t chosen) { return chosen ? entry : pixel; };
  for (int y = 0; y < out.height; ++y) {
    const T* upcoming = in.row(std::min(y + 1, out.height - 1));
    if (mask.empty()) {
      lookUpRow(in.row(y), out.row(y), out.width, upcoming);
      continue;
    }
    for (int x = 0, width; x < out.width; x += width) {
      width = std::min(kStrip, out.width - x);
      // Entries go to a buffer first, because the pixels that the mask leaves out are still needed
      // from `in`, which may be the same memory as `out`.
      T entries[kStrip];
      lookUpRow(in.row(y) + x, entries, width, upcoming + x);
      MapPixels(out.part(x, y, width, 1), choose, Plane<const T>{entries, 0, width, 1},
                in.part(x, y, width, 1), mask.part(x, y, width, 1));
    }
  }
}

}  // namespace

void LookUpPixels(Plane<const uint8_t> in, Plane<const uint8_t> mask, Plane<uint8_t> out,
                  const uint8_t* table) {
#ifdef BYTE_PERMUTATIONS
  // The widest method comes first, since a processor with it would pass the next test too.
  if (__builtin_cpu_supports("avx512vbmi")) return PermuteBytes(in, mask, out, table);
  if (__builtin_cpu_supports("avx2")) return LookUpRows(in, mask, out, ShuffleLookup(table));
#endif
  LookUpRows(in, mask, out, ScalarLookup<uint8_t>{table});
}

void LookUpPixels(Plane<const uint16_t> in, Plane<const uint8_t> mask, Plane<uint16_t> out,
                  const uint16_t* table) {
  // Pixels under a 0 in the mask are looked up as well, so the table needs an entry for every
  // value that occurs in `in`, up to 65536 of them.
  LookUpRows(in, mask, out, ScalarLookup<uint16_t>{table});
}
