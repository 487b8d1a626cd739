/*
 * Finds medians and other ranks with sorting networks, whose comparisons don't depend on the
 * pixels, so that many windows can be handled side by side. ForEachExchange generates the
 * networks. For medians of 3 x 3 and 5 x 5 they are fixed at compile time and work on sorted
 * columns that neighbouring windows share. For other windows and ranks, ExchangesFor cuts the
 * network down at run time and SelectRanks applies it to strips of keys.
 */
#include "filters/window/median_network.h"

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

#include "filters/ordered_key.h"

namespace {

// Batcher's odd-even merge sort.
template <class Visit>
constexpr void ForEachExchange(int count, Visit visit) {
  // Merges sorted runs of length `sorted` in pairs until one run is left. For a count of 4 the
  // visits are (0,1), (2,3), (0,2), (1,3), (1,2). The order binds, since each exchange relies on
  // those before it.
  for (int sorted = 1; sorted < count; sorted *= 2) {
    for (int gap = sorted; gap > 0; gap /= 2) {
      for (int first = gap % sorted; first + gap < count; first += 2 * gap) {
        for (int i = first; i < first + gap && i + gap < count; ++i) {
          // Keeps an exchange within the two runs being merged.
          if (i / (2 * sorted) == (i + gap) / (2 * sorted)) visit(i, i + gap);
        }
      }
    }
  }
}

struct Exchange {
  int low, high;
};

struct Network {
  // Enough for the 13 candidates of a 5 x 5 window, the largest network built here. An overrun
  // would stop the compilation, as kNetwork is a constant.
  Exchange exchanges[64] = {};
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
    // Both values are read before either is written.
    const T a = values[kPair.low], b = values[kPair.high];
    values[kPair.low] = a < b ? a : b;
    values[kPair.high] = a < b ? b : a;
  });
}

// In a square with sorted rows and columns, an entry cannot be the median when more than half of
// the entries lie on one side of it.
constexpr bool MayBeMedian(int side, int position) {
  const int row = position / side, column = position % side;
  // In a 3 x 3 square the limit is 5. The top left entry has 9 entries, itself included, that are
  // no lower, so it is out; only the diagonal from top right to bottom left remains. In a 5 x 5
  // square 13 entries remain.
  return std::max((row + 1) * (column + 1), (side - row) * (side - column)) <= side * side / 2 + 1;
}

// Gives a candidate its slot in the packed array and, for a position past the end, the number of
// candidates.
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
  // Sorting the rows of a square with sorted columns leaves the columns sorted, which is what
  // MayBeMedian presumes.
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
  // As many entries were dropped below the median as above it (6 and 6 for 5 x 5), so the middle
  // candidate is the median of the whole window.
  return candidates[kCandidates / 2];
}

// Neighbouring windows share their sorted columns.
template <int kSide, class T>
KERNEL __attribute__((flatten)) void Medians(Plane<const T> in, Plane<T> out) {
  // A strip of medians needs kSide - 1 more columns than it has results, at most 4, and the extra
  // 64 hold them.
  constexpr int kStrip = 2048 / sizeof(T), kStep = kStrip + 64;  // windows reach beyond the strip
  alignas(64) T columns[kSide * kStep];
  for (int y = 0; y < out.height; ++y) {
    for (int left = 0, count; left < out.width; left += count) {
      count = std::min(kStrip, out.width - left);
      // The top left corner of the first window. `in` must be readable kSide / 2 pixels beyond
      // `out` on all sides and must not share its memory, since later rows still read the pixels
      // of this one.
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

// Those of the network that decide which value comes to the place `rank`.
std::vector<Exchange> ExchangesFor(int count, int rank) {
  std::vector<Exchange> all, needed;
  ForEachExchange(count, [&](int low, int high) { all.push_back({low, high}); });
  std::vector<bool> matters(count);
  matters[rank] = true;
  // Goes backwards from the wanted place: an exchange counts if either of its places matters
  // later, and then both matter before it. For the lowest of 3, (1,2) is dropped, while (0,2) and
  // (0,1) stay.
  for (const Exchange exchange : std::views::reverse(all)) {
    if (!matters[exchange.low] && !matters[exchange.high]) continue;
    matters[exchange.low] = matters[exchange.high] = true;
    needed.push_back(exchange);
  }
  // They were collected from last to first, but must run in the order of the network.
  std::ranges::reverse(needed);
  return needed;
}

template <class T>
constexpr int kStripOfKeys = 512 / sizeof(T);  // only speed depends on it

// Sorts the windows of a strip of pixels side by side. `keys` has a strip for each pixel of the
// window.
template <class T>
KERNEL void SelectRanks(Plane<const T> covered, Plane<T> out, Window window, int rank,
                        std::span<const Exchange> exchanges, OrderedKey<T>* keys) {
  constexpr int kStrip = kStripOfKeys<T>;
  for (int y = 0; y < out.height; ++y) {
    for (int left = 0; left < out.width; left += kStrip) {
      const int count = std::min(kStrip, out.width - left);
      // Strip number row * window.width + column holds that pixel of each window, so entry x of
      // all strips together makes up window x.
      OrderedKey<T>* strip = keys;
      for (int row = 0; row < window.height; ++row) {
        for (int column = 0; column < window.width; ++column, strip += kStrip) {
          const T* const pixels = &covered(left + column, y + row);
          LANES for (int x = 0; x < count; ++x) strip[x] = KeyOfPixel(pixels[x]);
        }
      }
      for (const auto [low, high] : exchanges) {
        OrderedKey<T>*const lows = keys + low * kStrip, *const highs = keys + high * kStrip;
        // Runs over the whole strip even if fewer windows are left. The keys beyond `count` are
        // left over or still initial, and their results are not read.
        LANES for (int x = 0; x < kStrip; ++x) {
          const auto a = lows[x], b = highs[x];
          lows[x] = a < b ? a : b;
          highs[x] = a < b ? b : a;
        }
      }
      // Only this strip is sure to hold its final values; exchanges that don't affect it were left
      // out.
      const OrderedKey<T>* const selected = keys + rank * kStrip;
      T* const results = &out(left, y);
      LANES for (int x = 0; x < count; ++x) results[x] = PixelOfKey<T>(selected[x]);
    }
  }
}

}  // namespace

template <class T>
void MedianByNetwork(Plane<const T> in, Plane<T> out, int side) {
  // A side other than 3 is treated as 5, so callers must pass one of the two.
  if (side == 3) return Medians<3>(in, out);
  Medians<5>(in, out);
}
template void MedianByNetwork(Plane<const uint8_t>, Plane<uint8_t>, int);
template void MedianByNetwork(Plane<const int16_t>, Plane<int16_t>, int);
template void MedianByNetwork(Plane<const uint16_t>, Plane<uint16_t>, int);
template void MedianByNetwork(Plane<const float>, Plane<float>, int);

template <class T>
void RankByNetwork(Plane<const T> in, Plane<T> out, Window window, int rank) {
  const int area = int(window.area());
  // Belongs to this call alone, so calls for different rows can run at the same time. `rank`
  // counts from 0, the lowest, and must be below the area.
  std::vector<OrderedKey<T>> keys(size_t(area) * kStripOfKeys<T>);
  SelectRanks(window.Covered(in), out, window, rank, ExchangesFor(area, rank), keys.data());
}
template void RankByNetwork(Plane<const uint8_t>, Plane<uint8_t>, Window, int);
template void RankByNetwork(Plane<const int16_t>, Plane<int16_t>, Window, int);
template void RankByNetwork(Plane<const uint16_t>, Plane<uint16_t>, Window, int);
template void RankByNetwork(Plane<const float>, Plane<float>, Window, int);
