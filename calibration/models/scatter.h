#pragma once

#include <span>

#include "geometry/points.h"

namespace Calibration {

// The mean of some points, and the sums of the products of their offsets from it.
struct Scatter {
  explicit Scatter(std::span<const PointDouble> points) {
    for (const PointDouble& point : points) mean = mean + point;
    mean = mean / double(points.size());
    for (const PointDouble& point : points) {
      const PointDouble d = point - mean;
      xx += d.x * d.x;
      xy += d.x * d.y;
      yy += d.y * d.y;
    }
  }

  double Determinant() const { return xx * yy - xy * xy; }
  // Off one line by more than single precision can account for.
  bool SpansPlane() const { return Determinant() > 1e-11 * (xx + yy) * (xx + yy); }
  // The inverse of the matrix of the sums, times `v`.
  PointDouble Solve(PointDouble v) const {
    return PointDouble{yy * v.x - xy * v.y, xx * v.y - xy * v.x} / Determinant();
  }

  PointDouble mean = {0, 0};
  double xx = 0, xy = 0, yy = 0;
};

}  // namespace Calibration
