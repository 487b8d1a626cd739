// Warps: every destination pixel is made from the source pixels around a position of its own.
//
// A mapping says where to look. mapping(x, y) returns a callable that gives the SourcePosition of
// destination pixel (x + i, y), for 0 <= i < kWarpStrip.
// A rule makes the pixel: rule(cell, fx, fy), from the WarpCell of Rule::kTaps pixels a side.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "platform/kernels/kernel.h"

inline constexpr int kWarpStrip = 128;  // only speed depends on it

// fx to the right of pixel (column, row) and fy below it, in units that mapping and rule agree on.
struct SourcePosition {
  int32_t column, row;
  int32_t fx, fy;
};

// The pixels around a position, as at[row][column].
template <class T, int kTaps>
struct WarpCell {
  static constexpr int kCentre = (kTaps - 1) / 2;  // index of the position's own row and column
  T at[kTaps][kTaps];
};

template <class T>
struct CellCorners {
  T upperLeft, upperRight, lowerLeft, lowerRight;
};

// Small pixels are cut from whole words, which costs less than sorting them across vector lanes.
template <class T>
KERNEL_INLINE auto CornersOf(const WarpCell<T, 2>& cell) {
  if constexpr (sizeof(T) == 1) {
    uint32_t word;
    std::memcpy(&word, &cell, sizeof word);
    return CellCorners<uint32_t>{word & 255, word >> 8 & 255, word >> 16 & 255, word >> 24};
  } else if constexpr (sizeof(T) == 2) {
    using Word = std::conditional_t<std::is_signed_v<T>, int32_t, uint32_t>;
    Word upper, lower;
    std::memcpy(&upper, cell.at[0], sizeof upper);
    std::memcpy(&lower, cell.at[1], sizeof lower);
    return CellCorners<Word>{upper << 16 >> 16, upper >> 16, lower << 16 >> 16, lower >> 16};
  } else {
    return CellCorners<T>{cell.at[0][0], cell.at[0][1], cell.at[1][0], cell.at[1][1]};
  }
}

// The rule for mappings that round their positions themselves.
struct PickPixel {
  static constexpr int kTaps = 1;
  template <class T>
  KERNEL_INLINE T operator()(const WarpCell<T, 1>& cell, int, int) const {
    return cell.at[0][0];
  }
};

// A piece of a destination row. Its three steps are three loops, since only the scattered reads of
// the second cannot be vectorised.
template <class T, int kTaps>
class WarpStrip {
 public:
  KERNEL_INLINE explicit WarpStrip(Plane<const T> source) : source_(source) {}

  template <class Line, class Rule>
  KERNEL_INLINE void Draw(Line line, Rule rule, T fill, T* out, int count) {
    const uint32_t places = Locate(line, count);
    if (places == kOutside) return void(std::fill_n(out, count, fill));
    if (places & kInside) FetchInside(count);
    if (places & kOnEdge) FetchEdges(line, count);
    LANES for (int i = 0; i < count; ++i) {
      const T pixel = rule(cells_[i], fx_[i], fy_[i]);
      out[i] = place_[i] == kOutside ? fill : pixel;
    }
  }

 private:
  // Where a cell lies on the source.
  static constexpr uint32_t kOutside = 0, kOnEdge = 1, kInside = 2;
  static constexpr int kCentre = WarpCell<T, kTaps>::kCentre;

  // Returns the places that occur. Cells that are not inside get the offset 0.
  template <class Line>
  KERNEL_INLINE uint32_t Locate(Line line, int count) {
    constexpr uint32_t kReach = kTaps - 1;
    const uint32_t step = source_.step, width = source_.width, height = source_.height;
    // Beyond the range of the offsets every cell goes the slow way of the edges.
    const bool addressable = source_.step * source_.height <= UINT32_MAX;
    const uint32_t innerWidth = addressable && width > kReach ? width - kReach : 0;
    const uint32_t innerHeight = height > kReach ? height - kReach : 0;
    uint32_t places = kOutside;
    for (int i = 0; i < count; ++i) {
      const SourcePosition position = line(i);
      const uint32_t left = uint32_t(position.column) - kCentre;
      const uint32_t top = uint32_t(position.row) - kCentre;
      const bool inside = (left < innerWidth) & (top < innerHeight);
      const bool touches = (left + kReach < width + kReach) & (top + kReach < height + kReach);
      const uint32_t place = uint32_t(touches) + uint32_t(inside);
      offset_[i] = inside ? top * step + left : 0;
      fx_[i] = position.fx;
      fy_[i] = position.fy;
      place_[i] = place;
      places |= place;
    }
    return places;
  }

  KERNEL_INLINE void FetchInside(int count) {
    const Plane<const T> source = source_;
    _Pragma("GCC unroll 4") for (int i = 0; i < count; ++i) {
      const T* corner = source.first + offset_[i];
      for (int y = 0; y < kTaps; ++y)
        std::memcpy(cells_[i].at[y], corner + y * source.step, kTaps * sizeof(T));
    }
  }

  template <class Line>
  KERNEL_INLINE void FetchEdges(Line line, int count) {
    for (int i = 0; i < count; ++i) {
      const void* next = std::memchr(place_ + i, kOnEdge, count - i);
      if (!next) return;
      i = int(static_cast<const uint8_t*>(next) - place_);
      const SourcePosition position = line(i);
      for (int y = 0; y < kTaps; ++y) {
        const T* row = source_.row(std::clamp(position.row - kCentre + y, 0, source_.height - 1));
        for (int x = 0; x < kTaps; ++x)
          cells_[i].at[y][x] = row[std::clamp(position.column - kCentre + x, 0, source_.width - 1)];
      }
    }
  }

  alignas(64) WarpCell<T, kTaps> cells_[kWarpStrip] = {};
  alignas(64) uint32_t offset_[kWarpStrip];
  alignas(64) int32_t fx_[kWarpStrip], fy_[kWarpStrip];
  alignas(64) uint8_t place_[kWarpStrip];
  Plane<const T> source_;
};

// The box around what a tile's corners read, unless that is scattered. The processor cannot foresee
// it, so it is asked for while the tile before it is drawn. Only speed depends on any of this.
template <class T, class Mapping>
KERNEL_INLINE Plane<const T> SourceOfTile(Plane<const T> in, Mapping mapping, int x, int y,
                                          int columns, int rows) {
  int left = in.width - 1, top = in.height - 1, right = 0, bottom = 0;
  for (int corner = 0; corner < 4; ++corner) {
    const SourcePosition at = mapping(x, y + corner / 2 * (rows - 1))(corner % 2 * (columns - 1));
    left = std::min(left, std::max(at.column, 0));
    top = std::min(top, std::max(at.row, 0));
    right = std::max(right, std::min(at.column, in.width - 1));
    bottom = std::max(bottom, std::min(at.row, in.height - 1));
  }
  const Plane<const T> box = in.part(left, top, right - left + 1, bottom - top + 1);
  const bool mostlyRead = !box.empty() && int64_t{box.width} * box.height <= 6 * columns * rows;
  return mostlyRead ? box : Plane<const T>{};
}

template <class T>
KERNEL_INLINE void PrefetchRows(Plane<T> plane, int begin, int end) {
  constexpr int kPerLine = 64 / sizeof(T);
  if (plane.empty()) return;
  for (int y = begin; y < end; ++y) {
    for (int x = 0; x < plane.width - 1; x += kPerLine) __builtin_prefetch(&plane(x, y), 0, 2);
    __builtin_prefetch(&plane(plane.width - 1, y), 0, 2);
  }
}

// Writes rows [begin, end) of `out`. A cell that hangs over the edge of `in` repeats the edge
// pixels; one that misses it gives `fill`. `in` has pixels and does not overlap `out`.
template <class T, class Mapping, class Rule>
KERNEL __attribute__((flatten)) void WarpRows(Plane<const T> in, Plane<T> out, int begin, int end,
                                              Mapping mapping, Rule rule, T fill) {
  // Tile by tile, so that source lines which a slanted row crosses are still cached for the next.
  // Only speed depends on the tile's size.
  constexpr int kTileRows = 64;
  WarpStrip<T, Rule::kTaps> strip(in);
  for (int top = begin, rows; top < end; top += rows) {
    rows = std::min(kTileRows, end - top);
    for (int x = 0, count; x < out.width; x += count) {
      count = std::min(kWarpStrip, out.width - x);
      const int next = x + count, nextCount = std::min(kWarpStrip, out.width - next);
      const Plane<const T> nextIn =
          nextCount > 0 ? SourceOfTile(in, mapping, next, top, nextCount, rows) : Plane<const T>{};
      for (int y = 0; y < rows; ++y) {
        PrefetchRows(nextIn, nextIn.height * y / rows, nextIn.height * (y + 1) / rows);
        PrefetchRows(out.part(next, top, nextCount, rows), y, y + 1);
        strip.Draw(mapping(x, top + y), rule, fill, &out(x, top + y), count);
      }
    }
  }
}
