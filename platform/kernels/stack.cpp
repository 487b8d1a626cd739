#include "platform/kernels/stack.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

namespace {

constexpr int kStrip = 512;  // only speed depends on it

template <class T>
using Stack = std::span<const Plane<const T>>;

// Calls combine(left, y, count, result) for every strip of every row `y` of the planes.
template <class T, class Combine>
KERNEL __attribute__((flatten)) void ForStrips(Plane<T> out, int top, Combine combine) {
  for (int y = 0; y < out.height; ++y) {
    for (int left = 0, count; left < out.width; left += count) {
      count = std::min(kStrip, out.width - left);
      combine(left, top + y, count, &out(left, y));
    }
  }
}

template <class Sum, class T>
void MeanIn(Stack<T> stack, Plane<T> out, int top) {
  const double share = 1.0 / double(stack.size());
  ForStrips(out, top, [=](int left, int y, int count, T* result) {
    Sum sums[kStrip];
    std::fill_n(sums, count, 0);
    for (const Plane<const T>& plane : stack) {
      const T* const pixels = &plane(left, y);
      LANES for (int x = 0; x < count; ++x) sums[x] += pixels[x];
    }
    // The half keeps the rounded product on the right side of a whole quotient.
    LANES for (int x = 0; x < count; ++x) {
      result[x] = T(int32_t((double(sums[x]) + std::copysign(0.5, double(sums[x]))) * share));
    }
  });
}

// The median is the largest value that at most half of the pixels lie below. It is found bit by
// bit from the top, which needs no branch and no sorting.
template <class Counter, class T>
void MedianIn(Stack<T> stack, Plane<T> out, int top) {
  const auto half = Counter(stack.size() / 2);
  ForStrips(out, top, [=](int left, int y, int count, T* result) {
    T medians[kStrip];
    Counter below[kStrip];
    std::fill_n(medians, count, std::numeric_limits<T>::min());
    for (int bit = 1 << (8 * sizeof(T) - 1); bit > 0; bit /= 2) {
      LANES for (int x = 0; x < count; ++x) {
        medians[x] = T(medians[x] + bit);
        below[x] = 0;
      }
      for (const Plane<const T>& plane : stack) {
        const T* const pixels = &plane(left, y);
        LANES for (int x = 0; x < count; ++x) below[x] += pixels[x] < medians[x];
      }
      LANES for (int x = 0; x < count; ++x) medians[x] =
          T(medians[x] - (below[x] > half ? bit : 0));
    }
    std::copy_n(medians, count, result);
  });
}

}  // namespace

template <class T>
void StackMean(Stack<T> stack, Plane<T> out, int top) {
  if (stack.size() <= INT16_MAX) return MeanIn<int32_t>(stack, out, top);
  MeanIn<int64_t>(stack, out, top);
}
template void StackMean(Stack<uint8_t>, Plane<uint8_t>, int);
template void StackMean(Stack<int16_t>, Plane<int16_t>, int);
template void StackMean(Stack<uint16_t>, Plane<uint16_t>, int);

template <class T>
void StackMedian(Stack<T> stack, Plane<T> out, int top) {
  using Narrow = std::make_unsigned_t<T>;
  if (stack.size() <= std::numeric_limits<Narrow>::max()) return MedianIn<Narrow>(stack, out, top);
  MedianIn<uint32_t>(stack, out, top);
}
template void StackMedian(Stack<uint8_t>, Plane<uint8_t>, int);
template void StackMedian(Stack<int16_t>, Plane<int16_t>, int);
template void StackMedian(Stack<uint16_t>, Plane<uint16_t>, int);
