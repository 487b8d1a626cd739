/*
 * Gathers count, sums and extremes of a pixel plane, for blocks side by side or for the whole
 * plane. Both ways cut the plane into tiles, reduce each tile to totals per column, and then join
 * neighbouring columns into blocks. The whole-plane version makes each block one tile wide, lets
 * threads fill separate elements of a list, and adds that list up in index order, so rounding does
 * not depend on the threads.
 */
#include "operators/statistics/moments.h"

#include <limits>
#include <vector>

#include "frame/parallel.h"

#include "platform/kernels/numbers.h"

namespace {

// A tile is summed down its columns first, which is vector work however narrow the blocks are.
constexpr int kTileWidth = 1024, kTileHeight = 64;

// A full tile has 65536 pixels, so squares of 8-bit values reach at most 65536 * 65025 =
// 4261478400, which still fits uint32_t. For 16-bit values one column of 64 squares can exceed
// that, hence int64_t.
template <class T>
struct ColumnMoments {
  using Limits = std::numeric_limits<T>;
  // Integers are summed exactly, and a whole tile fits.
  using Sum = std::conditional_t<Limits::is_integer,
                                 std::conditional_t<sizeof(T) == 1, uint32_t, int64_t>, double>;
  using Square = std::conditional_t<Limits::is_integer, uint32_t, double>;

  alignas(64) Sum sums[kTileWidth], squares[kTileWidth];
  alignas(64) T lows[kTileWidth], highs[kTileWidth];

  KERNEL_INLINE void Measure(Plane<const T> tile) {
    // Entries past the tile's width stay uninitialised, so Between may be called only after
    // Measure and with `end` at most that width.
    std::fill_n(sums, tile.width, 0);
    std::fill_n(squares, tile.width, 0);
    std::fill_n(lows, tile.width, kTop<T>);
    std::fill_n(highs, tile.width, kBottom<T>);
    for (int y = 0; y < tile.height; ++y) {
      // The rows of a tile lie too far apart for the processor to foresee them.
      Prefetch(tile.row(std::min(y + 2, tile.height - 1)), tile.width);
      LANES for (int x = 0; x < tile.width; ++x) {
        const T pixel = tile(x, y), low = lows[x], high = highs[x];
        sums[x] += pixel;
        // Unsigned arithmetic suits both signs: 65535 squared is 4294836225 and fits, and -3
        // becomes 4294967293, whose square wraps to 9.
        squares[x] += Square(pixel) * Square(pixel);
        // A comparison with NaN is false, so a NaN pixel leaves the extreme as it was.
        lows[x] = pixel < low ? pixel : low;
        highs[x] = pixel > high ? pixel : high;
      }
    }
  }

  KERNEL_INLINE Moments Between(int begin, int end, int height) const {
    Sum sum = 0, square = 0;
    T low = kTop<T>, high = kBottom<T>;
    for (int x = begin; x < end; ++x) {
      sum += sums[x];
      square += squares[x];
      low = std::min(low, lows[x]);
      high = std::max(high, highs[x]);
    }
    return {(end - begin) * height, double(sum), double(square), float(low), float(high)};
  }
};

// `left` is the tile's distance from the plane's left edge, from which the blocks are counted; a
// tile may begin or end in the middle of a block.
template <class T>
KERNEL __attribute__((flatten)) void AddTile(Plane<const T> tile, int64_t left, int blockWidth,
                                             Moments* blocks) {
  ColumnMoments<T> columns;
  columns.Measure(tile);
  int begin = 0;
  for (int64_t block = left / blockWidth; begin < tile.width; ++block) {
    // With blocks 300 wide, the tile at 1024 starts in block 3, which ends at 1200 - 1024 = 176
    // within the tile; block 4 follows up to 476. The 64-bit block index keeps the product from
    // overflowing for huge block widths.
    const int end = int(std::min<int64_t>((block + 1) * blockWidth - left, tile.width));
    blocks[block].Add(columns.Between(begin, end, tile.height));
    begin = end;
  }
}

}  // namespace

// A block wider or taller than a tile receives several contributions, so `blocks` must hold valid
// moments on entry.
template <class T>
void AddBlockMoments(Plane<const T> pixels, int blockWidth, std::span<Moments> blocks) {
  for (int64_t top = 0; top < pixels.height; top += kTileHeight) {
    for (int64_t left = 0; left < pixels.width; left += kTileWidth) {
      const int width = int(std::min<int64_t>(kTileWidth, pixels.width - left));
      const int height = int(std::min<int64_t>(kTileHeight, pixels.height - top));
      AddTile(pixels.part(int(left), int(top), width, height), left, blockWidth, blocks.data());
    }
  }
}

// The tiles are added in one order, whichever core has measured them.
template <class T>
Moments MomentsOf(Plane<const T> pixels) {
  // Without this an empty plane would still be given a tile, since (0 - 1) / 1024 + 1 is 1.
  if (pixels.empty()) return {};
  const size_t across = (pixels.width - 1) / kTileWidth + 1;
  const int down = (pixels.height - 1) / kTileHeight + 1;
  std::vector<Moments> tiles(across * down);
  ParallelRows(down, sizeof(T) * pixels.width * kTileHeight, [&](int begin, int end) {
    for (int k = begin; k < end; ++k) {
      const int top = k * kTileHeight, height = std::min(kTileHeight, pixels.height - top);
      // Each k owns its own stretch of `tiles`, so the threads need no lock.
      AddBlockMoments(pixels.rows(top, top + height), kTileWidth, {&tiles[k * across], across});
    }
  });
  Moments all;
  for (const Moments& tile : tiles) all.Add(tile);
  return all;
}

// The template bodies are in this file, so callers elsewhere can link only against the types
// instantiated here.
template void AddBlockMoments(Plane<const uint8_t>, int, std::span<Moments>);
template void AddBlockMoments(Plane<const int16_t>, int, std::span<Moments>);
template void AddBlockMoments(Plane<const uint16_t>, int, std::span<Moments>);
template void AddBlockMoments(Plane<const float>, int, std::span<Moments>);
template Moments MomentsOf(Plane<const uint8_t>);
template Moments MomentsOf(Plane<const int16_t>);
template Moments MomentsOf(Plane<const uint16_t>);
template Moments MomentsOf(Plane<const float>);
