#include "codes/matrix/pdf417/bands.h"

#include <memory>
#include <optional>

namespace pdf417 {
namespace {

constexpr int kPeakReach = 5;  // in bins: low symbols may begin soon after each other
// The first angles come again after the last, with their distances reversed, so that all have both
// their neighbours. A rise there is a fall here: of a level band one side may be steepest at 179
// degrees and the other, where a lower code lies beside a symbol, at up to 2. So 0 to 2 degrees are
// searched that way, too.
constexpr int kRows = kAngles + 4;

using Accumulator = std::array<std::array<int32_t, kDistanceBins>, kRows>;

struct Largest {
  int32_t vote = 0, slope = 0;
};
KERNEL Largest DifferentiateRows(const Accumulator& votes, Accumulator& slopes) {
  int32_t mostVotes = 0, steepest = 0;
  for (int row = 0; row < kRows; ++row) {
    const int32_t* v = votes[row].data();
    int32_t* slope = slopes[row].data();
    LANES for (int i = 3; i < kDistanceBins - 3; ++i) {
      slope[i] = v[i + 1] + v[i + 2] + v[i + 3] - v[i - 1] - v[i - 2] - v[i - 3];
    }
    for (int i = 0; i < kDistanceBins; ++i) {
      mostVotes = std::max(mostVotes, v[i]);
      steepest = std::max(steepest, std::abs(slope[i]));
    }
  }
  return {mostVotes, steepest};
}

struct Cell {
  int row, bin;
};

// The first of the steepest slopes of this sign, in a range of bins of three neighbouring rows.
Cell SteepestNear(const Accumulator& slopes, int row, int firstBin, int lastBin, int sign) {
  Cell best{row, 0};  // the slope there is 0
  for (int r = row - 1; r <= row + 1; ++r) {
    for (int bin = std::max(firstBin, 1); bin <= std::min(lastBin, kDistanceBins - 2); ++bin) {
      if (sign * slopes[r][bin] > sign * slopes[best.row][best.bin]) best = {r, bin};
    }
  }
  return best;
}

// The fall, of about its strength, that ends what the strongest rise of its neighbourhood begins.
std::optional<Cell> FallAfter(const Accumulator& votes, const Accumulator& slopes, Cell start,
                              int fewVotes) {
  const auto [row, bin] = start;
  const int rise = slopes[row][bin];
  if (rise < slopes[row][bin - 1] || rise < slopes[row][bin + 1]) return {};
  const Cell peak = SteepestNear(slopes, row, bin - kPeakReach, bin + kPeakReach, 1);
  if (slopes[peak.row][peak.bin] > rise) return {};

  int end = bin + 1;
  while (end + 1 < kDistanceBins && std::max(votes[row][end], votes[row][end + 1]) > fewVotes)
    ++end;
  if (end + 1 >= kDistanceBins) return {};
  const Cell stop =
      SteepestNear(slopes, row, std::max(bin + 2, end - kPeakReach), end + kPeakReach, -1);
  const int fall = -slopes[stop.row][stop.bin];
  if (fall == 0 || fall > 3 * rise || fall < rise / 3) return {};
  return stop;
}

void AddBand(Cell start, Cell stop, std::vector<PDF417Band>& bands) {
  constexpr int kLastBin = kDistanceBins - 1;
  PDF417Band band{start.bin, stop.bin, (start.row + stop.row) / 2};
  if (band.angle >= kAngles)
    band = {kLastBin - stop.bin, kLastBin - start.bin, band.angle - kAngles};
  if (!bands.empty() && std::abs(bands.back().angle - band.angle) < 2 &&
      std::abs(bands.back().firstBin - band.firstBin) < 5 &&
      std::abs(bands.back().lastBin - band.lastBin) < 5) {
    return;
  }
  bands.push_back({band.firstBin - 1, band.lastBin + 1, band.angle});
}

}  // namespace

std::vector<PDF417Band> FindBands(const EdgeMap& edges) {
  constexpr int kLeastVotes = 65, kLeastSlope = 25;
  const auto accumulators = std::make_unique<std::array<Accumulator, 2>>();
  auto& [votes, slopes] = *accumulators;
  std::ranges::copy(edges.votes(), votes.begin());
  for (int row = kAngles; row < kRows; ++row)
    std::ranges::reverse_copy(votes[row - kAngles], votes[row].begin());
  const Largest largest = DifferentiateRows(votes, slopes);
  if (largest.vote < kLeastVotes || largest.slope < kLeastSlope) return {};

  const int leastRise = 48 * largest.slope / 100, fewVotes = largest.vote / 5;
  std::vector<PDF417Band> bands;
  for (int row = 1; row < kRows - 1; ++row) {
    for (int bin = 1; bin < kDistanceBins - 1; ++bin) {
      if (slopes[row][bin] < leastRise) continue;
      const auto stop = FallAfter(votes, slopes, {row, bin}, fewVotes);
      const size_t before = bands.size();
      if (stop) AddBand({row, bin}, *stop, bands);
      if (bands.size() > before) bin = stop->bin;
    }
  }
  return bands;
}

}  // namespace pdf417
