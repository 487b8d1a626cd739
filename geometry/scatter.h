// The centroid of some points, and how they spread about it.
#pragma once

#include "geometry/points.h"

// `points` are floats, as the caller has them, or doubles.
PointDouble CentroidOf(const auto& points) {
  PointDouble sum{};
  for (const auto& p : points) sum = sum + PointDouble{p.x, p.y};
  return sum / double(points.size());
}

// Sums over offsets from the centroid.
struct Scatter {
  double xx = 0, xy = 0, yy = 0;

  void Add(PointDouble offset) {
    xx += offset.x * offset.x;
    xy += offset.x * offset.y;
    yy += offset.y * offset.y;
  }
  double Determinant() const { return xx * yy - xy * xy; }
  // No wider than single precision makes a line: about 3e-7 of its length.
  bool IsCollinear() const { return !(Determinant() > 1e-13 * (xx + yy) * (xx + yy)); }
};
