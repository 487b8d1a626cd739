#pragma once

#include <span>

#include "geometry/scatter.h"

namespace Calibration {

// The mean of some points, and their scatter about it.
struct CentredScatter : Scatter {
  explicit CentredScatter(std::span<const PointDouble> points) : mean(CentroidOf(points)) {
    for (const PointDouble& point : points) Add(point - mean);
  }

  // Off one line by more than single precision can account for.
  bool SpansPlane() const { return Determinant() > 1e-11 * (xx + yy) * (xx + yy); }
  // The inverse of the matrix of the sums, times `v`.
  PointDouble Solve(PointDouble v) const {
    return PointDouble{yy * v.x - xy * v.y, xx * v.y - xy * v.x} / Determinant();
  }

  PointDouble mean;
};

}  // namespace Calibration
