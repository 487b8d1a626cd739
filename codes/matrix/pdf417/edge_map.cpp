/*
 * Finds the pixels on strong edges with a Sobel filter, sorts them by the angle at which their
 * edge runs, and counts by angle how they spread along it. Parts of up to 64 rows are listed by
 * Lister and counted in parallel. RemoveBands later splits the edges of given bands off those
 * lists and takes back their votes through the same Count, so that the table again matches the
 * edges that are left.
 */
#include "codes/matrix/pdf417/edge_map.h"

#include <cmath>
#include <cstring>
#include <mutex>
#include <numeric>

#include "frame/parallel.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"

namespace pdf417 {
namespace {

// An upright step of 16 grey levels gives a gradient of 64, whose square, 4096, passes; one of 15
// gives 60 and 3600, which does not.
constexpr int kLeastSquaredGradient = 4000;
constexpr size_t kCostPerPixel = 3;  // as many bytes could be moved meanwhile
constexpr int kSpread = 5;           // an edge also votes for angles this near its own

// The Sobel gradients of the pixels 1 to width - 2, and 1 for the strong ones.
KERNEL void GradientRow(GreyView image, int y, int16_t* gx, int16_t* gy, uint8_t* strong) {
  const uint8_t *above = image.row(y - 1), *here = image.row(y), *below = image.row(y + 1);
  LANES for (int x = 1; x < image.width - 1; ++x) {
    const int falling = below[x + 1] - above[x - 1], rising = above[x + 1] - below[x - 1];
    // Neither sum goes beyond 4 * 255 = 1020, so it fits 16 bits and can index the 1024
    // reciprocals.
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

  // The edge runs at right angles to its gradient. For gx = 100 and gy = 50 the ratio is 64 of
  // 128ths, or 27 degrees; as the gradient is nearer to the x axis, that makes 90 - 27 = 63, and
  // like signs mirror it to 180 - 63 = 117.
  int EdgeDirection(int gx, int gy) const {
    const int across = std::abs(gx), down = std::abs(gy);
    const int octant =
        arcTangents[(reciprocals[std::max(across, down)] * std::min(across, down) + 4096) >> 13];
    const int quadrant = down >= across ? octant : kAngles / 2 - octant;
    // 0 must not be mirrored, since 180 would lie past the last angle.
    return gx * gy > 0 && quadrant > 0 ? kAngles - quadrant : quadrant;
  }
};

const AngleTables& Tables() {
  static const AngleTables tables;
  return tables;
}

// Adds `vote` for each edge to the bin of its distance along a direction, which is in 2^14ths of a
// bin. `left` and `top` are those of the part.
KERNEL void CountAlong(std::span<const EdgePixel> edges, int left, int top, FixedDirection scaled,
                       int32_t vote, int32_t* votes) {
  // Neighbours often share a bin, and would wait for each other if they were counted in turn.
  constexpr int kBlock = 64, kApart = kBlock / 4;
  // Half of the bins put the centre of the image in bin 160, and half a bin more makes the shift
  // round to the nearest.
  const int origin = scaled.cosine * left + scaled.sine * top + ((kDistanceBins + 1) << 13);
  const auto binOf = [=](EdgePixel pixel) {
    const int distance = scaled.cosine * pixel.column() + scaled.sine * pixel.row();
    return uint32_t((distance + origin) >> 14);
  };
  const auto count = [=](uint32_t bin) {
    // A distance before the first bin has become a huge unsigned number, so one test drops both
    // sides.
    if (bin < kDistanceBins) votes[bin] += vote;
  };
  uint32_t bins[kBlock];
  size_t first = 0;
  for (; first + kBlock <= edges.size(); first += kBlock) {
    LANES_ROLLED for (int i = 0; i < kBlock; ++i) bins[i] = binOf(edges[first + i]);
    for (int i = 0; i < kApart; ++i) {
      for (int k = i; k < kBlock; k += kApart) count(bins[k]);
    }
  }
  for (const EdgePixel pixel : edges.subspan(first)) count(binOf(pixel));
}

int Wrapped(int angle) { return (angle + kAngles) % kAngles; }

LargeArray<EdgeMap::Votes> NoVotes() {
  auto votes = NewLargeArray<EdgeMap::Votes>(1);
  for (auto& row : votes[0]) row.fill(0);
  return votes;
}

}  // namespace

FixedDirection DirectionOf(int angle) { return Tables().directions[angle]; }

// Lists a part's edges row after row, and then sorts them while they are in the cache.
class EdgeMap::Lister {
 public:
  // The buffers are used again for the next part, so threads cannot share a Lister, and a part may
  // have no more than EdgePixel::kRows rows. The spare bytes of strong_ stay 0, for reads of eight
  // that run past the row.
  explicit Lister(GreyView image)
      : image_(image),
        gx_(image.width),
        gy_(image.width),
        strong_(image.width + sizeof(uint64_t)),
        columns_(image.width),
        pixels_(NewLargeArray<EdgePixel>(size_t{EdgePixel::kRows} * image.width)),
        angles_(NewLargeArray<uint8_t>(size_t{EdgePixel::kRows} * image.width)) {}

  Part EdgesOfRows(int first, int last) {
    Part part{-(image_.width / 2), first - image_.height / 2, {}, {}, {}};
    uint32_t count = 0;
    for (int y = first; y < last; ++y) {
      for (const int x : StrongColumns(y)) {
        const int gx = gx_[x], gy = gy_[x], angle = tables_.EdgeDirection(gx, gy);
        pixels_[count] = EdgePixel(x, y - first, gx > 0, gy > 0);
        angles_[count++] = uint8_t(angle);
        ++part.counts[angle];
      }
    }
    // A counting sort: counts of 3, 0 and 2 start at 0, 3 and 3. `next` moves on, while `starts`
    // has to stay for along() and between().
    std::exclusive_scan(part.counts.begin(), part.counts.end(), part.starts.begin(), 0u);
    part.pixels = NewLargeArray<EdgePixel>(count);
    std::array<uint32_t, kAngles> next = part.starts;
    for (uint32_t i = 0; i < count; ++i) part.pixels[next[angles_[i]]++] = pixels_[i];
    return part;
  }

 private:
  std::span<const int> StrongColumns(int y) {
    GradientRow(image_, y, gx_.data(), gy_.data(), strong_.data());
    size_t count = 0;
    for (int x = 1; x < image_.width - 1; x += sizeof(uint64_t)) {
      uint64_t any;
      std::memcpy(&any, &strong_[x], sizeof(any));
      if (any == 0) continue;
      // A column is stored in any case, but the next one overwrites it unless its flag, which has
      // to be 0 or 1, moves the count on.
      for (int i = x; i < x + int(sizeof(any)); ++i) columns_[count] = i, count += strong_[i];
    }
    return std::span(columns_).first(count);
  }

  const AngleTables& tables_ = Tables();
  GreyView image_;
  std::vector<int16_t> gx_, gy_;
  std::vector<uint8_t> strong_;
  std::vector<int> columns_;
  LargeArray<EdgePixel> pixels_;
  LargeArray<uint8_t> angles_;
};

// Counts edges among those that may run at `angle`.
void EdgeMap::Count(const Part& part, std::span<const EdgePixel> edges, int angle, int32_t vote,
                    Votes& votes) const {
  if (edges.empty()) return;
  // Dividing by four diagonals turns 65536ths into 2^14ths of a bin: with a diagonal of 1280, a
  // cosine of 65536 becomes 4096, a quarter of a bin per pixel.
  const int scale = int(4 * diagonal_ + 0.5);
  const auto scaled = [=](int value) { return (value * kDistanceBins + scale / 2) / scale; };
  const auto [cosine, sine] = DirectionOf(angle);
  CountAlong(edges, part.left, part.top, {scaled(cosine), scaled(sine)}, vote, votes[angle].data());
}

// Calls count(begin, end, votes) for some of the parts at a time.
void EdgeMap::CountInParallel(size_t costPerPart, auto count) {
  std::mutex mutex;
  const int all = int(parts_.size());
  ParallelRows(all, costPerPart, [&](int begin, int end) {
    // A call that gets all parts can write to the shared table. Others fill their own from zero,
    // and need the lock only to add it.
    if (end - begin == all) return count(begin, end, votes_[0]);
    const auto own = NoVotes();
    count(begin, end, own[0]);
    const std::lock_guard lock(mutex);
    for (int row = 0; row < kAngles; ++row)
      std::ranges::transform(votes_[0][row], own[0][row], votes_[0][row].begin(), std::plus());
  });
}

EdgeMap::EdgeMap(GreyView image)
    : width_(image.width),
      height_(image.height),
      diagonal_(std::hypot(width_, height_)),
      parts_(DivideRoundingUp(height_ - 2, EdgePixel::kRows)),
      votes_(NoVotes()) {
  const size_t cost = EdgePixel::kRows * width_ * kCostPerPixel;
  CountInParallel(cost, [&](int begin, int end, Votes& votes) {
    Lister lister(image);
    for (int i = begin; i < end; ++i) {
      // The first and last rows lack a neighbour, so 480 rows leave 478, in 8 parts of which the
      // last has 30.
      const int firstRow = 1 + i * EdgePixel::kRows;
      parts_[i] = lister.EdgesOfRows(firstRow, std::min(firstRow + EdgePixel::kRows, height_ - 1));
      for (int angle = 0; angle < kAngles; ++angle) {
        // Angles wrap around: 2 takes the edges at 0 to 7 and, with a turn of 180, those at 177 to
        // 179.
        for (const int turn : {-kAngles, 0, kAngles}) {
          const int first = std::max(angle + turn - kSpread, 0);
          const int last = std::min(angle + turn + kSpread, kAngles - 1);
          if (first <= last) Count(parts_[i], parts_[i].between(first, last), angle, 1, votes);
        }
      }
    }
  });
}

void EdgeMap::RemoveBands(std::span<const PDF417Band> bands) {
  const double binsPerPixel = kDistanceBins / diagonal_;
  const auto remove = [&](const PDF417Band& band, Part& part, Votes& votes) {
    const double radians = ToRadians(band.angle);
    const double across = binsPerPixel * std::cos(radians), down = binsPerPixel * std::sin(radians);
    const auto isOutside = [&](EdgePixel pixel) {
      const int x = part.left + pixel.column(), y = part.top + pixel.row();
      const double bin = across * x + down * y + kDistanceBins / 2;
      return bin < band.firstBin || bin > band.lastBin + 1;
    };
    for (int turn = -kSpread; turn <= kSpread; ++turn) {
      const int angle = Wrapped(band.angle + turn);
      // The edges to keep move to the front, and the lower count hides the rest from along(), so
      // that an overlapping band cannot take their votes back twice. `removed` still points to
      // them behind the new end.
      const auto removed = std::ranges::partition(part.along(angle), isOutside);
      part.counts[angle] -= uint32_t(removed.size());
      for (int spread = -kSpread; spread <= kSpread; ++spread)
        Count(part, removed, Wrapped(angle + spread), -1, votes);
    }
  };
  CountInParallel(EdgePixel::kRows * width_ * bands.size(), [&](int begin, int end, Votes& votes) {
    for (int i = begin; i < end; ++i) {
      for (const PDF417Band& band : bands) remove(band, parts_[i], votes);
    }
  });
}

}  // namespace pdf417
