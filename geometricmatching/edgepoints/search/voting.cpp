#include "geometricmatching/edgepoints/search/voting.h"

namespace GeometricMatching::GHT {
namespace {

constexpr int kBorder = 8;  // holds the spread, and the idle lanes of its vectors

// Returns how many of the votes fall inside the outermost cells.
size_t ListVotes(PoseTables pose, int tableCount, std::span<const Voter> voters, int width,
                 int height, uint32_t step, uint32_t* votes) {
  size_t count = 0;
  for (const auto [x, y, bin] : voters) {
    for (const auto [dx, dy] : pose.Tables(bin, 0, tableCount)) {
      const uint32_t column = x + dx, row = y + dy;
      votes[count] = (row + kBorder) * step + column + kBorder;
      count += (column - 1 < uint32_t(width - 2)) & (row - 1 < uint32_t(height - 2));
    }
  }
  return count;
}

// A row of the spread is one vector. The vote's own column counts double, its own cell threefold.
template <int kHalf>
struct Spread {
  static constexpr int kLanes = std::bit_ceil(2u * kHalf + 1);

  static size_t Add(uint16_t* cells, ptrdiff_t step, std::span<const uint32_t> votes,
                    uint32_t threshold, uint32_t* reached) {
    const auto pattern = [](uint16_t own) {
      uint16_t lanes[kLanes] = {};
      std::fill_n(lanes, 2 * kHalf + 1, 1);
      lanes[kHalf] = own;
      return std::to_array(lanes);
    };
    constexpr auto kOuter = pattern(2), kMiddle = pattern(3);
    size_t count = 0;
    for (const uint32_t cell : votes) {
      reached[count] = cell;
      count += cells[cell] + 1u >= threshold;
      for (int j = -kHalf; j <= kHalf; ++j) {
        uint16_t* row = cells + cell + j * step - kHalf;
        LANES_ROLLED for (int i = 0; i < kLanes; ++i) row[i] += (j ? kOuter : kMiddle)[i];
      }
    }
    return count;
  }

  static void Clear(uint16_t* cells, ptrdiff_t step, std::span<const uint32_t> votes) {
    for (const uint32_t cell : votes) {
      for (int j = -kHalf; j <= kHalf; ++j) std::fill_n(cells + cell + j * step - kHalf, kLanes, 0);
    }
  }
};

struct SpreadKernels {
  decltype(&Spread<1>::Add) add;
  decltype(&Spread<1>::Clear) clear;
};
template <int... kHalves>
constexpr SpreadKernels kKernels[] = {{Spread<kHalves>::Add, Spread<kHalves>::Clear}...};

// Of a plateau, only the first cell is one.
bool IsLocalMaximum(const uint16_t* cell, ptrdiff_t step) {
  const uint16_t *above = cell - step, *below = cell + step;
  return (*cell > std::max({above[-1], above[0], above[1], cell[-1]})) &
         (*cell >= std::max({cell[1], below[-1], below[0], below[1]}));
}

int NeighbourhoodSum(const uint16_t* cell, ptrdiff_t step) {
  const auto row = [](const uint16_t* p) { return p[-1] + p[0] + p[1]; };
  return row(cell - step) + row(cell) + row(cell + step);
}

}  // namespace

std::vector<Voter> VotersIn(const EdgePointIndex& edges, Point_struct low, Point_struct high,
                            uint32_t contrastMode) {
  std::vector<Voter> voters;
  edges.ForEachIn(PixelCentre(low), PixelCentre(high), [&](const DirectedPoint& edge) {
    const int x = RoundedIndex(edge.at.x), y = RoundedIndex(edge.at.y);
    if (contrastMode != kReversedContrast)
      voters.push_back({x, y, BinPosition(edge.direction) / kBinWidth});
    if (contrastMode != kLearntContrast)
      voters.push_back({x, y, BinPosition(edge.direction + 180) / kBinWidth});
  });
  return voters;
}

void VoteIntoRegion(PoseTables pose, std::span<const Voter> voters, Point_struct corner,
                    Plane<uint32_t> counts) {
  if (counts.empty()) return;
  for (const auto [x, y, bin] : voters) {
    for (const auto [dx, dy] : pose.Tables(bin, 0, kTableCount)) {
      const uint32_t column = x + dx - corner.x, row = y + dy - corner.y;
      if ((column < uint32_t(counts.width)) & (row < uint32_t(counts.height))) [[unlikely]]
        ++counts(column, row);
    }
  }
}

Accumulator::Accumulator(int width, int height, int spread)
    : width_(width),
      height_(height),
      spread_(spread),
      step_(width + 2 * kBorder),
      cells_(Lumeno::CheckedCount(step_ * (height + 2 * kBorder))) {}

void Accumulator::FindPeaks(PoseTables pose, int tableCount, std::span<const Voter> voters,
                            int angle, int floor, std::vector<Peak>& peaks) {
  constexpr size_t kCellsClearedLikeARow = 32;
  if (width_ < 3 || height_ < 3) return;
  size_t most = 0;
  for (const Voter& voter : voters) most += pose.Tables(voter.bin, 0, tableCount).size();
  if (votes_.size() < most) votes_.resize(most), reached_.resize(most);
  const std::span votes(votes_.data(), ListVotes(pose, tableCount, voters, width_, height_,
                                                 uint32_t(step_), votes_.data()));
  // One vote in so many has to fall on a place. The narrowest spread gathers fewer by chance.
  const uint32_t votesPerHit = spread_ == 3 ? 20 : 30;
  const uint32_t threshold = std::max(2u, pose.Count(0, tableCount) / votesPerHit);
  const SpreadKernels& kernels = kKernels<1, 2, 3, 4, 5, 6, 7>[spread_ / 2 - 1];
  const size_t reached = kernels.add(cells_.data(), step_, votes, threshold, reached_.data());
  for (const uint32_t index : std::span(reached_).first(reached)) {
    const uint16_t* cell = &cells_[index];
    if (9 * *cell <= floor || !IsLocalMaximum(cell, step_)) continue;
    if (const int score = NeighbourhoodSum(cell, step_); score > floor)
      peaks.push_back({score, angle, int(index / step_) - kBorder, int(index % step_) - kBorder});
  }
  if (votes.size() * spread_ * kCellsClearedLikeARow < cells_.size()) {
    kernels.clear(cells_.data(), step_, votes);
  } else {
    std::ranges::fill(cells_, 0);
  }
}

}  // namespace GeometricMatching::GHT
