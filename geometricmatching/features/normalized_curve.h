// The shape of a curve, apart from its place and size.
#pragma once

#include <span>
#include <vector>

#include "geometry/points.h"

namespace GeometricMatching {

// `count` points at equal steps from the first point to the last; both need at least one.
std::vector<PointDouble> EquidistantPoints(std::span<const PointDouble> source, size_t count);

struct NormalizedCurve {
  NormalizedCurve(std::span<const PointDouble> source, size_t count);

  std::vector<PointDouble> points;  // equidistant; they sum to 0 and their squares to 1
  PointDouble centroid;
  double norm;
};

}  // namespace GeometricMatching
