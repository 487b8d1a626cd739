// Edge points vote for the places where the centre of a pose may lie.
#pragma once

#include "geometricmatching/edgepoints/search/search.h"

namespace GeometricMatching::GHT {

struct Voter {
  int32_t x, y, bin;
};

// Those of a box of the index, in its order; with either contrast, each point twice.
std::vector<Voter> VotersIn(const EdgePointIndex& edges, Point_struct low, Point_struct high,
                            uint32_t contrastMode);

// Plain counts of all tables of one pose after another, in a small window.
class WindowVotes {
 public:
  static constexpr int kLanes = 16;

  explicit WindowVotes(std::span<const Voter> voters);
  // The window's cell (0, 0) lies at the corner.
  void AddTo(Plane<uint32_t> cells, Point_struct corner, PoseTables pose) const;

 private:
  // By bin, each in blocks of kLanes voters.
  std::array<int, kBinCount + 1> blocks_{};
  std::vector<int> x_, y_;
};

struct Peak {
  int32_t score, angle, y, x;

  bool operator==(const Peak&) const = default;
  // The better first, and equal ones as a single pass over angles, rows and columns meets them.
  bool operator<(const Peak& other) const {
    return std::tie(other.score, angle, y, x) < std::tie(score, other.angle, other.y, other.x);
  }
};

// Counts the votes of one pose after another, each spread over a square.
class Accumulator {
 public:
  // `spread` is odd, from 3 to 15. The voters outlive this.
  Accumulator(int width, int height, int spread, std::span<const Voter> voters, int tableCount);

  // Appends, in no order, the local maxima above `floor` among the cells whose count reached the
  // threshold at one of their own votes.
  void FindPeaks(PoseTables pose, int angle, int floor, std::vector<Peak>& peaks);

 private:
  int width_, height_, spread_, tableCount_;
  ptrdiff_t step_;
  std::vector<uint16_t> cells_;  // all 0 between poses
  std::span<const Voter> voters_;
  std::array<uint32_t, kBinCount> votersOfBin_{};
  std::vector<uint32_t> votes_, reached_;
};

}  // namespace GeometricMatching::GHT
