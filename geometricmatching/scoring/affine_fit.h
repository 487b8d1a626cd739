// The affine map that takes points nearest to their partners, from running sums.
#pragma once

#include <algorithm>
#include <optional>

#include "geometry/points.h"

namespace GeometricMatching {

struct AffineMap {
  PointDouble xRow, yRow, shift;

  PointDouble operator()(PointDouble p) const {
    return PointDouble{Dot(xRow, p), Dot(yRow, p)} + shift;
  }
  double Determinant() const { return Cross(xRow, yRow); }
  // Of the x axis, in radians, counter-clockwise on the screen; the sign is that of the y axis's.
  double Turn() const {
    const double turn = std::acos(std::clamp(xRow.x / PointLength({xRow.x, yRow.x}), -1.0, 1.0));
    return xRow.y < 0 ? -turn : turn;
  }
};

// The sums are exact enough for points that are given from somewhere near them.
class AffineFit {
 public:
  void Add(PointDouble from, PointDouble to) {
    ++count_;
    from_ = from_ + from, to_ = to_ + to;
    xFrom_ = xFrom_ + from.x * from, yFrom_ = yFrom_ + from.y * from;
    xTo_ = xTo_ + to.x * from, yTo_ = yTo_ + to.y * from;
  }
  size_t count() const { return count_; }

  // Nothing for points on one line.
  std::optional<AffineMap> Solve() const {
    constexpr double kFlat = 1e-12;
    const PointDouble mean = from_ / double(count_), partnerMean = to_ / double(count_);
    const PointDouble u = xFrom_ - from_.x * mean, v = yFrom_ - from_.y * mean;
    const double determinant = Cross(u, v), trace = u.x + v.y;
    if (!(determinant > kFlat * trace * trace)) return std::nullopt;
    const auto row = [&](PointDouble b) {
      return PointDouble{Cross(b, v), Cross(u, b)} / determinant;
    };
    AffineMap map{row(xTo_ - to_.x * mean), row(yTo_ - to_.y * mean), {}};
    map.shift = partnerMean - map(mean);
    return map;
  }

 private:
  size_t count_ = 0;
  PointDouble from_{}, to_{}, xFrom_{}, yFrom_{}, xTo_{}, yTo_{};
};

}  // namespace GeometricMatching
