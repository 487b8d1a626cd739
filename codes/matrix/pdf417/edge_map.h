// The pixels on strong edges of an image, with votes for the strips in which parallel edges crowd.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "codes/matrix/support/grey_picture.h"
#include "platform/services/runtime/large_lists.h"

namespace pdf417 {

// Angles are whole degrees below this, from the x axis towards the y axis.
inline constexpr int kAngles = 180;
// The image's diagonal has this many bins of distance, and its centre lies in the middle.
inline constexpr int kDistanceBins = 320;

// Cosine and sine times 65536.
struct FixedDirection {
  int cosine, sine;
};
FixedDirection DirectionOf(int angle);

// The bars run at `angle`, between two distances in that direction.
struct PDF417Band {
  int firstBin, lastBin, angle;
};

// A pixel on a strong edge, in one word. Its row counts from the first of a part of the map. No
// camera has 2^24 columns.
class EdgePixel {
 public:
  static constexpr int kRows = 64;  // of a part, at most

  EdgePixel() = default;
  EdgePixel(int column, int row, bool isRightLighter, bool isBelowLighter)
      : word_(uint32_t(column) << 8 | uint32_t(row) << 2 | isRightLighter << 1 | isBelowLighter) {}

  KERNEL_INLINE int column() const { return int(word_ >> 8); }
  KERNEL_INLINE int row() const { return word_ >> 2 & (kRows - 1); }
  bool isRightLighter() const { return word_ & 2; }
  bool isBelowLighter() const { return word_ & 1; }

 private:
  uint32_t word_;
};

class EdgeMap {
 public:
  // By angle: how the edges that may run at about that angle spread along it.
  using Votes = std::array<std::array<int32_t, kDistanceBins>, kAngles>;

  explicit EdgeMap(GreyView image);

  // Takes out the bars of these bands, with their votes.
  void RemoveBands(std::span<const PDF417Band> bands);

  int width() const { return width_; }
  int height() const { return height_; }
  double diagonal() const { return diagonal_; }
  const Votes& votes() const { return votes_[0]; }

  // Calls visit(x, y, pixel) for the edges that run at `angle`, in any order. Their places count
  // from the centre of the image.
  void ForEachEdge(int angle, auto visit) const {
    for (const Part& part : parts_) {
      for (const EdgePixel pixel : part.along(angle))
        visit(part.left + pixel.column(), part.top + pixel.row(), pixel);
    }
  }

 private:
  class Lister;

  // The edges of a few rows, sorted by the angle at which they run.
  struct Part {
    std::span<EdgePixel> along(int angle) const {
      return {pixels.get() + starts[angle], counts[angle]};
    }
    // As long as none is taken out.
    std::span<const EdgePixel> between(int firstAngle, int lastAngle) const {
      return {&pixels[starts[firstAngle]], &pixels[starts[lastAngle]] + counts[lastAngle]};
    }

    int left, top;  // from the centre of the image
    LargeArray<EdgePixel> pixels;
    std::array<uint32_t, kAngles> starts, counts;
  };

  void CountInParallel(size_t costPerPart, auto count);
  void Count(const Part& part, std::span<const EdgePixel> edges, int angle, int32_t vote,
             Votes& votes) const;

  int width_, height_;
  double diagonal_;
  std::vector<Part> parts_;
  LargeArray<Votes> votes_;
};

}  // namespace pdf417
