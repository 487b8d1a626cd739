// The affine map that takes points nearest to their partners, from running sums.
#pragma once

#include <cmath>
#include <optional>

#include "geometry/points.h"

namespace GeometricMatching {

struct AffineMap {
  PointDouble xRow, yRow, shift;

  PointDouble operator()(PointDouble p) const {
    return PointDouble{Dot(xRow, p), Dot(yRow, p)} + shift;
  }
  double Determinant() const { return Cross(xRow, yRow); }
  // In radians, counter-clockwise on the screen.
  double TurnOf(PointDouble axis) const {
    const PointDouble turned{Dot(xRow, axis), Dot(yRow, axis)};
    return std::atan2(Cross(turned, axis), Dot(turned, axis));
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
  // The turn that takes the points nearest to their partners, as above. An axis of the map may turn
  // away from them, since pairs along a straight side tell nothing of the way along it.
  double Turn() const {
    const PointDouble mean = from_ / double(count_);
    const PointDouble x = xTo_ - to_.x * mean, y = yTo_ - to_.y * mean;
    return std::atan2(x.y - y.x, x.x + y.y);
  }

 private:
  size_t count_ = 0;
  PointDouble from_{}, to_{}, xFrom_{}, yFrom_{}, xTo_{}, yTo_{};
};

}  // namespace GeometricMatching
