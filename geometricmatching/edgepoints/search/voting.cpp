/*
 * Finds where the centre of a pose may lie by counting the votes of edge points. VotersIn reduces
 * edges to whole pixels and a direction bin, and a pose's tables list for that bin the offsets
 * from the voter to its votes. Accumulator spreads the votes over a square and reports peaks; it
 * serves many poses with the same cells, so each call has to leave them at 0. WindowVotes makes
 * plain counts in a small window, for which it sorts the voters into blocks by bin.
 */
#include "geometricmatching/edgepoints/search/voting.h"

namespace GeometricMatching::GHT {
namespace {

// The widest spread, 15, writes 16 lanes, from 7 cells left of a vote to 8 right of it.
constexpr int kBorder = 8;  // holds the spread

// Returns how many of the votes fall inside the outermost cells.
size_t ListVotes(PoseTables pose, int tableCount, std::span<const Voter> voters, int width,
                 int height, uint32_t step, uint32_t* votes) {
  size_t count = 0;
  for (const auto [x, y, bin] : voters) {
    for (const auto [dx, dy] : pose.Tables(bin, 0, tableCount)) {
      const uint32_t column = x + dx, row = y + dy;
      // Written before it is known to count. If the vote falls outside, `count` stays and the next
      // vote overwrites it, which avoids a branch.
      votes[count] = (row + kBorder) * step + column + kBorder;
      // Unsigned, so one comparison checks both ends: width 10 admits columns 1 to 8, and column 0
      // wraps to a huge number. Widths below 2 would wrap as well, so FindPeaks returns before
      // that.
      count += (column - 1 < uint32_t(width - 2)) & (row - 1 < uint32_t(height - 2));
    }
  }
  return count;
}

// A row of the spread is one vector. The vote's own column counts double, its own cell threefold.
template <int kHalf>
struct Spread {
  // A spread of 5 takes 8 lanes, and the surplus ones add 0.
  static constexpr int kLanes = std::bit_ceil(2u * kHalf + 1);

  static size_t Add(uint16_t* cells, ptrdiff_t step, std::span<const uint32_t> votes,
                    uint32_t threshold, uint32_t* reached) {
    const auto pattern = [](uint16_t own) {
      uint16_t lanes[kLanes] = {};
      std::fill_n(lanes, 2 * kHalf + 1, 1);
      lanes[kHalf] = own;
      return std::to_array(lanes);
    };
    // For a spread of 3 the rows are 1 2 1, then 1 3 1, then 1 2 1, each with a 0 behind.
    constexpr auto kOuter = pattern(2), kMiddle = pattern(3);
    size_t count = 0;
    for (const uint32_t cell : votes) {
      reached[count] = cell;
      // Tests the count before this vote is spread, plus 1: with threshold 5, a cell that already
      // holds 4 is listed. Several votes may list the same cell.
      count += cells[cell] + 1u >= threshold;
      for (int j = -kHalf; j <= kHalf; ++j) {
        uint16_t* row = cells + cell + j * step - kHalf;
        LANES_ROLLED for (int i = 0; i < kLanes; ++i) row[i] += (j ? kOuter : kMiddle)[i];
      }
    }
    return count;
  }

  // Covers the same lanes as Add. The marks of listed cells go too, as these are cells of votes.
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

constexpr int kLanes = WindowVotes::kLanes;
constexpr auto kLaneBits = [] {
  std::array<uint32_t, kLanes> bits;
  for (int i = 0; i < kLanes; ++i) bits[i] = 1u << i;
  return bits;
}();

// `blocks` holds the first block of each bin and the end; `allX` and `allY` hold their voters.
KERNEL void AddVotes(PoseTables pose, const int* blocks, const int* allX, const int* allY,
                     Plane<uint32_t> cells, Point_struct corner) {
  const uint32_t width = cells.width, height = cells.height;
  // Few votes reach the window, and which ones cannot be foreseen. So those of several blocks are
  // counted in one loop.
  struct MovedBlock {
    const int *x, *y;
    int dx, dy;
  } moved[64 / kLanes];
  uint64_t hits = 0;
  int count = 0;
  const auto add = [&] {
    for (; hits; hits &= hits - 1) {
      // The blocks lie one behind the other in the 64 bits: bit 37 is lane 5 of block 2.
      const int bit = std::countr_zero(hits), i = bit % kLanes;
      const MovedBlock& block = moved[bit / kLanes];
      ++cells(block.x[i] + block.dx, block.y[i] + block.dy);
    }
    count = 0;
  };
  for (int bin = 0; bin < kBinCount; ++bin) {
    for (const Point_struct offset : pose.Tables(bin, 0, kTableCount)) {
      const int dx = offset.x - corner.x, dy = offset.y - corner.y;
      for (int block = blocks[bin]; block < blocks[bin + 1]; ++block) {
        const int *x = allX + block * kLanes, *y = allY + block * kLanes;
        uint32_t inside = 0;
        LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
          // A negative place wraps to a large unsigned number, so this rejects both sides, and the
          // filler lanes with them.
          const bool hit = (uint32_t(x[i] + dx) < width) & (uint32_t(y[i] + dy) < height);
          inside |= hit ? kLaneBits[i] : 0;
        }
        moved[count] = {x, y, dx, dy};
        hits |= uint64_t{inside} << count * kLanes;
        if (++count == 64 / kLanes) add();
      }
    }
  }
  // Counts the last blocks, which did not fill the 64 bits.
  add();
}

// Of two equal neighbours, only the first can be one.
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
  constexpr size_t kMostOfAPart = 512;  // nearly always
  std::vector<Voter> voters;
  voters.reserve(kMostOfAPart);
  edges.ForEachIn(PixelCentre(low), PixelCentre(high), [&](const DirectedPoint& edge) {
    const int x = RoundedIndex(edge.at.x), y = RoundedIndex(edge.at.y);
    if (contrastMode != kReversedContrast)
      voters.push_back({x, y, BinPosition(edge.direction) / kBinWidth});
    // Not an else: with either contrast both conditions hold, and the point votes a second time
    // with its direction reversed.
    if (contrastMode != kLearntContrast)
      voters.push_back({x, y, BinPosition(edge.direction + 180) / kBinWidth});
  });
  return voters;
}

WindowVotes::WindowVotes(std::span<const Voter> voters) {
  // Half the minimum leaves room for adding an offset without overflow, and the sum stays
  // negative, outside any window.
  constexpr int kFarAway = std::numeric_limits<int>::min() / 2;  // fills up the last blocks
  std::array<int, kBinCount> counts{};
  for (const Voter& voter : voters) ++counts[voter.bin];
  // Each bin starts on a new block: 33 voters take 3 blocks, of which 15 lanes stay filler.
  for (int bin = 0; bin < kBinCount; ++bin)
    blocks_[bin + 1] = blocks_[bin] + DivideRoundingUp(counts[bin], kLanes);
  x_.resize(size_t(blocks_.back()) * kLanes, kFarAway), y_.resize(x_.size(), kFarAway);
  for (const auto [x, y, bin] : voters) {
    // Fills the bin from its back and uses up the counts, so the block starts have to be complete
    // by now.
    const int place = blocks_[bin] * kLanes + --counts[bin];
    x_[place] = x, y_[place] = y;
  }
}

void WindowVotes::AddTo(Plane<uint32_t> cells, Point_struct corner, PoseTables pose) const {
  // Adds to what the cells hold already; nothing is cleared here.
  if (!cells.empty()) AddVotes(pose, blocks_.data(), x_.data(), y_.data(), cells, corner);
}

Accumulator::Accumulator(int width, int height, int spread, std::span<const Voter> voters,
                         int tableCount)
    : width_(width),
      height_(height),
      spread_(spread),
      tableCount_(tableCount),
      step_(width + 2 * kBorder),
      cells_(Lumeno::CheckedCount(step_ * (height + 2 * kBorder))),
      voters_(voters) {
  for (const Voter& voter : voters) ++votersOfBin_[voter.bin];
}

void Accumulator::FindPeaks(PoseTables pose, int angle, int floor, std::vector<Peak>& peaks) {
  constexpr size_t kCellsClearedLikeARow = 32;
  constexpr uint16_t kListed = UINT16_MAX;  // no neighbour is a maximum beside it
  if (width_ < 3 || height_ < 3) return;
  size_t pointCount = 0, most = 0;
  for (int bin = 0; bin < kBinCount; ++bin) {
    const size_t count = pose.Tables(bin, 0, tableCount_).size();
    // The most votes that the pose can cast. ListVotes writes unchecked, so the buffers need this
    // size first.
    pointCount += count, most += count * votersOfBin_[bin];
  }
  if (votes_.size() < most) votes_.resize(most), reached_.resize(most);
  const std::span votes(votes_.data(), ListVotes(pose, tableCount_, voters_, width_, height_,
                                                 uint32_t(step_), votes_.data()));
  // A place has to count 1 for so many points of the template.
  const uint32_t pointsPerCount = spread_ == 3 ? 20 : 30;
  // 600 points need a count of 30 with a spread of 3, and 20 with a wider one.
  const uint32_t threshold = std::max(2u, uint32_t(pointCount) / pointsPerCount);
  // Spread 3 takes the first entry, with half 1, and 15 the seventh.
  const SpreadKernels& kernels = kKernels<1, 2, 3, 4, 5, 6, 7>[spread_ / 2 - 1];
  const size_t reached = kernels.add(cells_.data(), step_, votes, threshold, reached_.data());
  for (const uint32_t index : std::span(reached_).first(reached)) {
    uint16_t* cell = &cells_[index];
    // A maximum is at least as high as its neighbours, so 9 times its count bounds their sum. With
    // a floor of 900, a count of 100 is dropped without looking at them.
    if (9 * *cell <= floor || *cell == kListed || !IsLocalMaximum(cell, step_)) continue;
    if (const int score = NeighbourhoodSum(cell, step_); score > floor) {
      peaks.push_back({score, angle, int(index / step_) - kBorder, int(index % step_) - kBorder});
      *cell = kListed;
    }
  }
  // With a spread of 5, 100 votes are rated like 16000 cells: 20000 cells are cleared vote by
  // vote, 10000 all at once.
  if (votes.size() * spread_ * kCellsClearedLikeARow < cells_.size()) {
    kernels.clear(cells_.data(), step_, votes);
  } else {
    std::ranges::fill(cells_, 0);
  }
}

}  // namespace GeometricMatching::GHT
