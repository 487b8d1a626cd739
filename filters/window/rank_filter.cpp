/*
 * Replaces pixels by the one of a given rank in the window around them, with a method picked by
 * rank, window area and pixel type. NthOrderFilterImpl prepares the source's border, limits the
 * rank and passes bands of the image to Ranks. From there the work goes to a minimum or maximum, a
 * sorting network, cumulative histograms for byte pixels, or tiles sorted in advance. The last two
 * slide their window and update counts or a set as pixels enter and leave, so the order of adding
 * and removing matters.
 */
#include "filters/window/rank_filter.h"

#include <array>
#include <numeric>
#include <vector>

#include "filters/cells.h"
#include "filters/ordered_key.h"
#include "filters/window/median_network.h"
#include "platform/kernels/extreme.h"

namespace {

constexpr int kLevels = 256;

// For each level, how many pixels are at most that bright. The pixel of a rank is the number of
// levels whose count does not exceed the rank, which vector code finds without a search.
template <class Count>
struct alignas(64) Cumulative {
  // Both a single column's pixels and a whole window's are counted here, so Count must hold the
  // window's area.
  Count atMost[kLevels];
};

// Entries 255 - pixel and on are the counts of a single pixel.
template <class Count>
constexpr auto kSteps = [] {
  std::array<Count, 2 * kLevels> steps{};
  // The ones start at entry 255 and the last pointer, for pixel 0, starts there too, so 256
  // entries can be read from any start.
  std::fill(steps.begin() + kLevels - 1, steps.end(), 1);
  return steps;
}();

template <class Count>
KERNEL_INLINE const Count* CountsOf(uint8_t pixel) {
  // Pixel 3 starts at entry 252: levels 0 to 2 read zeros and levels 3 to 255 read ones.
  return kSteps<Count>.data() + (kLevels - 1 - pixel);
}

template <class Count>
KERNEL_INLINE void Add(Cumulative<Count>& sum, const Count* more) {
  LANES for (int i = 0; i < kLevels; ++i) sum.atMost[i] += more[i];
}
template <class Count>
KERNEL_INLINE void Subtract(Cumulative<Count>& sum, const Count* less) {
  LANES for (int i = 0; i < kLevels; ++i) sum.atMost[i] -= less[i];
}

// `columns` has a zeroed entry for each column of `covered`.
template <class Count>
KERNEL void RanksOfStrip(Plane<const uint8_t> covered, Plane<uint8_t> out, Window window,
                         Count rank, Cumulative<Count>* columns) {
  // A row below starts with the window's upper height - 1 rows in `columns`, adds its bottom row,
  // and takes its top row out again for the next one.
  for (int y = 0; y < window.height - 1; ++y) {
    for (int x = 0; x < covered.width; ++x) Add(columns[x], CountsOf<Count>(covered(x, y)));
  }
  for (int y = 0; y < out.height; ++y) {
    const uint8_t *const top = covered.row(y), *const bottom = covered.row(y + window.height - 1);
    uint8_t* const results = out.row(y);
    Cumulative<Count> sum{};
    for (int x = 0; x < covered.width; ++x) {
      Add(columns[x], CountsOf<Count>(bottom[x]));
      Add(sum, columns[x].atMost);
      const int left = x - window.width + 1;
      // The first width - 1 columns just fill the sum; no window is complete yet.
      if (left < 0) continue;
      // With pixels 5, 5, 9 and rank 1, levels 0 to 4 count 0 and level 5 counts 2, so five levels
      // pass and the result is 5. Level 255 counts the whole window, which is above any rank, so
      // at most 255 levels pass and even a uint8_t holds the number.
      Count level = 0;
      for (int i = 0; i < kLevels; ++i) level += Count(sum.atMost[i] <= rank);
      results[left] = uint8_t(level);
      // The column leaves the sum while it still has its top pixel, as it was added; the other
      // order would leave that pixel behind in the sum.
      Subtract(sum, columns[left].atMost);
      Subtract(columns[left], CountsOf<Count>(top[left]));
    }
    // The last width - 1 columns are never the left edge of a window, so their top pixels leave
    // here.
    for (int x = out.width; x < covered.width; ++x) Subtract(columns[x], CountsOf<Count>(top[x]));
  }
}

// In strips, whose columns stay in the cache.
template <class Count>
void RanksByHistograms(Plane<const uint8_t> in, Plane<uint8_t> out, Window window, int64_t rank) {
  // Neighbouring strips share width - 1 columns of input, which stays below a quarter of a full
  // strip's width.
  const int strip = std::max(128, 4 * window.width);
  std::vector<Cumulative<Count>> columns;
  for (int left = 0, width; left < out.width; left += width) {
    width = std::min(strip, out.width - left);
    const auto covered = window.Covered(in.part(left, 0, width, out.height));
    // Clears the counts of the strip before, as RanksOfStrip needs.
    columns.assign(covered.width, {});
    RanksOfStrip(covered, out.part(left, 0, width, out.height), window, Count(rank),
                 columns.data());
  }
}

// A set of distinct numbers as bits, with a cursor that stays near the last one asked for.
class OrdinalSet {
 public:
  explicit OrdinalSet(uint64_t* zeroedWords) : words_(zeroedWords) {}

  // Adds (+1) numbers that are absent, or removes (-1) ones that are present.
  KERNEL_INLINE void Toggle(Plane<const uint32_t> ordinals, int sign) {
    int64_t before = 0;
    for (int y = 0; y < ordinals.height; ++y) {
      for (const uint32_t ordinal : ordinals.line(y)) {
        // The same flip adds and removes, which is why a number must not be added twice or removed
        // when absent.
        words_[ordinal / 64] ^= uint64_t{1} << ordinal % 64;
        before += ordinal / 64 < cursor_;
      }
    }
    beforeCursor_ += sign * before;
  }

  // The set must hold more than `rank` numbers, or the second loop runs past the words. The loops
  // move the cursor to the word where the rank falls: with 3 numbers in word 0 and 5 in word 1,
  // rank 4 stops at word 1 with 3 before it, and one lower bit is cleared to reach the second
  // number there.
  KERNEL_INLINE uint32_t OfRank(int64_t rank) {
    while (beforeCursor_ > rank) beforeCursor_ -= std::popcount(words_[--cursor_]);
    while (beforeCursor_ + std::popcount(words_[cursor_]) <= rank)
      beforeCursor_ += std::popcount(words_[cursor_++]);
    uint64_t word = words_[cursor_];
    for (int64_t i = beforeCursor_; i < rank; ++i) word &= word - 1;
    return cursor_ * 64 + std::countr_zero(word);
  }

 private:
  uint64_t* words_;
  uint32_t cursor_ = 0;  // a word
  int64_t beforeCursor_ = 0;
};

// The window runs down one column and up the next.
KERNEL void SelectOrdinals(Plane<const uint32_t> ordinals, Plane<uint32_t> out, Window window,
                           int64_t rank, OrdinalSet set) {
  // The set starts without the window's right column, which the loop adds, and `y` carries over
  // from one column to the next. With three output rows it goes 0, 1, 2 and then 2, 1, 0.
  const int width = window.width, height = window.height;
  set.Toggle(ordinals.part(0, 0, width - 1, height), 1);
  for (int x = 0, y = 0; x < out.width; ++x) {
    set.Toggle(ordinals.part(x + width - 1, y, 1, height), 1);
    out(x, y) = set.OfRank(rank);
    const bool down = y == 0;
    for (int step = 1; step < out.height; ++step) {
      // Going down, the top row leaves before `y` moves and the new bottom row enters after; going
      // up, the two change places.
      set.Toggle(ordinals.part(x, down ? y : y + height - 1, width, 1), -1);
      y += down ? 1 : -1;
      set.Toggle(ordinals.part(x, down ? y + height - 1 : y, width, 1), 1);
      out(x, y) = set.OfRank(rank);
    }
    // The left column leaves at the height where the run ended, and the next turn adds its right
    // column at that same height.
    set.Toggle(ordinals.part(x, y, 1, height), -1);
  }
}

// For pixels of too many levels, or windows of too many pixels, for a histogram: the pixels of a
// tile are sorted once, and a window is the set of their places in that order.
class TileRanks {
 public:
  // A place is a pixel's index in the covered tile, row by row. Selection yields positions in the
  // sorted order, whose keys are turned back into pixels.
  template <class T>
  void Run(Plane<const T> covered, Plane<T> out, Window window, int64_t rank) {
    sorted_.resize(size_t(covered.width) * covered.height);
    for (uint32_t y = 0, place = 0; y < uint32_t(covered.height); ++y) {
      for (const T pixel : covered.line(y)) sorted_[place] = {KeyOfPixel(pixel), place}, ++place;
    }
    // The lowest byte goes first, and since a pass keeps the order of equal digits, later bytes do
    // not undo earlier ones.
    for (size_t byte = 0; byte < sizeof(T); ++byte) SortByByte(byte);
    Select(covered.width, out.width, out.height, window, rank);
    const uint32_t* selected = selected_.data();
    for (int y = 0; y < out.height; ++y) {
      for (T& pixel : out.line(y)) pixel = PixelOfKey<T>(OrderedKey<T>(sorted_[*selected++].key));
    }
  }

 private:
  struct Entry {
    uint32_t key, place;
  };

  void SortByByte(size_t byte) {
    const auto digit = [=](Entry entry) { return uint8_t(entry.key >> 8 * byte); };
    std::array<uint32_t, kLevels> starts{};
    for (const Entry entry : sorted_) ++starts[digit(entry)];
    // Counts of 2, 0, 3 become starts of 0, 2, 2.
    std::exclusive_scan(starts.begin(), starts.end(), starts.begin(), 0u);
    spare_.resize(sorted_.size());
    for (const Entry entry : sorted_) spare_[starts[digit(entry)]++] = entry;
    sorted_.swap(spare_);
  }

  void Select(int coveredWidth, int width, int height, Window window, int64_t rank) {
    ordinals_.resize(sorted_.size());
    // Turns the order around, from position to place into place to position. Equal pixels still
    // get distinct numbers, as OrdinalSet requires.
    for (uint32_t i = 0; i < sorted_.size(); ++i) ordinals_[sorted_[i].place] = i;
    words_.assign(sorted_.size() / 64 + 1, 0);
    selected_.resize(size_t(width) * height);
    SelectOrdinals(TableOf(ordinals_.data(), coveredWidth, height + window.height - 1),
                   {selected_.data(), width, width, height}, window, rank,
                   OrdinalSet(words_.data()));
  }

  // Kept between tiles, so that their memory is used again.
  std::vector<Entry> sorted_, spare_;
  std::vector<uint32_t> ordinals_, selected_;
  std::vector<uint64_t> words_;
};

template <class T>
void RanksByTiles(Plane<const T> in, Plane<T> out, Window window, int64_t rank) {
  // Tiles no smaller than the window keep the covered area of a full tile below four times its
  // output.
  const int tileWidth = std::max(32, window.width), tileHeight = std::max(32, window.height);
  TileRanks tiles;
  for (int top = 0, height; top < out.height; top += height) {
    height = std::min(tileHeight, out.height - top);
    for (int left = 0, width; left < out.width; left += width) {
      width = std::min(tileWidth, out.width - left);
      tiles.Run(window.Covered(in.part(left, top, width, height)),
                out.part(left, top, width, height), window, rank);
    }
  }
}

// The pixels of the largest windows that a network sorts faster; only speed depends on it.
template <class T>
constexpr int kLargestNetwork = sizeof(T) == 1 ? 36 : 49;

template <class T>
void Ranks(Plane<const T> in, Plane<T> out, Window window, int64_t rank) {
  const int64_t count = window.area();
  if (rank == 0 || rank == count - 1) {
    // One row of ones serves the whole box, because a stride of 0 makes its rows the same memory.
    const std::vector<int32_t> ones(window.width, 1);
    const Plane<const int32_t> box{ones.data(), 0, window.width, window.height};
    return WindowExtreme(in, out, {box, box}, rank ? Extreme::kMaximum : Extreme::kMinimum);
  }
  if (rank == count / 2 && HasMedianNetwork(window)) return MedianByNetwork(in, out, window.width);
  if (count <= kLargestNetwork<T>) return RankByNetwork(in, out, window, int(rank));
  // The area decides the counter: 15 x 17 is 255 and fits a byte, 16 x 16 is 256 and needs two.
  if constexpr (sizeof(T) == 1) {
    if (count <= UINT8_MAX) return RanksByHistograms<uint8_t>(in, out, window, rank);
    if (count <= UINT16_MAX) return RanksByHistograms<uint16_t>(in, out, window, rank);
  }
  RanksByTiles(in, out, window, rank);
}

// NaN alone differs from itself. The loop does not stop early, which leaves it free of branches.
KERNEL bool HoldsNaN(Plane<const float> pixels) {
  int found = 0;
  for (int y = 0; y < pixels.height; ++y) {
    for (const float pixel : pixels.line(y)) found |= pixel != pixel;
  }
  return found;
}

}  // namespace

Status NthOrderFilterImpl(GRImage_struct* source, const GRImage_struct* mask,
                          GRImage_struct* destination, int width, int height, int64_t rank) {
  return StatusOf([&] {
    const Window window(width, height);
    PrepareWindowSource(source, window.reach());
    // A rank of -1 becomes 0, and 99 in a window of 2 x 5 becomes 9.
    rank = std::clamp<int64_t>(rank, 0, window.area() - 1);
    FilterUnderMask(source, mask, destination, [&](const PixelOperationRecord& record) {
      // NaN has no place in an order, so the pixels are looked through before the bands of this
      // record are written.
      if (source->type == OVRA_IMAGE_FLOAT)
        ThrowUnless(!HoldsNaN(FirstOf<float>(record)), kPixelNotANumber);
      FilterBands(record, std::min<int64_t>(window.area() / 4 + 1, 64),
                  [&](auto in, auto out) { Ranks(in, out, window, rank); });
    });
  });
}
