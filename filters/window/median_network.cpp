#include "filters/window/median_network.h"

#include <array>
#include <utility>

namespace {

// Batcher's odd-even merge sort.
template <class Exchange>
constexpr void ForEachExchange(int count, Exchange exchange) {
  for (int sorted = 1; sorted < count; sorted *= 2) {
    for (int gap = sorted; gap > 0; gap /= 2) {
      for (int first = gap % sorted; first + gap < count; first += 2 * gap) {
        for (int i = first; i < first + gap && i + gap < count; ++i) {
          if (i / (2 * sorted) == (i + gap) / (2 * sorted)) exchange(i, i + gap);
        }
      }
    }
  }
}

struct Network {
  struct {
    int low, high;
  } exchanges[64] = {};
  int count = 0;
};

template <int kCount>
constexpr Network kNetwork = [] {
  Network network;
  ForEachExchange(kCount, [&](int low, int high) {
    network.exchanges[network.count++] = {low, high};
  });
  return network;
}();

// body(0), body(1), ... without a loop, so that the values it indexes stay in registers.
template <int kCount, class Body>
KERNEL_INLINE void Unrolled(Body body) {
  [&]<int... kIndex>(std::integer_sequence<int, kIndex...>) {
    (body(std::integral_constant<int, kIndex>()), ...);
  }
  (std::make_integer_sequence<int, kCount>());
}

// The compiler drops the comparisons whose results are not used.
template <class T, int kCount>
KERNEL_INLINE void Sort(T (&values)[kCount]) {
  Unrolled<kNetwork<kCount>.count>([&](auto i) {
    constexpr auto kPair = kNetwork<kCount>.exchanges[i];
    const T a = values[kPair.low], b = values[kPair.high];
    values[kPair.low] = a < b ? a : b;
    values[kPair.high] = a < b ? b : a;
  });
}

// In a square with sorted rows and columns, an entry cannot be the median when more than half of
// the entries lie on one side of it.
constexpr bool MayBeMedian(int side, int position) {
  const int row = position / side, column = position % side;
  return std::max((row + 1) * (column + 1), (side - row) * (side - column)) <= side * side / 2 + 1;
}

constexpr int CandidatesBefore(int side, int position) {
  int count = 0;
  for (int i = 0; i < position; ++i) count += MayBeMedian(side, i);
  return count;
}

template <int kSide, class T>
KERNEL_INLINE void SortColumn(const T* top, std::ptrdiff_t step, T* sorted, int sortedStep) {
  T column[kSide];
  Unrolled<kSide>([&](auto y) { column[y] = top[y * step]; });
  Sort(column);
  Unrolled<kSide>([&](auto y) { sorted[y * sortedStep] = column[y]; });
}

template <int kSide, class T>
KERNEL_INLINE T MedianOfSortedColumns(const T* columns, int step) {
  constexpr int kCandidates = CandidatesBefore(kSide, kSide * kSide);
  T candidates[kCandidates];
  Unrolled<kSide>([&](auto y) {
    T row[kSide];
    Unrolled<kSide>([&](auto x) { row[x] = columns[y * step + x]; });
    Sort(row);
    Unrolled<kSide>([&](auto x) {
      constexpr int kPosition = decltype(y)::value * kSide + x;
      constexpr int kSlot = CandidatesBefore(kSide, kPosition);
      if constexpr (MayBeMedian(kSide, kPosition)) candidates[kSlot] = row[x];
    });
  });
  Sort(candidates);
  return candidates[kCandidates / 2];
}

// Neighbouring windows share their sorted columns.
template <int kSide, class T>
KERNEL __attribute__((flatten)) void Medians(Plane<const T> in, Plane<T> out) {
  constexpr int kStrip = 2048 / sizeof(T), kStep = kStrip + 64;  // windows reach beyond the strip
  alignas(64) T columns[kSide * kStep];
  for (int y = 0; y < out.height; ++y) {
    for (int left = 0, count; left < out.width; left += count) {
      count = std::min(kStrip, out.width - left);
      const T* const top = &in(left - kSide / 2, y - kSide / 2);
      T* const medians = &out(left, y);
      LANES for (int x = 0; x < count + kSide - 1; ++x) {
        SortColumn<kSide>(top + x, in.step, columns + x, kStep);
      }
      LANES for (int x = 0; x < count; ++x) {
        medians[x] = MedianOfSortedColumns<kSide>(columns + x, kStep);
      }
    }
  }
}

}  // namespace

template <class T>
void MedianByNetwork(Plane<const T> in, Plane<T> out, int side) {
  if (side == 3) return Medians<3>(in, out);
  Medians<5>(in, out);
}
template void MedianByNetwork(Plane<const uint8_t>, Plane<uint8_t>, int);
template void MedianByNetwork(Plane<const int16_t>, Plane<int16_t>, int);
template void MedianByNetwork(Plane<const uint16_t>, Plane<uint16_t>, int);
template void MedianByNetwork(Plane<const float>, Plane<float>, int);
