#include "codes/matrix/pdf417/bands.h"

#include <cstring>
#include <memory>
#include <mutex>
#include <optional>

#include "frame/parallel.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"

namespace pdf417 {
namespace {

constexpr int kLeastSquaredGradient = 4000;
constexpr size_t kCostPerPixel = 3;             // as many bytes could be moved meanwhile
constexpr int kSpread = 5;                      // an edge also votes for angles this near its own
constexpr int kPeakReach = kDistanceBins / 20;  // in bins
// The first two angles come again after the last, so that each has both its neighbours once.
constexpr int kRows = kAngles + 2;

using Accumulator = std::array<std::array<int32_t, kDistanceBins>, kRows>;

// The Sobel gradients of the pixels 1 to width - 2, and 1 for the strong ones.
KERNEL void GradientRow(GreyView image, int y, int16_t* gx, int16_t* gy, uint8_t* strong) {
  const uint8_t *above = image.row(y - 1), *here = image.row(y), *below = image.row(y + 1);
  LANES for (int x = 1; x < image.width - 1; ++x) {
    const int falling = below[x + 1] - above[x - 1], rising = above[x + 1] - below[x - 1];
    const auto across = int16_t(2 * (here[x + 1] - here[x - 1]) + falling + rising);
    const auto down = int16_t(2 * (below[x] - above[x]) + falling - rising);
    gx[x] = across, gy[x] = down;
    strong[x] = across * across + down * down >= kLeastSquaredGradient;
  }
}

struct AngleTables {
  std::array<int32_t, 1024> reciprocals{};  // times 2^20
  std::array<uint8_t, 129> arcTangents;     // of 128ths
  std::array<FixedDirection, kAngles> directions;

  AngleTables() {
    for (int i = 1; i < std::ssize(reciprocals); ++i) reciprocals[i] = (1 << 20) / i;
    for (int i = 0; i < std::ssize(arcTangents); ++i)
      arcTangents[i] = uint8_t(ToDegrees(std::atan(i / 128.0)) + 0.5);
    for (int i = 0; i < kAngles; ++i) {
      directions[i] = {int(std::cos(ToRadians(i)) * 65536 + 0.5),
                       int(std::sin(ToRadians(i)) * 65536 + 0.5)};
    }
  }

  int EdgeDirection(int gx, int gy) const {
    const int across = std::abs(gx), down = std::abs(gy);
    const int octant =
        arcTangents[(reciprocals[std::max(across, down)] * std::min(across, down) + 4096) >> 13];
    const int quadrant = down >= across ? octant : kAngles / 2 - octant;
    return gx * gy > 0 && quadrant > 0 ? kAngles - quadrant : quadrant;
  }
};

const AngleTables& Tables() {
  static const AngleTables tables;
  return tables;
}

EdgeMap::Part EdgesOfRows(GreyView image, int first, int last) {
  const AngleTables& tables = Tables();
  const int width = image.width, height = image.height;
  EdgeMap::Part edges;
  std::vector<int16_t> gx(width), gy(width);
  std::vector<uint8_t> strong(width + sizeof(uint64_t));
  std::vector<int> columns(width);
  for (int y = first; y < last; ++y) {
    GradientRow(image, y, gx.data(), gy.data(), strong.data());
    size_t count = 0;
    for (int x = 1; x < width - 1; x += sizeof(uint64_t)) {
      uint64_t any;
      std::memcpy(&any, &strong[x], sizeof(any));
      if (any == 0) continue;
      for (int i = x; i < x + int(sizeof(any)); ++i) columns[count] = i, count += strong[i];
    }
    for (const int x : std::span(columns).first(count)) {
      edges[tables.EdgeDirection(gx[x], gy[x])].push_back(
          {x - width / 2, y - height / 2, gx[x], gy[x]});
    }
  }
  return edges;
}

// Adds to each row the histogram of where the edges of about its angle lie along that angle.
void Vote(const EdgeMap::Part& edges, double diagonal, Accumulator& votes) {
  // Distances are in 2^14ths of a bin.
  const int scale = int(4 * diagonal + 0.5);
  std::array<FixedDirection, kAngles + 2 * kSpread> scaled;
  std::array<int32_t*, kAngles + 2 * kSpread> rows;
  for (int i = 0; i < std::ssize(rows); ++i) {
    const int angle = (i - kSpread + kAngles) % kAngles;
    const auto [cosine, sine] = DirectionOf(angle);
    scaled[i] = {(cosine * kDistanceBins + scale / 2) / scale,
                 (sine * kDistanceBins + scale / 2) / scale};
    rows[i] = votes[angle].data();
  }
  for (int angle = 0; angle < kAngles; ++angle) {
    for (const EdgePixel pixel : edges[angle]) {
      for (int i = angle; i <= angle + 2 * kSpread; ++i) {
        const int distance = scaled[i].cosine * pixel.x + scaled[i].sine * pixel.y;
        const unsigned bin = (distance + ((kDistanceBins + 1) << 13)) >> 14;
        if (bin < kDistanceBins) ++rows[i][bin];
      }
    }
  }
}

void VoteOnAllCores(const EdgeMap& edges, Accumulator& votes) {
  constexpr size_t kCostOfVotes = 100;  // of a pixel: as many bytes could be moved meanwhile
  size_t pixels = 0;
  for (const EdgeMap::Part& part : edges.parts) {
    for (const auto& list : part) pixels += list.size();
  }
  const auto vote = [&](size_t begin, size_t end, Accumulator& to) {
    for (size_t i = begin; i < end; ++i) Vote(edges.parts[i], edges.diagonal, to);
  };
  const size_t parts = edges.parts.size();
  if (GetNumCores() > 1 && parts > 1 && pixels * kCostOfVotes > 16 * sizeof(Accumulator)) {
    std::mutex mutex;
    ThrowIfError(ParallelFor(parts, WorkClass::kGeneral, [&](size_t begin, size_t end) {
      const auto own = NewLargeArray<Accumulator>(1);
      for (auto& row : own[0]) row.fill(0);
      vote(begin, end, own[0]);
      const std::lock_guard lock(mutex);
      for (int row = 0; row < kAngles; ++row)
        std::ranges::transform(votes[row], own[0][row], votes[row].begin(), std::plus());
    }));
  } else {
    vote(0, parts, votes);
  }
  for (int row = kAngles; row < kRows; ++row)
    std::ranges::reverse_copy(votes[row - kAngles], votes[row].begin());
}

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

FixedDirection DirectionOf(int angle) { return Tables().directions[angle]; }

EdgeMap::EdgeMap(GreyView image)
    : width(image.width), height(image.height), diagonal(std::hypot(width, height)) {
  std::mutex mutex;
  ParallelRows(height - 2, width * kCostPerPixel, [&](int begin, int end) {
    Part part = EdgesOfRows(image, begin + 1, end + 1);
    const std::lock_guard lock(mutex);
    parts.push_back(std::move(part));
  });
}

std::vector<PDF417Band> FindBands(const EdgeMap& edges) {
  constexpr int kLeastVotes = 65, kLeastSlope = 25;
  const auto accumulators = std::make_unique<std::array<Accumulator, 2>>();
  auto& [votes, slopes] = *accumulators;
  VoteOnAllCores(edges, votes);
  const Largest largest = DifferentiateRows(votes, slopes);
  if (largest.vote < kLeastVotes || largest.slope < kLeastSlope) return {};

  const int leastRise = 48 * largest.slope / 100, fewVotes = largest.vote / 5;
  std::vector<PDF417Band> bands;
  for (int row = 1; row <= kAngles; ++row) {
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

void RemoveBands(EdgeMap& edges, std::span<const PDF417Band> bands) {
  const double binsPerPixel = kDistanceBins / edges.diagonal;
  const auto remove = [&](const PDF417Band& band, EdgeMap::Part& part) {
    const double angle = ToRadians(band.angle);
    const double across = binsPerPixel * std::cos(angle), down = binsPerPixel * std::sin(angle);
    const auto isInside = [&](EdgePixel pixel) {
      const double bin = across * pixel.x + down * pixel.y + kDistanceBins / 2;
      return bin >= band.firstBin && bin <= band.lastBin + 1;
    };
    for (int turn = -kSpread; turn <= kSpread; ++turn)
      std::erase_if(part[(band.angle + turn + kAngles) % kAngles], isInside);
  };
  const int count = int(edges.parts.size());
  ParallelRows(count, size_t(edges.width) * edges.height * bands.size() / count,
               [&](int begin, int end) {
                 for (int i = begin; i < end; ++i) {
                   for (const PDF417Band& band : bands) remove(band, edges.parts[i]);
                 }
               });
}

}  // namespace pdf417
