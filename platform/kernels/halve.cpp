/*
 * Weighs pixels in two passes, one down the columns and one along the row, and drops the fraction
 * bits at the end. Halve and Enlarge go strip by strip: the column sums of a strip, with extra
 * entries for the neighbours on both sides, fill a small buffer from which the pixels are made.
 * Weights passed in by the caller go the other way, rows first, with a ring of row sums for the
 * window, unless they equal the Gaussian.
 */
#include "platform/kernels/halve.h"

#include <algorithm>
#include <type_traits>
#include <vector>

#include "platform/kernels/numbers.h"

namespace {

constexpr int kStrip = 512;  // pixels of the smaller image

// 16 bits hold the 8-bit case: 255 x 256 + 128 is 65408. Sums of 16-bit pixels stay at or below
// 65535 x 256, which is less than 2^24 and so exact in a float.
template <class Out>
using SumOf = std::conditional_t<std::is_same_v<Out, float>, float, uint16_t>;

template <class Sum>
KERNEL_INLINE Sum Gaussian(Sum a, Sum b, Sum c, Sum d, Sum e) {
  return Sum((a + e) + 4 * (b + d) + 6 * c);
}

// Adds half a unit before the shift: with kBits 8, a sum of 384 means 1.5 and gives (384 + 128) >>
// 8 = 2.
template <class Out, int kBits>
KERNEL_INLINE Out Unscaled(SumOf<Out> sum) {
  if constexpr (std::is_same_v<Out, float>)
    return sum * (1.f / (1 << kBits));
  else
    return Out(uint16_t(sum + (1 << (kBits - 1))) >> kBits);
}

// The clamp comes last, so that a tiny image still gets a valid index: -2 becomes 1, but 0 if size
// is 1.
KERNEL_INLINE int Reflected(int index, int size) {
  return std::min(index < 0 ? -1 - index : index, size - 1);
}

template <class In, class Out>
KERNEL void Halve(Plane<const In> in, Plane<Out> out, int begin, int end) {
  using Sum = SumOf<Out>;
  alignas(64) Sum sums[2 * kStrip + 4];
  for (int y = begin; y < end; ++y) {
    const auto row = [&](int dy) { return in.row(Reflected(2 * y + dy, in.height)); };
    const In *a = row(-2), *b = row(-1), *c = row(0), *d = row(1), *e = row(2);
    const auto down = [=](std::ptrdiff_t x) { return Gaussian<Sum>(a[x], b[x], c[x], d[x], e[x]); };
    for (int left = 0; left < out.width; left += kStrip) {
      const int count = std::min(kStrip, out.width - left), first = 2 * left;
      const int inside = std::min(2 * count, in.width - first);
      // Entry i + 2 is for column first + i, and the last pixel of a strip reads up to column 2 *
      // count. At the end of an odd width, inside is 2 * count - 1, and both columns from there
      // repeat the last one.
      for (int i : {-2, -1, inside, 2 * count}) sums[i + 2] = down(Reflected(first + i, in.width));
      LANES for (std::ptrdiff_t i = 0; i < inside; ++i) sums[i + 2] = down(first + i);
      Out* pixels = out.row(y) + left;
      LANES for (std::ptrdiff_t i = 0; i < count; ++i) {
        const Sum* s = sums + 2 * i;
        pixels[i] = Unscaled<Out, 8>(Gaussian(s[0], s[1], s[2], s[3], s[4]));
      }
    }
  }
}

template <class T>
KERNEL void Enlarge(Plane<const T> in, Plane<T> out) {
  using Sum = SumOf<T>;
  alignas(64) Sum sums[kStrip + 2];
  for (int y = 0; y < 2 * in.height; ++y) {
    const auto row = [&](int dy) { return in.row(Reflected(y / 2 + dy, in.height)); };
    const T *a = row(-1), *b = row(0), *c = row(1);
    // Of the weights 1 4 6 4 1, those that fall on rows of the smaller image.
    const Sum above = y % 2 ? 0 : 1, own = y % 2 ? 4 : 6, below = y % 2 ? 4 : 1;
    const auto down = [=](std::ptrdiff_t x) {
      return Sum(above * a[x] + own * b[x] + below * c[x]);
    };
    for (int left = 0; left < in.width; left += kStrip) {
      const int count = std::min(kStrip, in.width - left);
      for (int i : {-1, count}) sums[i + 1] = down(Reflected(left + i, in.width));
      LANES for (std::ptrdiff_t i = 0; i < count; ++i) sums[i + 1] = down(left + i);
      T* pixels = out.row(y) + 2 * left;
      LANES for (std::ptrdiff_t i = 0; i < count; ++i) {
        pixels[2 * i] = Unscaled<T, 6>(sums[i] + 6 * sums[i + 1] + sums[i + 2]);
        pixels[2 * i + 1] = Unscaled<T, 6>(4 * (sums[i + 1] + sums[i + 2]));
      }
    }
  }
}

// sums[x] += tap * values[kStep * x]
template <int kStep, class Value>
KERNEL void AddTap(std::span<int64_t> sums, int32_t tap, const Value* values) {
  int64_t* const out = sums.data();
  const size_t count = sums.size();
  // Widened before the product: with negative weights a row sum can pass 65536, and 32767 x 70000
  // does not fit in 32 bits.
  LANES for (size_t x = 0; x < count; ++x) out[x] += int64_t{tap} * values[kStep * x];
}

// One row, halved across, in 256ths.
void HalveAcross(std::span<const uint8_t> row, std::span<const int16_t> taps,
                 std::vector<uint8_t>& padded, std::span<int64_t> sums, int32_t* out) {
  const int reach = int(taps.size() / 2), width = int(row.size());
  padded.resize(row.size() + taps.size());
  std::ranges::copy(row, padded.begin() + reach);
  for (int i = 0; i < reach; ++i) padded[i] = row[Reflected(i - reach, width)];
  std::fill(padded.begin() + reach + width, padded.end(), row.back());
  std::ranges::fill(sums, 1 << 6);
  // padded[reach + j] is row[j], so tap k meets pixel 2 * x + k - reach.
  for (size_t k = 0; k < taps.size(); ++k) AddTap<2>(sums, taps[k], &padded[k]);
  for (size_t x = 0; x < sums.size(); ++x) out[x] = int32_t(sums[x] >> 7);
}

}  // namespace

void HalveRows(Plane<const uint8_t> in, Plane<uint8_t> out, int begin, int end) {
  Halve(in, out, begin, end);
}
void HalveRows(Plane<const int16_t> in, Plane<float> out, int begin, int end) {
  Halve(in, out, begin, end);
}
void HalveRows(Plane<const uint16_t> in, Plane<float> out, int begin, int end) {
  Halve(in, out, begin, end);
}
void HalveRows(Plane<const float> in, Plane<float> out, int begin, int end) {
  Halve(in, out, begin, end);
}

void HalveRows(Plane<const uint8_t> in, Plane<uint8_t> out, std::span<const int16_t> taps,
               int begin, int end) {
  constexpr int16_t kGaussian[] = {2048, 8192, 12288, 8192, 2048};
  // With these weights the row sums are multiples of 2048 and lose nothing in 256ths, so both ways
  // give the same bytes.
  if (std::ranges::equal(taps, kGaussian)) return Halve(in, out, begin, end);

  const int count = int(taps.size()), reach = count / 2;
  std::vector<uint8_t> padded;
  std::vector<int64_t> sums(out.width);
  std::vector<int32_t> ring(taps.size() * out.width);
  // Adding reach keeps the remainder from going negative, as the lowest row asked for is 2 * begin
  // - reach.
  const auto across = [&](int y) { return &ring[size_t((y + reach) % count) * out.width]; };
  for (int y = begin, next = 2 * begin - reach; y < end; ++y) {
    // Each row is summed once. With 7 taps and begin 0, the first round takes rows -3 to 3 and the
    // second only 4 and 5, which replace -3 and -2.
    for (; next <= 2 * y + reach; ++next)
      HalveAcross(in.line(Reflected(next, in.height)), taps, padded, sums, across(next));
    std::ranges::fill(sums, 1 << 22);
    for (int k = 0; k < count; ++k) AddTap<1>(sums, taps[k], across(2 * y - reach + k));
    // 8 bits from the row sums and 15 from the taps make 23. Negative weights can lead outside 0
    // to 255.
    for (int x = 0; x < out.width; ++x) out(x, y) = Saturate<uint8_t>(sums[x] >> 23);
  }
}

void EnlargePixels(Plane<const uint8_t> in, Plane<uint8_t> out) { Enlarge(in, out); }
void EnlargePixels(Plane<const float> in, Plane<float> out) { Enlarge(in, out); }
