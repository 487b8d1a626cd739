// The small move of a pose that brings edges onto their partners, from running sums.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "geometry/points.h"
#include "geometry/solvers/factorisations.h"

namespace GeometricMatching {

// A pair tells only how far the edge lies across its own way. Along it, the partner is any point of
// the same side.
class PoseCorrection {
 public:
  // `arm` leads from the position to a point of the edge, `gap` from there to its partner, and the
  // unit vector `across` stands on the edge.
  void Add(PointDouble arm, PointDouble across, PointDouble gap) {
    ++count_, squaredArms_ += SquaredLength(arm);
    const double seen[] = {across.x, across.y, Cross(across, arm), Dot(across, arm)};
    for (int i = 0; i < kUnknowns; ++i) {
      for (int j = i; j < kUnknowns; ++j) normal_[i][j] += seen[i] * seen[j];
      solution_[i] += seen[i] * Dot(across, gap);
    }
  }
  size_t count() const { return count_; }

  // Whether the edge tells its scale. The sides of a corner look the same at any scale, and the
  // noise of their directions would shrink a large one. So the pairs have to tell 0.01 of what
  // those of a ring do. A corner tells up to 0.005, and a thin bar with a hidden end 0.02.
  bool TellsGrowth() const {
    constexpr double kLeastShare = 0.01;
    return ToldOfGrowth() >= kLeastShare * squaredArms_;
  }

  // Once, after at least one pair. What no pair tells stays as it is, such as the turn of a disc,
  // and so does the scale if it `keepsScale`.
  void Solve(bool keepsScale) {
    // The noise of its places would shrink a small corner. So the pairs have to tell of the growth,
    // on average, as much as an edge 2 pixels off the position.
    constexpr double kLeastOfGrowth = 2 * 2, kFirmHold = 1e6;
    const bool isHeld = keepsScale || ToldOfGrowth() < kLeastOfGrowth * double(count_);
    Hold(normal_);
    if (isHeld) normal_[3][3] += kFirmHold * squaredArms_;
    CholeskySolve({normal_[0].data(), kUnknowns, kUnknowns}, AsColumn(solution_));
  }
  PointDouble Shift() const { return {solution_[0], solution_[1]}; }
  double Turn() const { return solution_[2]; }  // in radians, counter-clockwise on the screen
  double Growth() const { return 1 + solution_[3]; }

 private:
  static constexpr int kUnknowns = 4;
  using Matrix = std::array<std::array<double, kUnknowns>, kUnknowns>;

  static constexpr double kHold = 0.001;  // beside the share of the pairs that tell of a move

  void Hold(Matrix& normal) const {
    for (int i = 0; i < kUnknowns; ++i) normal[i][i] += kHold * (i < 2 ? count_ : squaredArms_);
  }

  // What is left to the growth once the other unknowns have explained what they can.
  double ToldOfGrowth() const {
    Matrix rest = normal_;
    Hold(rest);
    for (int k = 0; k + 1 < kUnknowns; ++k) {
      for (int i = k + 1; i < kUnknowns; ++i) {
        const double share = rest[k][i] / rest[k][k];
        for (int j = i; j < kUnknowns; ++j) rest[i][j] -= share * rest[k][j];
      }
    }
    return rest[kUnknowns - 1][kUnknowns - 1] - kHold * squaredArms_;
  }

  size_t count_ = 0;
  double squaredArms_ = 1;  // holds the turn even if all points lie on the position
  Matrix normal_{};         // only the upper triangle
  std::array<double, kUnknowns> solution_{};
};

// For each of `count` points of curves, in their order, the unit vector across its curve; 0 for a
// point without neighbours. `at` gives their places.
std::vector<PointDouble> WaysAcross(size_t count, auto at) {
  constexpr int kFarthest = 8;
  constexpr double kShortest = 3, kLongest = 16;  // steps within a curve that tell of its way
  std::vector<PointDouble> ways;
  for (size_t i = 0; i < count; ++i) {
    const auto stepTowards = [&](int direction) {
      PointDouble step{};
      for (int k = 1; k <= kFarthest && SquaredLength(step) < kShortest * kShortest; ++k) {
        const size_t other = i + k * direction;  // past either end it is no index
        if (other >= count) break;
        const PointDouble next = at(other) - at(i);
        if (SquaredLength(next) > kLongest * kLongest) break;
        step = next;
      }
      return step;
    };
    const PointDouble along = stepTowards(1) - stepTowards(-1);
    const double length = PointLength(along);
    ways.push_back(length > 0 ? QuarterTurnClockwise(along) / length : PointDouble{});
  }
  return ways;
}

}  // namespace GeometricMatching
