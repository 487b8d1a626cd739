// The shape of a curve, apart from its place and size.
#pragma once

#include <span>
#include <vector>

#include "frame/objects/typed_array.h"
#include "geometry/points.h"

namespace GeometricMatching {

// `count` points at equal steps from the first point to the last; both need at least one.
std::vector<PointDouble> EquidistantPoints(std::span<const PointDouble> source, size_t count);

struct NormalizedCurve {
  // The source must outlive it.
  NormalizedCurve(std::span<const PointDouble> sourcePoints, size_t count);

  std::span<const PointDouble> source;
  // Two laps, so that correlations need not wrap. A lap is `count` equidistant points that sum to 0
  // and whose squares sum to 1.
  std::vector<PointDouble> points;
  PointDouble centroid;
  double norm;

  std::span<const PointDouble> Lap() const { return {points.data(), points.size() / 2}; }
};

// The complex correlation with the curve at each of its shifts. Its length is 1 for equal shapes,
// and its direction is the turn from the curve to `lap`.
std::vector<PointDouble> CorrelateCyclically(std::span<const PointDouble> lap,
                                             const NormalizedCurve& curve);

}  // namespace GeometricMatching
