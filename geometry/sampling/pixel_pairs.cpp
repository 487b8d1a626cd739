#include "geometry/sampling/pixel_pairs.h"

#include <cstring>

#include "frame/parallel.h"
#include "geometry/points.h"
#include "geometry/sampling/sampling.h"

namespace {

constexpr int kLanes = 16, kBlock = 4 * kLanes;

KERNEL void PairRows(const uint8_t* upper, const uint8_t* lower, int width, uint16_t* pairs) {
  LANES for (int x = 0; x < width; ++x) pairs[x] = uint16_t(upper[x] | lower[x] << 8);
}

// A stretch of one row of the grid, sampled in three steps. `kIsInside` if no sample lies in the
// last column or row, or beyond.
template <bool kIsInside>
struct Stretch {
  int32_t places[kBlock];             // of the upper left one of the four pixels around a sample
  float right[kBlock], down[kBlock];  // from there to the sample
  uint32_t pixels[kBlock];            // the four: upper left, lower left, upper right, lower right

  // `step` leads from one sample to the next.
  KERNEL_INLINE void Locate(PointFloat start, PointDouble step, int first, int count,
                            Plane<const uint16_t> pairs) {
    const SampleBounds<float> bounds(pairs);
    for (int k = 0; k < count; k += kLanes) {
      LANES_ROLLED for (int i = k; i < k + kLanes; ++i) {
        PointFloat at{float(start.x + (first + i) * step.x), float(start.y + (first + i) * step.y)};
        if constexpr (!kIsInside) at = bounds.Nearest(at);
        int column = int(at.x), row = int(at.y);
        if constexpr (!kIsInside) {
          column = std::min(column, pairs.width - 2);
          row = std::min(row, pairs.height - 2);
        }
        right[i] = at.x - float(column);
        down[i] = at.y - float(row);
        places[i] = row * pairs.width + column;
      }
    }
  }

  KERNEL_INLINE void Fetch(const uint16_t* pairs, int count) {
    for (int i = 0; i < count; ++i) std::memcpy(&pixels[i], pairs + places[i], sizeof(uint32_t));
  }

  KERNEL_INLINE void AddTo(int32_t* sums, int count) const {
    for (int k = 0; k < count; k += kLanes) {
      LANES_ROLLED for (int i = k; i < k + kLanes; ++i) {
        const auto level = [&](int pixel) { return int32_t(pixels[i] >> 8 * pixel & 255); };
        const BilinearCell<int32_t, float> cell{level(0), level(2), level(1),
                                                level(3), right[i], down[i]};
        sums[i] += cell.Blend();
      }
    }
  }
};

// Single and double precision take turns as in ResampleQuadrilateralProfile: that decides the last
// bit.
struct Grid {
  struct Row {
    PointFloat start;
    PointDouble step;  // from one sample to the next
  };

  Grid(const PointFloat* corners, int rows, int columns)
      : a(corners[0]), b(corners[1]), height(rows), perSample(1.0 / std::max(columns - 1, 1)) {
    const float gaps = float(std::max(rows - 1, 1));
    downA = {(corners[3].x - a.x) / gaps, (corners[3].y - a.y) / gaps};
    downB = {(corners[2].x - b.x) / gaps, (corners[2].y - b.y) / gaps};
  }

  KERNEL_INLINE Row RowAt(int y) const {
    const PointFloat start = ToFloat(ToDouble(a) + y * downA);
    const PointFloat end = ToFloat(ToDouble(b) + y * downB);
    return {start, perSample * PointDouble{end.x - start.x, end.y - start.y}};
  }

  // Whether no sample of these columns lies in the last column or row of the image, or beyond.
  KERNEL_INLINE bool IsInside(int first, int last, Plane<const uint16_t> image) const {
    const auto isInside = [&](const Row& row, int k) {  // with a pixel's room to round
      const PointDouble p = ToDouble(row.start) + k * row.step;
      return p.x >= 1 && p.y >= 1 && p.x <= image.width - 2 && p.y <= image.height - 2;
    };
    const Row top = RowAt(0), bottom = RowAt(height - 1);
    return isInside(top, first) && isInside(top, last) && isInside(bottom, first) &&
           isInside(bottom, last);
  }

  PointFloat a, b;
  PointDouble downA, downB;
  int height;
  double perSample;
};

// Of the columns from `begin` to `end`.
template <bool kIsInside>
KERNEL void SumColumns(Plane<const uint16_t> pairs, const Grid& grid, int begin, int end,
                       int32_t* sums) {
  constexpr int kTogether = 4;  // so that no read has to wait for the write just before it
  Stretch<kIsInside> stretches[kTogether];
  for (int first = begin; first < end; first += kBlock) {
    const int count = std::min(end - first, kBlock);
    int32_t block[kBlock] = {};
    for (int row = 0; row < grid.height; row += kTogether) {
      const int together = std::min(grid.height - row, kTogether);
      for (int i = 0; i < together; ++i) {
        const auto [start, step] = grid.RowAt(row + i);
        stretches[i].Locate(start, step, first, count, pairs);
      }
      for (int i = 0; i < together; ++i) stretches[i].Fetch(pairs.first, count);
      for (int i = 0; i < together; ++i) stretches[i].AddTo(block, count);
    }
    std::copy_n(block, count, sums + first);
  }
}

}  // namespace

PixelPairs::PixelPairs(Plane<const uint8_t> image)
    : width_(image.width),
      height_(image.height),
      pairs_(NewLargeArray<uint16_t>(size_t(width_) * size_t(height_))) {
  ParallelRows(height_ - 1, width_ * sizeof(uint16_t), [&](int begin, int end) {
    for (int y = begin; y < end; ++y)
      PairRows(image.row(y), image.row(y + 1), width_, &pairs_[size_t(y) * width_]);
  });
}

void PixelPairs::SumQuadrilateral(const PointFloat* corners, int height,
                                  std::span<int32_t> sums) const {
  const Plane<const uint16_t> pairs{pairs_.get(), width_, width_, height_};
  const int width = int(sums.size());
  const Grid grid(corners, height, width);
  // For most, the corners tell at once.
  const bool isInside = std::all_of(corners, corners + 4, [&](PointFloat p) {  // with room to round
    return p.x >= 1 && p.y >= 1 && p.x <= float(width_ - 3) && p.y <= float(height_ - 3);
  });
  // Where a search runs up to a border, only the blocks that reach it have to look after it.
  const int together = isInside ? width : kBlock;
  for (int first = 0; first < width; first += together) {
    const int end = std::min(first + together, width);
    const bool areInside = isInside || grid.IsInside(first, end - 1, pairs);
    (areInside ? SumColumns<true> : SumColumns<false>)(pairs, grid, first, end, sums.data());
  }
}
